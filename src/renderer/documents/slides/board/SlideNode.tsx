import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { ownTitle } from '../../../../shared/records/untitled.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { type Brush, drawCovering, drawText } from '../../../board/canvas/far/brush.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import type { NodeView, NodeViewProps } from '../../../board/nodes/nodeView.ts';
import { textOf } from '../../../locales/index.ts';
import { isCardOfHiddenProject, projectsOfCard } from '../../items/cards/documentCards.ts';
import { drawSlidePreview, useSlidePreview } from '../list/slidePreviews.ts';
import { SlideCard } from './SlideCard.tsx';
import { openSlideCard, projectOfSlides, slideCardOf, slidesOfCard } from './slideCards.ts';
import { areSlidesDeleted, loadSlideRowsOnce, refreshSlideRows, slideRows } from './slideRows.ts';

const CAPTION_HEIGHT = 40;

function SlideNode({ node }: NodeViewProps) {
  const { t } = useTranslation(['slideCards', 'markup']);
  const { boardId } = useCanvas().board;
  const row = useStore(slideRows, (state) => slidesOfCard(node, boardId, state));
  const projects = projectsOfCard(node, boardId).join();
  useEffect(() => projects.split(',').forEach(refreshSlideRows), [projects]);
  const isGone = useIsDeleted(row === undefined ? slideCardOf(node).documentId : null, projects);
  const place = useRef<HTMLDivElement>(null);
  const preview = useSlidePreview(row, projectOfSlides(node, boardId), place);
  const title = titleOf(row, node);
  const pages = row && t('markup:documents.pages', { count: row.pageCount });
  const isHidden = row === undefined && isCardOfHiddenProject(node, boardId);
  const detail = isHidden ? t('hidden') : isGone ? t('gone') : row?.serverOnly ? t('notHere') : pages;
  return (
    <SlideCard
      title={title}
      detail={detail}
      preview={preview}
      previewRef={place}
      data-gone={(isGone && !isHidden) || undefined}
      aria-busy={!isGone && !isHidden && preview === undefined}
    />
  );
}

/**
 * Returns whether the slides of a card were deleted. `missingId` is the id of slides that are missing from the lists,
 * or null if they are listed.
 */
function useIsDeleted(missingId: string | null, projects: string): boolean {
  const [deletedId, setDeletedId] = useState<string | null>(null);
  useEffect(() => {
    if (!missingId) return;
    const unmounted = new AbortController();
    void areSlidesDeleted(missingId, projects.split(','), unmounted.signal).then((isDeleted) => {
      if (isDeleted) setDeletedId(missingId);
    });
    return () => unmounted.abort();
  }, [missingId, projects]);
  return missingId !== null && missingId === deletedId;
}

function titleOf(row: ReturnType<typeof slidesOfCard>, node: NodeViewProps['node']): string {
  return ownTitle(row?.title || slideCardOf(node).title) || textOf('markup:untitled');
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const { x, y, width, height, node } = item;
  const row = slidesOfCard(node, slideCardOf(node).boardId);
  surface.fillStyle = colors.surface;
  surface.fillRect(x, y, width, height);
  const previewHeight = Math.max(1, height - CAPTION_HEIGHT);
  const preview = row?.thumbnailUrl
    ? brush.picture(row.thumbnailUrl)
    : brush.picture(`${slideCardOf(node).documentId} ${row?.updatedAt}`, () => findPreview(node).catch(() => null));
  if (preview) drawCovering(brush, preview, { x, y, width, height: previewHeight });
  const words = { x: x + 12, y: y + previewHeight + 10, width: Math.max(1, width - 24), height: 20 };
  drawText(brush, { text: titleOf(row, node), fontSize: 13, color: colors.ink }, words);
}

/**
 * Returns the address of the preview. It isn't stored if a colleague has changed the slides. If the board opens in the far
 * view, no card has loaded the lists yet.
 */
async function findPreview(node: NodeViewProps['node']): Promise<string | null> {
  const { boardId } = slideCardOf(node);
  if (slidesOfCard(node, boardId) === null) await Promise.all(projectsOfCard(node, boardId).map(loadSlideRowsOnce));
  const row = slidesOfCard(node, boardId);
  return row ? (row.thumbnailUrl ?? drawSlidePreview(row, projectOfSlides(node, boardId))) : null;
}

export const slideView: NodeView = {
  View: SlideNode,
  paint,
  documentTitle: ({ board }, node) => slidesOfCard(node, board.boardId)?.title,
  open: (canvas, { node }) => openSlideCard(canvas, node),
};
