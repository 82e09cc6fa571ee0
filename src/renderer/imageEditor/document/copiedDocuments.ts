/**
 * Copies the documents of copied nodes. A copied node refers to a new document id from the start. The server creates
 * that document here, as soon as there is a connection.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { assetIdsOf } from '../../../shared/imageEditor/imageDocumentShape.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { detachImageDocument } from '../../board/clipboard/prepareNodes.ts';
import { editEvenIfClosing } from '../../board/store/editEvenIfClosing.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { type CommonFailure, commonFailureOf } from '../../platform/errors/commonFailures.ts';
import { openBoards } from '../../project/index.ts';
import { type ImageDocRef, imageDocRefOf } from './documentOnBoard.ts';
import { loadImageDoc, requestImageDoc } from './saving/saveDocument.ts';

const RETRY_MS = 30_000;
/** The maximum number of pictures in one request. */
const PICTURES_AT_ONCE = 50;

/** The error codes for an original that was deleted or is no longer shared, or whose pictures are missing. */
const SOURCE_GONE: readonly unknown[] = ['image_doc_not_found', 'board_asset_source_missing'];

/** After these failures, the same request can succeed a moment later. */
const TEMPORARY: readonly (CommonFailure | null)[] = ['offline', 'serverBusy', 'signInAgain'];

/**
 * "refused" means that the server can be reached, but has not created the copy. With "source-changed", the original was saved
 * again before it could be copied. The server only has the latest version, which is not what the user has copied.
 */
export type CopyOutcome = 'copied' | 'offline' | 'refused' | 'source-gone' | 'source-changed';

/** The ids of documents that already exist on the server. */
const copied = new Set<string>();
/** Copies that can't be created any more, because their original was saved again. */
const outdated = new Set<string>();
/** Copies that were not created on the server yet, by document id. */
const waiting = new Map<string, { boardId: ProjectId; node: Pick<BoardNode, 'data'> }>();
const queue = createKeyedQueue();

/** Starts watching the board for copied nodes. Returns the function that stops it. */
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

/**
 * Copies the documents before their nodes are pasted in another project. Otherwise the copy could come too late: after the
 * user has closed the program and lost access to the original. Rejects if the connection to a team is needed.
 */
export async function copyPastedDocuments(boardId: ProjectId, nodes: readonly BoardNode[]): Promise<void> {
  await Promise.all(
    nodes.map(async (node) => {
      const outcome = await copyDocument(boardId, node);
      // The account's own documents can also be copied later.
      const isOfTeam = namesTeamBoard(textOf(recordOf(node.data.imageDocSource).boardId));
      if (['offline', 'refused'].includes(outcome) && isOfTeam) throw codedError('image_doc_not_copied');
    }),
  );
}

/**
 * Creates the copies of a document that were made offline. Call this before saving the document: the server only has its
 * latest version, so the copies would contain the new changes. Rejects while the server can't be reached. A copy that it
 * refuses must not prevent the user from saving.
 */
export async function copyBeforeSaving(sourceDocId: string, boardId: ProjectId | null): Promise<void> {
  // A guest may have duplicated the node since the document was opened.
  const session = boardId && openBoards.get(boardId);
  if (session) separateSharedDocument(session.board, sourceDocId);
  const copies = [...waiting.values()].filter(
    ({ node }) => textOf(recordOf(node.data.imageDocSource).docId) === sourceDocId,
  );
  const outcomes = await Promise.all(copies.map(({ boardId, node }) => copyDocument(boardId, node)));
  if (outcomes.includes('offline')) throw codedError('image_doc_unavailable');
}

/**
 * Gives each node its own copy of the document, except for the first one. Several nodes show the same document if a guest
 * has duplicated one, because guests have no account for a copy, or if a deleted node was restored. Saving one would
 * replace the layers of the others.
 */
export function separateSharedDocument(board: OpenBoard, docId: string): void {
  const userId = currentExpectedUserId();
  const [, ...others] = board.store.getState().content.nodes.filter((node) => imageDocRefOf(node)?.docId === docId);
  if (!userId || !others.length) return;
  const copies = others.map((node) => detachImageDocument(node, userId, board.boardId));
  const patches = copies.map(({ id, data: { imageDocRef = null, imageDocSource = null } }) => ({
    id,
    set: { data: { imageDocRef, imageDocSource } },
  }));
  const edit = () => board.edit([{ type: 'nodes.patch', patches }], 'with-addition');
  if (!editEvenIfClosing(board, edit).ok) return;
  for (const copy of copies) void copyDocument(board.boardId, copy);
}

