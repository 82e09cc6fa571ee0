/** The table of node kinds on the canvas. Whoever builds a kind adds its line here and needs no other list. */
import type { BoardNodeType } from '../../../shared/board/nodeKinds.ts';
import { isBoardNodeType } from '../../../shared/board/nodeKinds.ts';
import { noteView } from '../../documents/pages/card/NoteNode.tsx';
import type { Brush } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { documentView } from '../documents/DocumentNode.tsx';
import { linkView } from '../links/LinkNode.tsx';
import { cardView } from './card/CardNode.tsx';
import { drawingView } from './drawing/DrawingNode.tsx';
import { frameView } from './frame/FrameNode.tsx';
import type { NodeView } from './nodeView.ts';
import { pictureView } from './picture/PictureNode.tsx';
import { shapeView } from './shape/ShapeNode.tsx';
import { stickerView } from './sticker/StickerNode.tsx';
import { tableView } from './table/TableNode.tsx';
import { textView } from './text/TextNode.tsx';

const NODE_VIEWS: Partial<Record<BoardNodeType, NodeView>> = {
  mediaNode: pictureView,
  referenceNode: pictureView,
  sourceNode: pictureView,
  renderNode: pictureView,
  imageDocNode: pictureView,
  textNode: textView,
  stickerNode: stickerView,
  shapeNode: shapeView,
  drawNode: drawingView,
  tableNode: tableView,
  frameNode: frameView,
  documentFileNode: documentView,
  linkNode: linkView,
  noteNode: noteView,
};

/** Kinds of later releases, and those whose screens are not there, are named cards. */
export function nodeViewOf(type: string): NodeView {
  return (isBoardNodeType(type) && NODE_VIEWS[type]) || cardView;
}

export function paintNode(brush: Brush, item: SceneItem): void {
  try {
    nodeViewOf(item.node.type).paint(brush, item);
  } catch {
    // Others wrote it. It is reported when it is drawn whole, not with every move of the board.
    cardView.paint(brush, item);
  }
}
