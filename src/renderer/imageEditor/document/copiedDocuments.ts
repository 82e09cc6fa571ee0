/** Copies of a document's node get a document of their own. Otherwise, changes of one would show when the other is opened. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { imageDocRefOf, isNodeOfSave } from './documentOnBoard.ts';
import { requestImageDoc } from './saving/saveDocument.ts';

/** Returns the function that stops it. */
export function followCopiedDocuments(board: OpenBoard): () => void {
  // Also nodes that are gone: undo brings them back with their own documents.
  const known = new Set(board.store.getState().content.nodes.map(({ id }) => id));
  return board.store.subscribe(({ content }, before) => {
    if (content.nodes === before.content.nodes) return;
    for (const node of content.nodes) {
      if (known.has(node.id)) continue;
      known.add(node.id);
      const saved = imageDocRefOf(node);
      if (saved && board.isOwnChange() && !isNodeOfSave(node.id)) void copyDocument(board, node.id, saved.docId);
    }
  });
}

async function copyDocument(board: OpenBoard, nodeId: string, sourceDocId: string): Promise<void> {
  const imageDocRef = { docId: crypto.randomUUID(), saveId: crypto.randomUUID() };
  try {
    await requestImageDoc(board.boardId, { operation: 'copy', sourceDocId, ...imageDocRef });
  } catch (error) {
    console.warn('[image editor] a copied node still shares its document:', messageOf(error));
    return;
  }
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  if (node && imageDocRefOf(node)?.docId === sourceDocId)
    board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: { data: { imageDocRef } } }] }], 'none');
}
