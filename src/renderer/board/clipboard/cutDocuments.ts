/**
 * Moves documents along with their cards: when a card was cut and pasted in another project, its original goes to the
 * trash. If the cut is undone afterwards, the original is restored. In the same way, the copies of a paste are in the trash
 * while the paste is undone, unless somebody has worked on them.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { UndoEntry } from '../../../shared/board/editing/history.ts';
import type { RestorableKind } from '../../../shared/channels/itemTrash.ts';
import type { DrawingSpace } from '../../../shared/drawing/drawingDocument.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { sendDrafts } from '../../platform/drafts/draftSenders.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import type { OpenBoard } from '../store/openBoard.ts';
import type { BoardClip } from './boardClip.ts';
import { documentIdOf } from './prepareNodes.ts';

const DOCUMENT_KINDS: Readonly<Record<string, RestorableKind>> = {
  noteNode: 'page',
  sheetNode: 'sheet',
  slideDocumentNode: 'slides',
  officeFileNode: 'office',
  fileLinkNode: 'file',
};

type PlacedNodes = Pick<BoardClip, 'boardId' | 'nodes'>;

interface CutDocument {
  kind: RestorableKind;
  boardId: ProjectId;
  isInTrash: boolean;
}

/** By document id. Undo ends with the window, so this need not be stored. */
const cutDocuments = new Map<string, CutDocument>();
/** The cards that were cut. The server may not have saved their removal yet, and would take them for other cards. */
const cutNodeIds = new Set<string>();
/** The copies that were pasted from another project, by undo step. `boardId` is the project of the originals. */
const pastedCopies = new Map<UndoEntry['id'], PlacedNodes>();
/** A quick redo must not restore a document before it is in the trash. */
const inOrder = createKeyedQueue();
const restoreListeners = new Set<(boardId: ProjectId) => void>();

onAccountCleanup(() => {
  cutDocuments.clear();
  cutNodeIds.clear();
  pastedCopies.clear();
});

/** Call it right before the nodes are removed. */
export function noteCutDocuments({ boardId, nodes }: PlacedNodes): void {
  for (const node of nodes) {
    const [id, kind] = [documentIdOf(node), DOCUMENT_KINDS[node.type]];
    if (!id || !kind) continue;
    cutDocuments.set(id, { kind, boardId, isInTrash: false });
    cutNodeIds.add(node.id);
  }
}

/** Call it when the cards are back on their board. Otherwise a later paste would move their documents to the trash. */
export function forgetCutDocuments({ nodes }: Pick<BoardClip, 'nodes'>): void {
  for (const node of nodes) {
    cutNodeIds.delete(node.id);
    cutDocuments.delete(documentIdOf(node) ?? '');
  }
}

/** Returns whether the card of the document was cut from this project, and not copied. */
export function isCutDocument(id: string, boardId: ProjectId): boolean {
  return cutDocuments.get(id)?.boardId === boardId;
}

/** Call it after the clip was pasted with copies of its documents. If this fails, the originals stay. */
export async function trashCutDocuments(
  { boardId, nodes }: PlacedNodes,
  targetBoardId: ProjectId,
  { onlyUnedited = false } = {},
): Promise<void> {
  const ids = new Set(nodes.flatMap((node) => documentIdOf(node) ?? []));
  const cut = [...cutDocuments].filter(([id, document]) => ids.has(id) && document.boardId === boardId);
  const expectedUserId = currentExpectedUserId();
  if (boardId === targetBoardId || !cut.length || !expectedUserId) return;
  for (const [, document] of cut) document.isInTrash = true;
  const request = {
    expectedUserId,
    documentIds: cut.map(([id]) => id),
    sourceBoardId: boardId,
    targetBoardId,
    onlyUnedited,
  };
  const cards = [...cutNodeIds];
  const trash = async () => {
    // Changes that only this computer has count too.
    const unsent = onlyUnedited ? await sendDrafts(expectedUserId, request.documentIds) : [];
    if (unsent.length) throw codedError('item_copy_unsent');
    const answer = await invokeMain('item-copy:trash-cut-documents', { ...request, cutNodeIds: cards });
    if (!answer.success) throw codedError(answer.error);
    const place = { documentSpace: documentSpaceOf(boardId), expectedAccountUserId: expectedUserId };
    for (const id of answer.slides) await invokeMain('drawing-document:delete', { ...place, id, trash: true });
  };
  await inOrder.run(boardId, trash).catch((error) => {
    console.warn('[board] the documents of cut cards stay:', codeOf(error) ?? messageOf(error));
  });
}

/** Call it after a paste with copies of documents. `merge` is the merge key of its undo step. */
export function notePastedCopies(board: OpenBoard, merge: string, pasted: PlacedNodes): void {
  const step = board.history().undoEntries.find(({ mergeKey }) => mergeKey === merge);
  if (step && pasted.nodes.some(documentIdOf)) pastedCopies.set(step.id, pasted);
}

function trashUndoneCopies(board: OpenBoard): void {
  const undone = board.history().redoEntries.at(-1);
  const pasted = undone && pastedCopies.get(undone.id);
  if (!pasted) return;
  // Undo keeps cards that somebody else has changed.
  const left = new Set(board.store.getState().content.nodes.map(({ id }) => id));
  const copies = { boardId: board.boardId, nodes: pasted.nodes.filter(({ id }) => !left.has(id)) };
  noteCutDocuments(copies);
  void trashCutDocuments(copies, pasted.boardId, { onlyUnedited: true });
}

/** Watches for cards that come back by undo, and for undone pastes. Returns the function that stops it. */
export function followReturningCards(board: OpenBoard): () => void {
  const { boardId, store } = board;
  const check = () => {
    if (!cutNodeIds.size && !cutDocuments.size) return;
    for (const node of store.getState().content.nodes) {
      cutNodeIds.delete(node.id);
      const id = documentIdOf(node);
      const document = id && cutDocuments.get(id);
      if (!document || document.boardId !== boardId) continue;
      cutDocuments.delete(id);
      if (document.isInTrash) void restore(id, document);
    }
  };
  const unsubscribe = store.subscribe(({ content }, before) => {
    if (content.nodes.length > before.content.nodes.length) check();
    // Cards that others delete later are not part of the undo.
    if (board.isOwnChange() && content.nodes.length < before.content.nodes.length) trashUndoneCopies(board);
  });
  check();
  addEventListener('online', check);
  return () => {
    unsubscribe();
    removeEventListener('online', check);
  };
}

/** The listener has to load the documents of the project again. Returns the function that removes it. */
export function onDocumentsRestored(listener: (boardId: ProjectId) => void): () => void {
  restoreListeners.add(listener);
  return () => restoreListeners.delete(listener);
}

async function restore(id: string, document: CutDocument): Promise<void> {
  const { kind, boardId } = document;
  const place = { documentSpace: documentSpaceOf(boardId), expectedAccountUserId: currentExpectedUserId() };
  const request = { kind, itemId: id, ...place };
  const answer = await inOrder.run(boardId, () => invokeMain('item-trash:restore', request)).catch(() => null);
  // Documents that other cards still showed were never in the trash.
  if (answer?.success || answer?.error === 'item_not_in_trash')
    for (const listener of restoreListeners) listener(boardId);
  else cutDocuments.set(id, document);
}

function documentSpaceOf(boardId: ProjectId): DrawingSpace {
  return namesTeamBoard(boardId) ? { kind: 'team', boardId } : { kind: 'personal' };
}
