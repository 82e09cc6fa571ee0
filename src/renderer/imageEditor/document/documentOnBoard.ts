/** Shows a saved document on its board, either in the node from which it was opened or in a new node. */
import { pause } from '../../../shared/async/pause.ts';
import { isSideways } from '../../../shared/board/geometry/arranging.ts';
import type { BoardNode, CommitResult } from '../../../shared/board/model.ts';
import { createImageDocNode, IMAGE_DOC_DISPLAY_SIDE } from '../../../shared/board/nodes/nodeFactories.ts';
import { fittedSize } from '../../../shared/board/nodes/placement.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { placeUnseen } from '../../ai/board/places.ts';
import { editEvenIfClosing } from '../../board/store/editEvenIfClosing.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import type { DocumentSave } from './saving/saveDocument.ts';

interface Shown {
  /** The node to update. If it shows a photo or another document, a new node is added. */
  nodeId: string | null;
  label: string;
  /** A new node is placed beside this one. */
  besideNodeId?: string | null;
}

/** The server normally answers within a few seconds. */
const CONFIRM_MS = 30_000;

/** Resolves with the node id when the server has saved the board, or with null if that failed. */
export async function showDocumentOnBoard(board: OpenBoard, save: DocumentSave, shown: Shown): Promise<string | null> {
  const isOther = (node: BoardNode) => (imageDocRefOf(node)?.docId ?? save.docId) !== save.docId;
  const { nodes } = board.store.getState().content;
  const documents = nodes.filter((node) => node.type === 'imageDocNode' && !isOther(node));
  // After a crash, the board may already show the document.
  const known = documents.find(({ id }) => id === shown.nodeId) ?? documents.find((node) => imageDocRefOf(node));
  const nodeId = known?.id ?? `image_doc_${crypto.randomUUID()}`;
  const result = editEvenIfClosing(board, () =>
    known
      ? board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: fieldsOf(known, save) }] }], 'with-addition')
      : board.edit([{ type: 'nodes.add', nodes: [newNode(nodeId, board, save, shown)] }]),
  );
  return (await confirmImageDocNodeSave(board, result, nodeId, save)) ? nodeId : null;
}

/**
 * Waits until the server has saved the board. Before that, a conflict could still remove the only node that refers to
 * the document.
 */
async function confirmImageDocNodeSave(
  board: OpenBoard,
  result: CommitResult,
  nodeId: string,
  save: DocumentSave,
): Promise<boolean> {
  if (!result.ok) return false;
  const { savedLocally, savedRemotely } = result.receipt;
  const isConfirmed = await Promise.race([
    Promise.all([savedLocally, savedRemotely]).then(
      () => true,
      () => false, // No message is needed here, because the board reports its own save errors.
    ),
    pause(CONFIRM_MS).then(() => false),
  ]);
  return isConfirmed && isShown(board, nodeId, save);
}

export interface ImageDocRef {
  docId: string;
  saveId: string;
}

/** Returns the document that a node shows. */
export function imageDocRefOf(node: Pick<BoardNode, 'data'>): ImageDocRef | null {
  const { docId, saveId } = recordOf(node.data.imageDocRef);
  return textOf(docId) && textOf(saveId) ? { docId: textOf(docId), saveId: textOf(saveId) } : null;
}

/** Returns false if the node was deleted or the document has been saved again since. */
function isShown(board: OpenBoard, nodeId: string, { docId, saveId }: DocumentSave): boolean {
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const ref = node && imageDocRefOf(node);
  return ref?.docId === docId && ref.saveId === saveId;
}

/** The node keeps its width. Its height follows the aspect ratio of the document. */
function fieldsOf({ style, data }: BoardNode, { docId, saveId, preview, width, height }: DocumentSave) {
  const shownWidth = Number(style?.width) || 0;
  const ratio = isSideways(data.rotation) ? width / height : height / width;
  // Even a rounding difference would look like somebody else's edit, and the user could not undo resizing the node.
  const isSameSize = data.width === width && data.height === height;
  return {
    ...(shownWidth > 0 && !isSameSize && { style: { width: shownWidth, height: shownWidth * ratio } }),
    data: {
      assetId: preview.assetId,
      mimeType: preview.mimeType,
      width,
      height,
      imageDocRef: { docId, saveId },
      imageDocSource: null,
    },
  };
}

/**
 * The node is placed like the result of an AI tool. It is scaled to fit the free place, which has the size of the
 * source picture.
 */
function newNode(id: string, board: OpenBoard, save: DocumentSave, { label, besideNodeId }: Shown): BoardNode {
  const { width, height } = save.turns % 2 ? { width: save.height, height: save.width } : save;
  const free = fittedSize({ width, height }, IMAGE_DOC_DISPLAY_SIDE);
  const { rect, parentId } = placeUnseen(board, besideNodeId ?? null, free);
  const displaySide = Math.max(width, height) * Math.min(rect.width / width, rect.height / height);
  const node = createImageDocNode({ id, ...save, label, position: rect, displaySide });
  const data = { ...node.data, ...(save.turns && { rotation: save.turns * 90 }) };
  const style = fittedSize({ width, height }, displaySide);
  return { ...node, data, ...(save.turns && { style }), ...(parentId && { parentId }) };
}
