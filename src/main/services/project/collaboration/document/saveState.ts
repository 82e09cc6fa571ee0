/**
 * Tracks the save state of a window's edits. Acknowledged: the server has received every accepted edit. Durable: it has
 * also stored the board and sent a receipt for that state.
 */
import type { CollaborationSnapshotFacts } from '../../../../../shared/channels/boardCollaboration.ts';
import { codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import { sendEvent } from '../../../../bridge/channels.ts';
import type { ConnectionParts, SaveState } from '../connectionParts.ts';
import { type ConnectionRecord, type DurabilityState, isReadyIn, type StoredReceipt } from '../connectionRecord.ts';
import { protocolError } from '../inputs.ts';
import { createIdentityVerifier } from './materializedNodes.ts';
import { type BoardCollaborationDurableReceipt, readServerNotice } from './serverNotices.ts';

export function createSaveState(parts: ConnectionParts): SaveState {
  function receiveStateless(record: ConnectionRecord, generation: number, payload: string): void {
    if (record.closed || record.ownershipRetry?.stopped || record.providerGeneration !== generation) return;
    if (!parts.isAccountContextCurrent(record)) return;
    try {
      const notice = readServerNotice(payload, record);
      if (notice.kind === 'save-refused') record.saveRefusal = { generation, reason: notice.reason };
      // The project link receives the same list; send it to the window only once.
      if (notice.kind === 'canvases' && record.kind === 'board') sendCanvasList(record, notice.canvases);
      if (notice.kind === 'receipt') handleReceipt(record, generation, notice.receipt);
    } catch (error) {
      const reason = messageOf(error) || 'board_collaboration_durable_receipt_invalid';
      parts.sendEvent(record, { type: 'status', status: 'closed', reason }, { token: false });
      void parts.removeRecord(record);
    }
  }

  function handleReceipt(
    record: ConnectionRecord,
    generation: number,
    receipt: BoardCollaborationDurableReceipt,
  ): void {
    const { boardId, connectionId, documentId } = receipt;
    const isOurs = boardId === record.boardId && connectionId === record.connectionId;
    if (!isOurs || (record.documentId ?? documentId) !== documentId) {
      throw protocolError('board_collaboration_durable_receipt_scope_mismatch');
    }
    if (record.kind === 'board') {
      const socket = record.websocketProvider?.webSocket;
      if (socket) parts.diagnostics.bindServerSocket(socket, receipt.serverConnectionId);
    }
    parts.observe(record, (telemetry) => telemetry.observeServerSocket(record, receipt.serverConnectionId));
    const isReady = isReadyIn(record, generation);
    const previous = isReady ? record.durableStoreReceipt : record.providerStagedDurableReceipt;
    if (previous && isOlder(receipt, previous)) return;
    if (previous) warnAboutSupersededReceipt(record, previous, receipt);
    const stored: StoredReceipt = Object.freeze({ ...receipt, generation });
    // Only the socket that the server has accepted gets receipts, so the wait is over.
    parts.endOwnershipWait(record);
    if (!isReady) {
      record.providerStagedDurableReceipt = stored;
      return;
    }
    record.durableStoreReceipt = stored;
    emitDurableSyncIfReady(record, generation, true);
  }

  function warnAboutSupersededReceipt(
    record: ConnectionRecord,
    previous: StoredReceipt,
    next: BoardCollaborationDurableReceipt,
  ) {
    const isSuperseded =
      previous.serverStateRevision === next.serverStateRevision &&
      (['boardRevision', 'boardUpdatedAt', 'serverUpdatedAt', 'snapshotStatus'] as const).some(
        (field) => previous[field] !== next[field],
      );
    if (!isSuperseded || record.durableSupersessionLogged) return;
    record.durableSupersessionLogged = true;
    console.warn('[board-collaboration] durable receipt superseded within one server state revision:', {
      boardId: record.boardId,
      serverStateRevision: next.serverStateRevision,
      previousBoardRevision: previous.boardRevision,
      boardRevision: next.boardRevision,
    });
  }

  function updateUnsyncedCount(record: ConnectionRecord, generation: number, number: number): void {
    if (record.closed || record.providerGeneration !== generation || !Number.isSafeInteger(number) || number < 0)
      return;
    const { acceptedUpdateSequence, transportReady, unsyncedChanges } = record;
    // After a lost connection, the provider counts its own handshake as a change, although nobody has edited anything.
    if (number === 1 && unsyncedChanges === 0 && !transportReady && isReadyIn(record, generation)) return;
    if (!isReadyIn(record, generation)) {
      record.providerStagedUnsyncedState = { acceptedUpdateSequence, generation, number };
      if (number === 0 && record.connectAttempt?.initializing) parts.finishInitialized(record);
      return;
    }
    const durableUpdateSequence = number === 0 ? acceptedUpdateSequence : record.durableUpdateSequence;
    const state = { ...durabilityState(record, number), durableUpdateSequence };
    if (number === 0 && isSameState(state, record.lastProviderDurabilityState)) return;
    record.unsyncedChanges = number;
    record.durableUpdateSequence = durableUpdateSequence;
    if (!parts.isAccountContextCurrent(record)) return;
    if (number === 0 && emitDurableSyncIfReady(record, generation)) return;
    const isLinkPending = number === 0 && !parts.isProjectLinkSettled(record);
    const isSaved = number === 0 && !isLinkPending;
    const isSent = parts.sendEvent(record, {
      type: 'sync',
      durableSequence: durableUpdateSequence,
      pendingChanges: isLinkPending ? 1 : number,
      status: isSaved ? 'saved' : 'saving',
      ...(isSaved && durableSyncPayload(record, generation)),
    });
    if (isSent) record.lastProviderDurabilityState = state;
  }

  function emitDurableSyncIfReady(record: ConnectionRecord, generation: number, force = false): boolean {
    if (record.closed || !isReadyIn(record, generation) || hasUnsyncedChanges(record)) return false;
    if (!parts.isAccountContextCurrent(record) || !parts.isProjectLinkSettled(record)) return false;
    const facts = durableSyncPayload(record, generation);
    const state = durabilityState(record, 0);
    if (!facts || (!force && isSameState(state, record.lastProviderDurabilityState))) return false;
    if (record.kind === 'board' && isMaterialized(facts)) registerAuthority(record, facts.documentId);
    const { durableUpdateSequence: durableSequence } = record;
    const isSent = parts.sendEvent(record, {
      type: 'sync',
      durableSequence,
      pendingChanges: 0,
      status: 'saved',
      ...facts,
    });
    if (isSent) record.lastProviderDurabilityState = state;
    return isSent;
  }

  function registerAuthority(record: ConnectionRecord, documentId: string): void {
    const { userId: accountUserId, boardId, accountScope, sessionIncarnation, providerGeneration } = record;
    try {
      parts.registerDurableCollaborationAuthority?.({
        accountUserId,
        boardId,
        expectedAccountScope: accountScope,
        expectedSessionIncarnation: sessionIncarnation,
        authorityFence: JSON.stringify([providerGeneration, documentId]),
        verifyIdentity: createIdentityVerifier(record, {
          isCurrent: () => {
            const facts = durableSyncPayload(record, providerGeneration);
            const isStored = facts?.documentId === documentId && isMaterialized(facts);
            return isStored && !hasUnsyncedChanges(record) && parts.isAccountContextCurrent(record);
          },
        }),
      });
    } catch (error) {
      console.warn('[board-collaboration] materialization capability observation failed:', {
        boardId,
        reason: codeOf(error) ?? messageOf(error),
      });
    }
  }

  function reconcileStaged(record: ConnectionRecord, generation: number): boolean {
    const { providerStagedDurableReceipt: receipt, providerStagedUnsyncedState: unsynced } = record;
    record.providerStagedDurableReceipt = null;
    record.providerStagedUnsyncedState = null;
    if (receipt?.generation === generation) record.durableStoreReceipt = receipt;
    if (unsynced?.generation !== generation) return false;
    record.unsyncedChanges = unsynced.number;
    if (unsynced.number === 0) {
      const isPromoted = record.promotedProviderGeneration === generation;
      const promotedAt = isPromoted ? record.promotedAcceptedUpdateSequence : null;
      const reached = Math.min(unsynced.acceptedUpdateSequence, promotedAt ?? record.acceptedUpdateSequence);
      record.durableUpdateSequence = Math.max(record.durableUpdateSequence, reached);
    }
    return true;
  }

  function sendFirstSaveState(record: ConnectionRecord, generation: number, wasStaged: boolean): void {
    if (hasUnsyncedChanges(record)) {
      const { durableUpdateSequence: durableSequence, unsyncedChanges } = record;
      const pendingChanges = Math.max(1, unsyncedChanges);
      parts.sendEvent(record, { type: 'sync', durableSequence, pendingChanges, status: 'saving' });
    } else if (!emitDurableSyncIfReady(record, generation) && wasStaged) {
      record.lastProviderDurabilityState = durabilityState(record, 0);
    }
  }

  function durabilityState(record: ConnectionRecord, number: number): DurabilityState {
    const { acceptedUpdateSequence, durableUpdateSequence, providerGeneration: generation } = record;
    const projectLinkKey = parts.projectLinkKey(record);
    const durableReceiptKey = receiptKey(record);
    return { acceptedUpdateSequence, durableReceiptKey, durableUpdateSequence, generation, number, projectLinkKey };
  }

  return { receiveStateless, updateUnsyncedCount, emitDurableSyncIfReady, reconcileStaged, sendFirstSaveState };
}

/** Call this when the connection is interrupted: older receipts say nothing about the next state. */
export function dropReceipts(record: ConnectionRecord): void {
  record.durableStoreReceipt = null;
  record.providerStagedDurableReceipt = null;
}

export function receiptKey({ durableStoreReceipt: receipt }: ConnectionRecord): string | null {
  if (!receipt) return null;
  const { generation, documentId, serverConnectionId, serverStateRevision, serverUpdatedAt } = receipt;
  const { boardRevision, boardUpdatedAt, snapshotStatus } = receipt;
  return JSON.stringify([
    generation,
    documentId,
    serverConnectionId,
    serverStateRevision,
    serverUpdatedAt,
    boardRevision,
    boardUpdatedAt,
    snapshotStatus,
  ]);
}

export function hasUnsyncedChanges({ provider, unsyncedChanges }: ConnectionRecord): boolean {
  return unsyncedChanges > 0 || provider?.hasUnsyncedChanges === true;
}

function durableSyncPayload(record: ConnectionRecord, generation: number): CollaborationSnapshotFacts | null {
  const { durableStoreReceipt: receipt, providerGeneration, documentId } = record;
  if (receipt?.generation !== generation || generation !== providerGeneration) return null;
  if (receipt.documentId !== documentId) return null;
  const { boardRevision, boardUpdatedAt, serverConnectionId, serverStateRevision, serverUpdatedAt } = receipt;
  return {
    generation,
    boardRevision,
    boardUpdatedAt,
    documentId,
    serverConnectionId,
    serverStateRevision,
    serverUpdatedAt,
    snapshotStatus: receipt.snapshotStatus,
  };
}

/** The revision of the row can increase without a change of the document, but it never decreases. */
function isOlder(next: BoardCollaborationDurableReceipt, previous: StoredReceipt): boolean {
  const [nextRevision, heldRevision] = [BigInt(next.serverStateRevision), BigInt(previous.serverStateRevision)];
  if (nextRevision !== heldRevision) return nextRevision < heldRevision;
  if (next.documentId !== previous.documentId) {
    throw protocolError('board_collaboration_durable_receipt_revision_mismatch');
  }
  return next.boardRevision < previous.boardRevision;
}

function isMaterialized({ snapshotStatus }: Pick<CollaborationSnapshotFacts, 'snapshotStatus'>): boolean {
  return snapshotStatus === 'materialized' || snapshotStatus === 'already_materialized';
}

function isSameState(state: DurabilityState, other: DurabilityState | null): boolean {
  return other !== null && (Object.keys(state) as (keyof DurabilityState)[]).every((key) => state[key] === other[key]);
}

function sendCanvasList(
  { boardId, sender }: ConnectionRecord,
  canvases: Parameters<typeof sendEvent<'board-collaboration:canvases'>>[2]['canvases'],
) {
  try {
    sendEvent(sender, 'board-collaboration:canvases', { boardId, canvases });
  } catch {
    // Not critical: the window loads the list again when it opens the project.
  }
}
