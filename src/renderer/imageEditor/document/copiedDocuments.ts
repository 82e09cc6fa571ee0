/** Copies of a document's node get a document of their own. Otherwise, changes of one would show when the other is opened. */
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { type ImageDocRef, imageDocRefOf, isNodeOfSave, sharesDocument } from './documentOnBoard.ts';
import { requestImageDoc } from './saving/saveDocument.ts';

interface Copied {
  sourceDocId: string;
  own: ImageDocRef;
}

const RETRY_MS = 30_000;

/** By node. Redo adds a copied node again as it was at first, with the document of the original. */
const copies = new Map<string, Copied>();
const queue = createKeyedQueue();

const nodeOf = (board: OpenBoard, nodeId: string) =>
  board.store.getState().content.nodes.find(({ id }) => id === nodeId);

function patch(board: OpenBoard, nodeId: string, data: PlainRecord): void {
  board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: { data } }] }], 'none');
}

/** Returns the function that stops it. */
export function followCopiedDocuments(board: OpenBoard): () => void {
  const known = new Set(board.store.getState().content.nodes.map(({ id }) => id));
  const copyAll = () => {
    const { content, editable } = board.store.getState();
    if (editable) for (const node of content.nodes) if (sharesDocument(node)) void copyDocument(board, node.id);
  };
  const unsubscribe = board.store.subscribe(({ content }, before) => {
    if (content.nodes === before.content.nodes || !board.isOwnChange()) {
      for (const { id } of content.nodes) known.add(id);
      return;
    }
    const added = content.nodes.filter((node) => {
      const isNew = !known.has(node.id) || copies.get(node.id)?.sourceDocId === imageDocRefOf(node)?.docId;
      known.add(node.id);
      return isNew && imageDocRefOf(node) !== null && !isNodeOfSave(node.id);
    });
    // After the change that added them.
    queueMicrotask(() => {
      for (const { id } of added) {
        // The mark is saved with the board: without a connection, a later start copies the document.
        patch(board, id, { sharesImageDoc: true });
        void copyDocument(board, id);
      }
    });
  });
  copyAll();
  const timer = setInterval(copyAll, RETRY_MS);
  addEventListener('online', copyAll);
  return () => {
    unsubscribe();
    clearInterval(timer);
    removeEventListener('online', copyAll);
  };
}

/** Resolves with the node's own document, or with null if there is no connection. */
export function copyDocument(board: OpenBoard, nodeId: string): Promise<ImageDocRef | null> {
  return queue.run(nodeId, async () => {
    const node = nodeOf(board, nodeId);
    const source = node && imageDocRefOf(node);
    if (!source || !sharesDocument(node)) return source ?? null;
    const known = copies.get(nodeId);
    const own =
      known?.sourceDocId === source.docId ? known.own : { docId: crypto.randomUUID(), saveId: crypto.randomUUID() };
    try {
      if (known?.own !== own)
        await requestImageDoc(board.boardId, { operation: 'copy', sourceDocId: source.docId, ...own });
    } catch (error) {
      console.warn('[image editor] a copied node still shares its document:', messageOf(error));
      return null;
    }
    copies.set(nodeId, { sourceDocId: source.docId, own });
    const now = nodeOf(board, nodeId);
    if (now && imageDocRefOf(now)?.docId === source.docId)
      patch(board, nodeId, { imageDocRef: { ...own }, sharesImageDoc: false });
    return own;
  });
}
