/**
 * Copies of a document's node name a document of their own from the start. The server makes it here, as soon as there is a
 * connection.
 */
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { imageDocRefOf } from './documentOnBoard.ts';
import { requestImageDoc } from './saving/saveDocument.ts';

const RETRY_MS = 30_000;

/** Ids of documents that the server has by now. */
const copied = new Set<string>();
const queue = createKeyedQueue();

/** Returns the function that stops it. */
export function followCopiedDocuments(board: OpenBoard): () => void {
  const copyAll = () => {
    for (const node of board.store.getState().content.nodes) void copyDocument(board.boardId, node);
  };
  const unsubscribe = board.store.subscribe(({ content }, before) => {
    if (content.nodes.length > before.content.nodes.length) copyAll();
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

/** Resolves with false if the document of a copied node is not on the server yet. */
export async function copyDocument(boardId: string, node: Pick<BoardNode, 'data'>): Promise<boolean> {
  const { docId: sourceDocId, userId } = recordOf(node.data.imageDocSource);
  const own = imageDocRefOf(node);
  // Somebody else's copy is made in their account.
  if (!own || !textOf(sourceDocId) || userId !== currentExpectedUserId()) return true;
  return queue.run(own.docId, async () => {
    if (copied.has(own.docId)) return true;
    try {
      await requestImageDoc(boardId, { operation: 'copy', sourceDocId: textOf(sourceDocId), ...own });
    } catch (error) {
      // The copy exists, and was changed since.
      if (codeOf(error) !== 'image_doc_save_conflict') {
        console.warn('[image editor] a document could not be copied yet:', messageOf(error));
        return false;
      }
    }
    copied.add(own.docId);
    return true;
  });
}
