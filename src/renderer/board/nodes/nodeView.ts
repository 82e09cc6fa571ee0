/** What a kind of node brings to the canvas. */
import type { ComponentType } from 'react';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { Brush } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import type { Gesture, PointerKeys } from '../gestures/gesture.ts';

export interface NodeViewProps {
  node: BoardNode;
  /** As it is shown now; under the hand this differs from what is stored. */
  size: Size;
}

export interface NodeView {
  View: ComponentType<NodeViewProps>;
  /** Draws the node simply, in board units. */
  paint(brush: Brush, item: SceneItem): void;
  /** It has words that can be written. */
  isWritable?(node: BoardNode): boolean;
  /** A press on the node while it alone is selected; true when that meant something to it. */
  press?(canvas: BoardCanvasCore, item: SceneItem, point: Point, keys: PointerKeys): boolean;
  /** A press that opens the menu, while the node alone is selected. */
  pressForMenu?(canvas: BoardCanvasCore, item: SceneItem, point: Point): void;
  /** A drag that begins on it while it alone is selected, where that is not moving it. */
  drag?(canvas: BoardCanvasCore, item: SceneItem, start: Point): Gesture | null;
  /** A double press or Enter, where that is not writing. */
  open?(canvas: BoardCanvasCore, item: SceneItem): void;
  /** Where only some of the kind can be opened. */
  canOpen?(node: BoardNode): boolean;
}
