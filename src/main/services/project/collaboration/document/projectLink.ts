/**
 * All boards of a project share its planning, which is stored in a separate document. The window only sees the board's
 * document. This module opens a second connection, the project link, and copies the planning between the two documents.
 */
import { randomUUID } from 'node:crypto';
import * as Y from 'yjs';
import { createDebouncedRun, type DebouncedRun } from '../../../../../shared/async/debouncedRun.ts';
import {
  type ConcurrentTexts,
  createConcurrentTexts,
} from '../../../../../shared/board/collaboration/concurrentTexts.ts';
import {
  BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
  BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
  documentTypes,
} from '../../../../../shared/board/collaboration/documentLayout.ts';
import { isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import { toBoardContent } from '../../../../../shared/board/content/storedForm.ts';
import type { BoardCollaborationEventDetails } from '../../../../../shared/channels/boardCollaboration.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, createConnectionRecord, isReadyIn, ORIGINS } from '../connectionRecord.ts';
import { protocolError } from '../inputs.ts';
import { createPlanningEdits, type PlanningEdits } from './planningEdits.ts';
import { relayChanges } from './recordDocument.ts';
import { hasUnsyncedChanges, receiptKey } from './saveState.ts';

const EMPTY_CONTENT = toBoardContent({});

/**
 * People on the same board receive an edit in two ways, through the documents of the board and of the project. Copying only
 * after both are quiet keeps the slower one from undoing newer edits.
 */
const COPY_TIMES = { delayMs: 300, maxWaitMs: 3_000 };

interface PlanningBridge {
  /** The window's edits that the project's document doesn't contain yet. */
  edits: PlanningEdits;
  /** What this computer has written into the project's document. */
  writes: ConcurrentTexts;
  copying: DebouncedRun;
}

export function createProjectLinks(parts: ConnectionParts) {
  const bridges = new WeakMap<ConnectionRecord, PlanningBridge>();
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
    const [boardPlanning, linkTypes] = [planningOf(board), documentTypes(link.doc)];
    const isBridged = () => !board.closed && !link.closed && board.projectLink === link;
    // Without a connection, the link lacks edits that the board has already received.
    const copy = () => isBridged() && isConnected(link) && copyToBoard(board, link);
    const copying = createDebouncedRun(copy, COPY_TIMES);
    board.releases.push(copying.cancel);
    copyToBoard(board, link);
    const edits = createPlanningEdits(boardPlanning);
    const writes = createConcurrentTexts();
    bridges.set(board, { edits, writes, copying });
    boardPlanning.observe(({ keysChanged }, transaction) => {
      if (!isBridged()) return;
      const isEdit = transaction.origin === ORIGINS.window || transaction.origin === ORIGINS.initialize;
      for (const key of keysChanged) {
        if (isEdit && edits.add(key, transaction)) board.pendingPlanningKeys.add(key);
        edits.noteValue(key);
      }
      if (isEdit) flushPlanning(board);
      copying.schedule();
    });
    link.doc.on('afterTransaction', (transaction: Y.Transaction) => {
      const isFromServer = transaction.origin !== null && transaction.origin === link.providerRemoteOrigin;
      if (!isFromServer || !isBridged()) return;
      // Somebody wrote at the same time as this computer, and Yjs has kept only one of the two lists.
      // The other person may have left already, so this computer also restores what its own list has replaced.
      const merges = writes.mergesFor(linkTypes, transaction, true);
      if (merges.length && !isReadOnly(link)) {
        link.doc.transact(() => writes.writeMerges(linkTypes, merges), ORIGINS.repair);
      }
      copying.schedule();
      flushPlanning(board);
    });
  }

  /** Returns true if something was written. */
  function flushPlanning(board: ConnectionRecord): boolean {
    const { projectLink: link, pendingPlanningKeys } = board;
    const bridge = bridges.get(board);
    if (board.closed || !pendingPlanningKeys.size || !link || !bridge || !canWrite(link)) return false;
    const accepted = link.acceptedUpdateSequence;
    if (!Number.isSafeInteger(accepted + 1)) return false;
    const keys = [...pendingPlanningKeys];
    pendingPlanningKeys.clear();
    const stored = { ...EMPTY_CONTENT, planning: planningOf(link).toJSON() };
    const edited = keys.map((key) => [key, bridge.edits.applyTo(key, stored.planning[key])] as const);
    // Increase it first, because the provider reports the unsynced change during the write.
    link.acceptedUpdateSequence = accepted + 1;
    const written = writePlanning(link, edited);
    if (!written.length) link.acceptedUpdateSequence = accepted;
    const paths = written.map((key) => ['planning', key]);
    bridge.writes.noteEdits(documentTypes(link.doc), paths, stored);
    return written.length > 0;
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
      bridges.get(board)?.copying.schedule();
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
  const planning = planningOf(link);
  const keys = new Set([...planning.keys(), ...planningOf(board).keys()]).difference(board.pendingPlanningKeys);
  const fields = [...keys].map((key) => [key, planning.get(key)] as const);
  writePlanning(board, fields);
}

/** Deletes fields without a value. Returns the names of the fields that have changed. */
function writePlanning(to: ConnectionRecord, fields: readonly (readonly [key: string, value: unknown])[]): string[] {
  const target = planningOf(to);
  const changed = fields.filter(([key, value]) => !isSameValue(value, target.get(key)));
  if (!changed.length) return [];
  to.doc.transact(() => {
    for (const [key, value] of changed) {
      if (value === undefined) target.delete(key);
      else target.set(key, structuredClone(value));
    }
  }, ORIGINS.planning);
  return changed.map(([key]) => key);
}

function planningOf({ doc }: ConnectionRecord): Y.Map<unknown> {
  return doc.getMap('boardPlanning');
}
