/** Decides what to do after a socket has closed: let the transport retry, wait for the server, or close the board. */
import type { BoardCollaborationEventDetails } from '../../../../../shared/channels/boardCollaboration.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, hasUnsentEdits } from '../connectionRecord.ts';
import { dropReceipts } from '../document/saveState.ts';
import { protocolError } from '../inputs.ts';
import { closeFramesOf } from './transport.ts';

const OWNERSHIP_TIMEOUT_MS = 60_000;
const EARLY_WAIT_MS = 15_000;
const [EARLY_DELAY_MS, LATE_DELAY_MS] = [2_000, 5_000];
const PENDING_REASON = 'collaboration-connection-pending';
const RECONNECT_REASON = 'collaboration-reconnect-required';
/** The server uses code 1000 if it closes only this document, and a specific code if it closes the socket. */
const DOCUMENT_CLOSED = 1_000;
const PENDING_CODE = 4_411;
const FINAL_CODES: Readonly<Record<string, number>> = {
  'collaboration-access-changed': 4_403,
  'collaboration-board-deleted': 4_410,
  'collaboration-canvas-deleted': 4_410,
  [RECONNECT_REASON]: 4_412,
  'collaboration-protocol-invalid': 4_400,
};

export interface SocketClose {
  code?: number | undefined;
  reason?: string | undefined;
}

type TransportStatus = Extract<BoardCollaborationEventDetails, { type: 'status' }>['status'];

export function createSocketCloses(parts: ConnectionParts) {
  /** Returns false for an ordinary lost connection, which the transport restores by itself. */
  function handleClose(record: ConnectionRecord, generation: number, { code, reason = '' }: SocketClose): boolean {
    if (record.closed || record.providerGeneration !== generation) return true;
    const { ownershipRetry: wait, websocketProvider } = record;
    if (wait && websocketProvider) {
      const isEarly = parts.now() - wait.startedAt < EARLY_WAIT_MS;
      websocketProvider.configuration.delay = isEarly ? EARLY_DELAY_MS : LATE_DELAY_MS;
    }
    if (reason === PENDING_REASON && (code === DOCUMENT_CLOSED || code === PENDING_CODE)) {
      waitForOwnership(record, generation);
      return true;
    }
    if (!(reason in FINAL_CODES) || (code !== DOCUMENT_CLOSED && code !== FINAL_CODES[reason])) return false;
    record.transportReady = false;
    const isRefused = reason === RECONNECT_REASON && record.saveRefusal?.generation === generation;
    end(record, reason, isRefused ? record.saveRefusal?.reason : undefined);
    return true;
  }

  function end(record: ConnectionRecord, reason: string, detail?: string): void {
    // Send it even if the token was refreshed meanwhile, or the window would keep a dead connection.
    parts.sendEvent(record, { type: 'status', status: 'closed', reason, ...(detail && { detail }) }, { token: false });
    void parts.removeRecord(record);
  }

  /** The server has not released the previous socket of this connection yet, so retry for a while. */
  function waitForOwnership(record: ConnectionRecord, generation: number): void {
    record.transportReady = false;
    dropReceipts(record);
    const { connectAttempt: attempt, websocketProvider } = record;
    if (attempt?.mode === 'reconnect' && attempt.generation === generation) parts.attempts.stopDeadline(attempt);
    if (!record.ownershipRetry && websocketProvider) {
      const timer = setTimeout(() => stopWaiting(record, generation), OWNERSHIP_TIMEOUT_MS);
      timer.unref();
      const { delay } = websocketProvider.configuration;
      record.ownershipRetry = { delay, startedAt: parts.now(), stopped: false, timer };
      websocketProvider.configuration.delay = EARLY_DELAY_MS;
    }
    sendWaitingStatus(record);
  }

  function sendWaitingStatus(record: ConnectionRecord): void {
    const status = record.ownershipRetry?.stopped ? 'disconnected' : 'reconnecting';
    parts.sendEvent(record, { type: 'status', status, reason: PENDING_REASON }, { token: false });
  }

  /** Stops retrying. The document and its unsynced edits are kept until the window opens the board again. */
  function stopWaiting(record: ConnectionRecord, generation: number): void {
    const { ownershipRetry: wait, websocketProvider } = record;
    if (record.closed || record.providerGeneration !== generation || !wait) return;
    if (!parts.isAccountContextCurrent(record, { token: false })) {
      parts.closeForContextChange(record);
      return;
    }
    wait.stopped = true;
    record.transportReady = false;
    websocketProvider?.retire();
    websocketProvider?.stopConnectionAttempt();
    websocketProvider?.disconnect();
    sendWaitingStatus(record);
    if (record.connectAttempt?.mode !== 'reconnect') return;
    const failure = protocolError('board_collaboration_connection_pending');
    parts.attempts.settleAttempt(record, record.connectAttempt, false, failure);
  }

  return {
    endOwnershipWait(record: ConnectionRecord): void {
      const { ownershipRetry: wait, websocketProvider } = record;
      if (!wait) return;
      clearTimeout(wait.timer);
      if (websocketProvider) websocketProvider.configuration.delay = wait.delay;
      record.ownershipRetry = null;
    },

    onClose(record: ConnectionRecord, generation: number, close: SocketClose): void {
      report(parts, record, generation, close);
      if (!handleClose(record, generation, close)) record.saveRefusal = null;
    },

    onDisconnect(record: ConnectionRecord, generation: number, close: SocketClose): void {
      if (handleClose(record, generation, close)) return;
      record.saveRefusal = null;
      if (record.ownershipRetry?.stopped) return;
      record.transportReady = false;
      dropReceipts(record);
      if (!record.ready) return;
      if (hasUnsentEdits(record)) end(record, 'connection_lost');
      else parts.sendEvent(record, { type: 'status', status: 'reconnecting', reason: 'connection_lost' });
    },

    onStatus(record: ConnectionRecord, transportStatus: string): void {
      if (!record.ready || record.ownershipRetry?.stopped) return;
      if (transportStatus !== 'connected') {
        record.transportReady = false;
        const { drag: _drag, ...presence } = record.localAwareness;
        record.localAwareness = presence;
        record.awareness?.setLocalState(presence);
      }
      const isSyncing = transportStatus === 'connected' && !record.transportReady;
      const status = isSyncing ? 'reconnecting' : (transportStatus as TransportStatus);
      parts.sendEvent(record, { type: 'status', status });
    },
  };
}

function report(parts: ConnectionParts, record: ConnectionRecord, generation: number, close: SocketClose): void {
  const { websocketProvider } = record;
  const lastMessageAt = websocketProvider?.lastMessageReceived ?? 0;
  const idleMs = parts.now() - lastMessageAt;
  const receiveIdleMs = lastMessageAt > 0 && idleMs > 0 ? idleMs : null;
  const socket = websocketProvider?.lastSocket;
  const { sentCloseFrame, receivedCloseFrame } = closeFramesOf(socket);
  if (record.kind === 'board') {
    parts.diagnostics.transport({
      event: 'closed',
      generation,
      readyState: socket?.readyState,
      code: close.code,
      reason: close.reason,
      receiveIdleMs,
      sentCloseFrame,
      receivedCloseFrame,
    });
  }
  parts.observe(record, (telemetry) =>
    telemetry.observeClose(record, {
      code: close.code ?? null,
      reason: close.reason ?? null,
      receiveIdleMs,
      receivedCloseFrame: receivedCloseFrame ?? null,
    }),
  );
}
