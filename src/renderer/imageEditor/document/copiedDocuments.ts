/**
 * Copies of a document's node name a document of their own from the start. The server makes it here, as soon as there is a
 * connection.
 */
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { assetIdsOf } from '../../../shared/imageEditor/imageDocumentShape.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { type ImageDocRef, imageDocRefOf } from './documentOnBoard.ts';
import { loadImageDoc, requestImageDoc } from './saving/saveDocument.ts';

const RETRY_MS = 30_000;
/** The server takes no more. */
const PICTURES_AT_ONCE = 50;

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
  const { docId: sourceDocId, userId, boardId: sourceBoardId } = recordOf(node.data.imageDocSource);
  const own = imageDocRefOf(node);
  // Somebody else's copy is made in their account.
  if (!own || !textOf(sourceDocId) || userId !== currentExpectedUserId()) return true;
  return queue.run(own.docId, async () => {
    if (copied.has(own.docId)) return true;
    try {
      await copyOnServer({ boardId, own, sourceDocId: textOf(sourceDocId), sourceBoardId: textOf(sourceBoardId) });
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

interface DocumentCopy {
  boardId: string;
  own: ImageDocRef;
  sourceDocId: string;
  /** Where the node was copied. */
  sourceBoardId: string;
}

/** What the server says of a document or of pictures that belong to a team or to somebody else. */
const FOREIGN: readonly unknown[] = ['image_doc_not_found', 'image_doc_asset_unavailable'];

async function copyOnServer(copy: DocumentCopy): Promise<void> {
  const { boardId, own, sourceDocId } = copy;
  try {
    await requestImageDoc(boardId, { operation: 'copy', sourceDocId, ...own });
  } catch (error) {
    if (!copy.sourceBoardId || !FOREIGN.includes(codeOf(error))) throw error;
    await copyWithPictures(copy);
  }
}

/** First makes the pictures those of the board that the copy is on. */
async function copyWithPictures({ boardId, own, sourceDocId, sourceBoardId }: DocumentCopy): Promise<void> {
  const expectedUserId = currentExpectedUserId();
  const source = await loadImageDoc(sourceBoardId, sourceDocId);
  if (!source || !expectedUserId) throw codedError('image_doc_not_found');
  const { doc, preview } = source;
  for (const sourceAssetIds of slicesOf([...assetIdsOf(doc), preview.assetId], PICTURES_AT_ONCE)) {
    await invokeMain('asset:materialize-shared-to-board', {
      ...{ operationId: crypto.randomUUID(), expectedUserId, sourceAssetIds },
      ...{ sourceBoardId, targetBoardId: boardId },
    });
  }
  await requestImageDoc(boardId, { operation: 'create', ...own, doc: { ...doc, docId: own.docId }, preview });
}
