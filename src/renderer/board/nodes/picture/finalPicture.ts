/**
 * Some edits of an image are shown as a preview while their final image is still being created, for example hiding a
 * layer. Whatever uses the image must wait for them. Otherwise, it would get the previous version.
 */
import type { BoardCanvasCore } from '../../canvas/canvas.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import type { OpenBoard } from '../../store/openBoard.ts';

const edits = new WeakMap<OpenBoard, Map<string, Promise<void>>>();

/** `finished` must not reject. */
export function startPictureEdit(board: OpenBoard, nodeId: string, finished: Promise<void>): void {
  const onBoard = edits.get(board) ?? new Map<string, Promise<void>>();
  edits.set(board, onBoard.set(nodeId, finished));
  void finished.then(() => {
    if (onBoard.get(nodeId) === finished) onBoard.delete(nodeId);
  });
}

/** Calls `use` at once if the image is final. Does not call it if the item is deleted before. */
export function withFinalPicture(
  { board, state }: Pick<BoardCanvasCore, 'board' | 'state'>,
  item: SceneItem,
  use: (item: SceneItem) => void,
): void {
  const edit = edits.get(board)?.get(item.id);
  if (!edit) {
    use(item);
    return;
  }
  void edit.then(() => {
    const current = state.getState().scene.byId.get(item.id);
    if (current) use(current);
  });
}

/** Returns the item with its final image. If the item is deleted before, its previous version is returned. */
export async function finalItemOf(
  { board, state }: Pick<BoardCanvasCore, 'board' | 'state'>,
  item: SceneItem,
): Promise<SceneItem> {
  const edit = edits.get(board)?.get(item.id);
  if (!edit) return item;
  await edit;
  return state.getState().scene.byId.get(item.id) ?? item;
}
