import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { isLocked } from '../canvas/selection.ts';

/** Handles a double click or Enter: edits the text of the node, or opens its content. */
export function openNode(canvas: BoardCanvasCore, item: SceneItem): void {
  const view = canvas.features.viewOf(item.node);
  if (view.open && (view.canOpen?.(item.node) ?? true)) view.open(canvas, item);
  else if (view.hasEditableText?.(item.node) && !isLocked(item.node)) canvas.editText(item.id);
}
