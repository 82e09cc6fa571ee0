/*
 * Provides the plain card, an icon with a title, as a React component and as a canvas painting
 * without the icon. Other views use it as a fallback, so it has to work for any node type.
 */
import { File, FileSpreadsheet, FileText, Link2, type LucideIcon, Presentation } from 'lucide-react';
import { isBoardNodeType } from '../../../../shared/board/nodes/nodeKinds.ts';
import { type Brush, drawText } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { shownNodeTitle } from '../nodeDisplayTitle.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import styles from './CardNode.module.css';

const ICONS: Readonly<Record<string, LucideIcon>> = {
  linkNode: Link2,
  noteNode: FileText,
  sheetNode: FileSpreadsheet,
  slideDocumentNode: Presentation,
};

/** A card with the name and type of a node whose content opens on its own page. */
function CardNode({ node }: NodeViewProps) {
  // The type is checked before the lookup, because a plain object would also answer to inherited
  // names such as "constructor".
  const Icon = (isBoardNodeType(node.type) && ICONS[node.type]) || File;
  return (
    <div className={styles.card}>
      <Icon size={20} strokeWidth={1.6} aria-hidden />
      <span>{shownNodeTitle(node)}</span>
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  surface.fillStyle = colors.raised;
  surface.fillRect(item.x, item.y, item.width, item.height);
  // The text starts 44 from the left and ends 12 before the right edge, so a card 320 wide leaves
  // 264.
  const words = { x: item.x + 44, y: item.y + 12, width: Math.max(1, item.width - 56), height: 40 };
  drawText(brush, { text: shownNodeTitle(item.node), fontSize: 13, color: colors.ink }, words);
}

export const cardView: NodeView = { View: CardNode, paint };
