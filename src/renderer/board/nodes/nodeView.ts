/** The interface between the canvas and a kind of node. */
import type { ComponentType } from 'react';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { Brush } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import type { Gesture, PointerKeys } from '../gestures/gesture.ts';

export interface NodeViewProps {
  node: BoardNode;
  /** The current size, which differs from the stored size during a resize. */
  size: Size;
}

export interface NodeView {
  View: ComponentType<NodeViewProps>;
  /** Paints the node for the far view, in board units. */
  paint(brush: Brush, item: SceneItem): void;
  /**
   * Returns the current title of the document that a card shows, if it is loaded. On private boards, the title that is
   * stored with the card does not follow when the document is renamed.
   */
  documentTitle?(canvas: BoardCanvasCore, node: BoardNode): string | undefined;
  /** Returns whether the node has text that can be edited. */
  hasEditableText?(node: BoardNode): boolean;
  /** Called for a click while the node is the only selected one. Returns true if the node handled it. */
  press?(canvas: BoardCanvasCore, item: SceneItem, point: Point, keys: PointerKeys): boolean;
  /** Called before the context menu opens while the node is the only selected one. */
  pressForMenu?(canvas: BoardCanvasCore, item: SceneItem, point: Point): void;
  /** Called for a drag while the node is the only selected one. Returns null to move the node as usual. */
  drag?(canvas: BoardCanvasCore, item: SceneItem, start: Point): Gesture | null;
  /** Called for a double click or Enter, instead of editing text. */
  open?(canvas: BoardCanvasCore, item: SceneItem): void;
  /** Returns whether this node can be opened. Without it, every node with `open` can. */
  canOpen?(node: BoardNode): boolean;
}