/** Resolves with the reason if the document of a copied node does not exist on the server. */
export async function copyDocument(boardId: ProjectId, node: Pick<BoardNode, 'data'>): Promise<CopyOutcome> {
  const { docId: sourceDocId, saveId, userId, boardId: sourceBoardId } = recordOf(node.data.imageDocSource);
  const own = imageDocRefOf(node);
  // Nodes that another user has copied are handled in that user's account.
  if (!own || !textOf(sourceDocId) || userId !== currentExpectedUserId()) return 'copied';
  if (!copied.has(own.docId)) waiting.set(own.docId, { boardId, node });
  return queue.run(own.docId, async () => {
    if (copied.has(own.docId)) return 'copied';
    if (outdated.has(own.docId)) return 'source-changed';
    // The original can be a copy that was made offline. If its node was cut since, nothing else would create it.
    const original = waiting.get(textOf(sourceDocId));
    const outcome = original ? await copyDocument(original.boardId, original.node) : 'copied';
    // Without the original, the server would answer that it was deleted.
    if (outcome !== 'copied') return outcome;
    try {
      const source = { sourceDocId: textOf(sourceDocId), sourceBoardId: textOf(sourceBoardId) };
      if (!(await isSavedAgain(source, textOf(saveId)))) await copyOnServer({ boardId, own, ...source });
      // An earlier start may have created the copy in time.
      else if (!(await loadImageDoc(boardId, own.docId))) {
        outdated.add(own.docId);
        return 'source-changed';
      }
    } catch (error) {
      // This error means that the copy already exists and has been changed since.
      if (codeOf(error) !== 'image_doc_save_conflict') {
        console.warn('[image editor] a document could not be copied yet:', messageOf(error));
        if (SOURCE_GONE.includes(codeOf(error))) return 'source-gone';
        return TEMPORARY.includes(commonFailureOf(error)) ? 'offline' : 'refused';
      }
    }
    copied.add(own.docId);
    waiting.delete(own.docId);
    return 'copied';
  });
}

interface CopySource {
  sourceDocId: string;
  /** The board on which the original node is. */
  sourceBoardId: ProjectId;
}

interface DocumentCopy extends CopySource {
  boardId: ProjectId;
  own: ImageDocRef;
}

/** Returns false if the account can't open the original. The server then tells why it can't copy it. */
async function isSavedAgain({ sourceDocId, sourceBoardId }: CopySource, copiedSaveId: string): Promise<boolean> {
  if (!copiedSaveId) return false;
  try {
    const source = await loadImageDoc(sourceBoardId, sourceDocId);
    return (source?.saveId ?? copiedSaveId) !== copiedSaveId;
  } catch (error) {
    if (TEMPORARY.includes(commonFailureOf(error))) throw error;
    return false;
  }
}

/** The error codes of the server for documents and pictures that belong to a team or to another user. */
const FOREIGN: readonly unknown[] = ['image_doc_not_found', 'image_doc_asset_unavailable'];

async function copyOnServer(copy: DocumentCopy): Promise<void> {
  const { boardId, own, sourceDocId } = copy;
  try {
    await requestImageDoc(boardId, { operation: 'copy', sourceDocId, ...own });
  } catch (error) {
    if (!FOREIGN.includes(codeOf(error))) throw error;
    // The copy may exist since an earlier start, although its original was deleted or is no longer shared.
    if (await loadImageDoc(boardId, own.docId)) return;
    if (!copy.sourceBoardId) throw error;
    await copyWithPictures(copy);
  }
}

/** First copies the pictures to the board of the new document. */
async function copyWithPictures(copy: DocumentCopy): Promise<void> {
  const { boardId, own, sourceDocId, sourceBoardId } = copy;
  const expectedUserId = currentExpectedUserId();
  const source = await loadImageDoc(sourceBoardId, sourceDocId);
  if (!source || !expectedUserId) throw codedError('image_doc_not_found');
  const { doc, preview } = source;
  for (const sourceAssetIds of slicesOf([...assetIdsOf(doc).add(preview.assetId)], PICTURES_AT_ONCE)) {
    await invokeMain('asset:materialize-shared-to-board', {
      operationId: crypto.randomUUID(),
      expectedUserId,
      sourceAssetIds,
      sourceBoardId,
      targetBoardId: boardId,
    });
  }
  await requestImageDoc(boardId, { operation: 'create', ...own, doc: { ...doc, docId: own.docId }, preview });
}
