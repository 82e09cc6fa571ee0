import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { isLocked } from '../canvas/selection.ts';
import { nodeViewOf } from './nodeViews.ts';

/** A double press or Enter: into the words of a node, or whatever its kind opens. */
export function openNode(canvas: BoardCanvasCore, item: SceneItem): void {
  const view = nodeViewOf(item.node.type);
  if (view.open && (view.canOpen?.(item.node) ?? true)) view.open(canvas, item);
  else if (view.isWritable?.(item.node) && !isLocked(item.node)) canvas.write(item.id);
}
