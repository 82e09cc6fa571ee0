/**
 * All boards of a project share its planning, which is stored in a separate document. The window only sees the board's
 * document. This module opens a second connection, the project link, and copies the planning between the two documents.
 */
import { randomUUID } from 'node:crypto';
import * as Y from 'yjs';
import { createDebouncedRun, type DebouncedRun } from '../../../../../shared/async/debouncedRun.ts';
import {
  BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
  BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
  documentTypes,
} from '../../../../../shared/board/collaboration/documentLayout.ts';
import {
  joinReplacedLists,
  readPlanningLists,
  writePlanningLists,
} from '../../../../../shared/board/collaboration/planningDocument.ts';
import { joinPlanningLists } from '../../../../../shared/board/collaboration/planningVersions.ts';
import { isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import { isListField } from '../../../../../shared/board/content/planningFields.ts';
import type { BoardCollaborationEventDetails } from '../../../../../shared/channels/boardCollaboration.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, createConnectionRecord, isReadyIn, ORIGINS } from '../connectionRecord.ts';
import { protocolError } from '../inputs.ts';
import { relayChanges } from './recordDocument.ts';
import { hasUnsyncedChanges, receiptKey } from './saveState.ts';

/** People on the same board all receive an edit of the planning. Only the first one should copy it. */
const COPY_TIMES = { delayMs: 300, maxWaitMs: 3_000 };

export function createProjectLinks(parts: ConnectionParts) {
  const copies = new WeakMap<ConnectionRecord, DebouncedRun>();
  const announce = (board: ConnectionRecord) => parts.emitDurableSyncIfReady(board, board.providerGeneration);

  /** Throws the error of the link's connection. */
  async function connectProjectLink(board: ConnectionRecord): Promise<void> {
    // Copying the planning would change a document, which a reader must not do.
    if (isReadOnly(board)) return skip(board);
    const link = createConnectionRecord({
      ...board,
      kind: 'project',
      parent: board,
      documentName: `board:${board.boardId}:project`,
      requestToken: Symbol('project link'),
      initialState: projectDocumentOf(board),
      projectLinkState: 'none',
    });
    relayChanges(link, parts);
    board.projectLink = link;
    board.projectLinkState = 'linked';
    try {
      await parts.startProvider(link, 'initial');
    } catch (error) {
      const isUninitialized = codeOf(error) === 'collaboration-not-initialized' && isReadOnly(board);
      if (!isUninitialized || board.closed || board.projectLink !== link) throw error;
      await parts.removeRecord(link);
      return skip(board);
    }
    if (board.closed || link.closed || board.projectLink !== link) throw protocolError('board_collaboration_cancelled');
    bridgePlanning(board, link);
    parts.scheduleRevalidation(link);
    announce(board);
  }

  function skip(board: ConnectionRecord): void {
    board.projectLink = null;
    board.projectLinkState = 'skipped';
    announce(board);
  }

  function bridgePlanning(board: ConnectionRecord, link: ConnectionRecord): void {
    const linkPlanning = planningOf(link);
    const isBridged = () => !board.closed && !link.closed && board.projectLink === link;
    const copying = createDebouncedRun(() => {
      if (!isBridged() || !isConnected(link)) return;
      copyToBoard(board, link);
      // An earlier window may have closed before its edits of the board reached the project.
      copyToProject(board, link);
    }, COPY_TIMES);
    board.releases.push(copying.cancel);
    copies.set(board, copying);
    copyToBoard(board, link);
    copying.schedule();
    planningOf(board).observe(({ keysChanged }, { origin }) => {
      if (!isBridged()) return;
      if (origin === ORIGINS.window || origin === ORIGINS.initialize) {
        for (const key of keysChanged) board.pendingPlanningKeys.add(key);
        flushPlanning(board);
      }
      copying.schedule();
    });
    let lists = readPlanningLists(linkPlanning);
    link.doc.on('afterTransaction', (transaction: Y.Transaction) => {
      const before = lists;
      lists = readPlanningLists(linkPlanning);
      const isFromServer = transaction.origin !== null && transaction.origin === link.providerRemoteOrigin;
      if (!isFromServer || !isBridged()) return;
      // If two people write at the same time, Yjs keeps only one of the two lists. The other person may have left already.
      if (!isReadOnly(link)) {
        const joined = joinReplacedLists(linkPlanning, before, transaction);
        link.doc.transact(() => writePlanningLists(linkPlanning, joined), ORIGINS.repair);
      }
      copying.schedule();
      flushPlanning(board);
    });
  }

  /** Writes the window's edits into the project's document. */
  function flushPlanning(board: ConnectionRecord): void {
    const { projectLink: link, pendingPlanningKeys } = board;
    if (!board.closed && pendingPlanningKeys.size && link) copyToProject(board, link);
  }

  function handleLinkEvent(link: ConnectionRecord, details: BoardCollaborationEventDetails): void {
    const { parent: board } = link;
    if (!board || board.closed || board.projectLink !== link) return;
    if (details.type === 'sync') {
      flushPlanning(board);
      announce(board);
    }
    if (details.type !== 'status') return;
    if (details.status === 'connected') {
      flushPlanning(board);
      copies.get(board)?.schedule();
      announce(board);
    } else if (details.status === 'disconnected' && details.reason === 'collaboration-connection-pending') {
      parts.sendEvent(board, details, { token: false });
    } else if (details.status === 'closed') {
      closeBoardWithLink(board, details.reason);
    }
  }

  function closeBoardWithLink(board: ConnectionRecord, linkReason: string | undefined): void {
    if (!parts.isAccountContextCurrent(board, { token: false })) {
      parts.closeForContextChange(board);
      return;
    }
    const isNameRefused = linkReason === 'collaboration-canvas-documents-off';
    const reason = isNameRefused
      ? 'collaboration-unavailable'
      : (linkReason ?? 'board_collaboration_project_link_closed');
    parts.sendEvent(board, { type: 'status', status: 'closed', reason }, { token: false });
    void parts.removeRecord(board);
  }

  return { connectProjectLink, handleLinkEvent, isProjectLinkSettled, projectLinkKey };
}

/** A board counts as saved only if its changes to the planning are saved, too. */
export function isProjectLinkSettled({ projectLink: link, projectLinkState, pendingPlanningKeys }: ConnectionRecord) {
  if (projectLinkState !== 'linked') return projectLinkState !== 'pending';
  if (pendingPlanningKeys.size || !link || link.closed || !isReadyIn(link, link.providerGeneration)) return false;
  if (isReadOnly(link)) return true;
  const isAcknowledged = !hasUnsyncedChanges(link) && link.acceptedUpdateSequence === link.durableUpdateSequence;
  return isAcknowledged && link.durableStoreReceipt?.generation === link.providerGeneration;
}

export function projectLinkKey(board: ConnectionRecord): string {
  const { projectLink: link, projectLinkState } = board;
  if (projectLinkState !== 'linked' || !link) return projectLinkState;
  const { providerGeneration, durableUpdateSequence } = link;
  return JSON.stringify([isProjectLinkSettled(board), providerGeneration, durableUpdateSequence, receiptKey(link)]);
}

const isReadOnly = ({ authorizedScope }: ConnectionRecord) => authorizedScope === 'readonly';

const isConnected = (link: ConnectionRecord) => isReadyIn(link, link.providerGeneration) && link.transportReady;

function canWrite(link: ConnectionRecord): boolean {
  return !link.closed && isConnected(link) && link.authorizedScope === 'read-write';
}

/** Creates the project's document if the server has none: no nodes, only the planning of this board. */
function projectDocumentOf(board: ConnectionRecord): Uint8Array {
  const project = new Y.Doc();
  const { metadata, planning } = documentTypes(project);
  project.transact(() => {
    const values = {
      documentSchemaVersion: BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
      documentId: `board_collab_${randomUUID()}`,
      boardId: board.boardId,
      boardSnapshotSchemaVersion: BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
      drawStrokesMap: {},
      globalReferences: [],
      objectAnalysis: {},
    };
    for (const [key, value] of Object.entries(values)) metadata.set(key, value);
    for (const [key, value] of planningOf(board).entries()) planning.set(key, structuredClone(value));
  }, ORIGINS.initialize);
  const state = Y.encodeStateAsUpdate(project);
  project.destroy();
  return state;
}

function copyToBoard(board: ConnectionRecord, link: ConnectionRecord): void {
  const keys = new Set([...planningOf(link).keys(), ...planningOf(board).keys()]);
  copyPlanning(board, link, { to: board, keys: keys.difference(board.pendingPlanningKeys) });
}

function copyToProject(board: ConnectionRecord, link: ConnectionRecord): void {
  const accepted = link.acceptedUpdateSequence;
  if (!canWrite(link) || !Number.isSafeInteger(accepted + 1)) return;
  const keys = new Set(board.pendingPlanningKeys);
  board.pendingPlanningKeys.clear();
  // Increase it first, because the provider reports the unsynced change during the write.
  link.acceptedUpdateSequence = accepted + 1;
  if (!copyPlanning(board, link, { to: link, keys })) link.acceptedUpdateSequence = accepted;
}

/** Joins the lists of both documents, and copies the other fields. Returns true if something was written. */
function copyPlanning(
  board: ConnectionRecord,
  link: ConnectionRecord,
  { to, keys }: { to: ConnectionRecord; keys: ReadonlySet<string> },
): boolean {
  const [source, target] = [planningOf(to === board ? link : board), planningOf(to)];
  const boardLists = new Map(readPlanningLists(planningOf(board)));
  const joined = readPlanningLists(planningOf(link)).map(
    ([key, list]) => [key, joinPlanningLists(list, boardLists.get(key) ?? list)] as const,
  );
  const changed = [...keys].filter((key) => !isListField(key) && !isSameValue(source.get(key), target.get(key)));
  return to.doc.transact(() => {
    for (const key of changed) {
      const value = source.get(key);
      if (value === undefined) target.delete(key);
      else target.set(key, structuredClone(value));
    }
    return writePlanningLists(target, joined).length + changed.length > 0;
  }, ORIGINS.planning);
}

function planningOf({ doc }: ConnectionRecord): Y.Map<unknown> {
  return doc.getMap('boardPlanning');
}
