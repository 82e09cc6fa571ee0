import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { type Brush, drawText } from '../../../board/canvas/far/brush.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import type { NodeView, NodeViewProps } from '../../../board/nodes/nodeView.ts';
import { isCardOfHiddenProject, projectsOfCard } from '../../items/cards/documentCards.ts';
import { useCardExcerpt } from '../../items/cards/useCardExcerpt.ts';
import { titleOf } from '../sheetCommands.ts';
import { sheets } from '../state/index.ts';
import { SheetCard, SheetCells } from './SheetCard.tsx';
import { openSheetCard, sheetIdOf, sheetOfCard } from './sheetCards.ts';
import { readExcerpt } from './sheetExcerpt.ts';

const CAPTION_HEIGHT = 40;

function SheetNode({ node }: NodeViewProps) {
  const { t } = useTranslation('sheets');
  const { boardId } = useCanvas().board;
  const sheet = useStore(sheets.lists.store, (state) => sheetOfCard(node, boardId, state));
  const projects = projectsOfCard(node, boardId).join();
  useEffect(() => projects.split(',').forEach(sheets.lists.freshen), [projects]);
  const isGone = useIsDeleted(sheet === undefined ? sheetIdOf(node) : null, projects);
  const isHidden = isGone && isCardOfHiddenProject(node, boardId);
  const version = sheet ? `${sheet.id} ${sheet.updatedAt}` : null;
  const rows = useCardExcerpt(version, async () => (sheet ? readExcerpt(sheet) : null));
  return (
    <SheetCard
      title={titleOf(sheet ?? { title: textOf(node.data.title) })}
      data-gone={(isGone && !isHidden) || undefined}
      aria-busy={!isGone && !rows}
    >
      {isGone ? <p>{t(isHidden ? 'cardHidden' : 'cardGone')}</p> : <SheetCells rows={rows} />}
    </SheetCard>
  );
}

/** Returns whether the sheet of a card was deleted. Pass null if the sheet is in the lists. */
function useIsDeleted(missingId: string | null, projects: string): boolean {
  const [deletedId, setDeletedId] = useState<string | null>(null);
  useEffect(() => {
    if (!missingId) return;
    let isShown = true;
    // If the server does not know the sheet, it was deleted permanently.
    void sheets.lists.isDeleted(missingId, projects.split(',')).then((isDeleted) => {
      if (isShown && isDeleted) setDeletedId(missingId);
    });
    return () => {
      isShown = false;
    };
  }, [missingId, projects]);
  return missingId !== null && missingId === deletedId;
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const { x, y, width, height, node } = item;
  surface.fillStyle = colors.raised;
  surface.fillRect(x, y, width, height);
  const text = titleOf(sheetOfCard(node, textOf(node.data.boardId)) ?? { title: textOf(node.data.title) });
  const words = { x: x + 12, y: y + 12, width: Math.max(1, width - 24), height: CAPTION_HEIGHT };
  drawText(brush, { text, fontSize: 14, color: colors.ink }, words);
}

export const sheetView: NodeView = {
  View: SheetNode,
  paint,
  documentTitle: ({ board }, node) => sheetOfCard(node, board.boardId)?.title,
  open: (canvas, { node }) => openSheetCard(canvas, node),
};
