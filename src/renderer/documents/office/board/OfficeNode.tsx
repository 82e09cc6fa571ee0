import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { type Brush, drawText } from '../../../board/canvas/far/brush.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { cardView } from '../../../board/nodes/card/CardNode.tsx';
import type { NodeView, NodeViewProps } from '../../../board/nodes/nodeView.ts';
import { timeAgo } from '../../../ui/timeAgo.ts';
import { officeRows, useMissingReason, useOfficeFacts } from '../officeRows.ts';
import { openFiles, openOfficeFile, shownStepOf } from '../openFiles.ts';
import styles from './OfficeCard.module.css';
import { OfficeCard } from './OfficeCard.tsx';
import { type CardOfficeFile, officeFileOf } from './officeCards.ts';

const CAPTION_HEIGHT = 60;

function OfficeNode(props: NodeViewProps) {
  const file = officeFileOf(props.node);
  return file ? <OfficeFileCard file={file} /> : <cardView.View {...props} />;
}

function OfficeFileCard({ file }: { file: CardOfficeFile }) {
  const { t, i18n } = useTranslation('officeFiles');
  const { boardId } = useCanvas().board;
  const facts = useOfficeFacts(boardId, file.id);
  const missing = useMissingReason(boardId, facts === null ? file.id : null);
  const open = useStore(openFiles, ({ files }) => memberOf(files, file.id));
  const kind = facts?.file.kind ?? file.kind;
  const title = facts?.file.title ?? file.title;
  const version = facts && t('version', { version: facts.file.version });
  const time = facts?.updatedAt && timeAgo(Date.parse(facts.updatedAt), i18n.language);
  const step = open && shownStepOf(open);
  return (
    <OfficeCard
      kind={kind}
      title={title}
      detail={facts === null ? missing && t(missing) : [t(`kinds.${kind}`), version, time].filter(Boolean).join(' · ')}
      picture={facts?.picture}
      aria-busy={facts === undefined}
    >
      {step && (
        <span className={styles.step} data-step={step} role="status">
          {t(`steps.${step}`)}
        </span>
      )}
    </OfficeCard>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const file = officeFileOf(item.node);
  if (!file) {
    cardView.paint(brush, item);
    return;
  }
  const { surface, colors } = brush;
  const { x, y, width, height } = item;
  const sheetHeight = Math.max(0, height - CAPTION_HEIGHT);
  surface.fillStyle = colors.surface;
  surface.fillRect(x, y, width, height);
  surface.fillStyle = colors.raised;
  surface.fillRect(x, y, width, sheetHeight);
  const text = memberOf(officeRows.getState().facts, file.id)?.file.title ?? file.title;
  const words = { x: x + 12, y: y + sheetHeight + 10, width: Math.max(1, width - 24), height: 18 };
  drawText(brush, { text, fontSize: 13, color: colors.ink }, words);
}

export const officeView: NodeView = {
  View: OfficeNode,
  paint,
  open(canvas, { node }) {
    const file = officeFileOf(node);
    if (!file) return;
    const title = memberOf(officeRows.getState().facts, file.id)?.file.title ?? file.title;
    void openOfficeFile({ ...file, title, boardId: canvas.board.boardId }, { embed: true });
  },
};
