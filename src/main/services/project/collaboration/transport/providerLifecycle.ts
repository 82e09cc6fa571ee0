/**
 * Creates and destroys the provider, which talks to the collaboration server. Each provider has a generation number, and
 * callbacks of older generations do nothing. Updates from the server arrive in the provider's own document; they are
 * applied to the connection's document after validation.
 */
import type { HocuspocusProvider } from '@hocuspocus/provider';
import { Awareness } from 'y-protocols/awareness';
import * as Y from 'yjs';
import { createThrottle } from '../../../../../shared/async/throttle.ts';
import { decodeBoardCollaborationDocument } from '../../../../../shared/board/collaboration/boardCollaborationDocumentContract.ts';
import { documentTypes } from '../../../../../shared/board/collaboration/documentLayout.ts';
import { repairMergedDocument } from '../../../../../shared/board/collaboration/documentRepair.ts';
import { validateBoardCollaborationDocument } from '../../../../../shared/board/collaboration/documentValidation.ts';
import { guardRemoteAwarenessEcho } from '../../../../../shared/board/collaboration/presence/presenceEcho.ts';
import type { CollaborationScope } from '../../../../../shared/channels/boardCollaboration.ts';
import { codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, isReadyIn, ORIGINS, type ReadyResult } from '../connectionRecord.ts';
import { applyValidatedUpdate } from '../document/recordDocument.ts';
import { dropReceipts } from '../document/saveState.ts';
import { protocolError } from '../inputs.ts';
import { emitCurrentAwareness } from '../presence/ownPresence.ts';
import { normalizeProviderReason } from './closeReasons.ts';
import type { CollaborationConnectAttempt } from './connectAttempts.ts';
import { DesktopProvider, desktopWebSocket } from './desktopSocket.ts';
import { createSocketCloses } from './socketCloses.ts';
import { CollaborationTransport } from './transport.ts';

const LONGEST_RECONNECT_DELAY_MS = 5_000;
/**
 * Each message to the window contains all people. If many of them move their pointers, one message for each movement would
 * keep the window busy.
 */
const PARTICIPANTS_INTERVAL_MS = 40;

type Attempt = CollaborationConnectAttempt<ReadyResult>;

export function createProviderLifecycle(parts: ConnectionParts) {
  const SocketKind = desktopWebSocket(parts.appVersion);
  const closes = createSocketCloses(parts);

  async function startProvider(record: ConnectionRecord, mode: Attempt['mode']): Promise<ReadyResult> {
    assertOpen(record);
    if (!parts.isShardRoutingEnabled()) return startAt(record, mode);
    assertContext(record);
    const { boardId, accessToken } = record;
    const { webSocketUrl } = await parts.requestRoute({ boardId, accessToken });
    assertOpen(record);
    assertContext(record);
    record.webSocketUrl = webSocketUrl;
    return startAt(record, mode);
  }

  function startAt(record: ConnectionRecord, mode: Attempt['mode']): Promise<ReadyResult> {
    record.providerGeneration += 1;
    const generation = record.providerGeneration;
    beginGeneration(record);
    const attempt = parts.attempts.createAttempt(record, mode, generation);
    const fail = (error: unknown) => parts.attempts.settleAttempt(record, attempt, false, error);
    try {
      const { provider, transport } = createClient(record, generation);
      provider.attach();
      transport.connect().catch(fail);
    } catch (error) {
      destroyProvider(record);
      fail(error);
    }
    return attempt.promise;
  }

  function createClient(record: ConnectionRecord, generation: number) {
    const providerDoc = new Y.Doc({ guid: record.boardId });
    Y.applyUpdate(providerDoc, Y.encodeStateAsUpdate(record.doc), ORIGINS.mirror);
    const awareness = new Awareness(providerDoc);
    awareness.setLocalState(withoutDrag(record.localAwareness));
    const remoteOrigin = Object.freeze({ type: 'board-collaboration-main-provider-remote', generation });
    Object.assign(record, { providerDoc, awareness, providerRemoteOrigin: remoteOrigin });
    const transport = createTransport(record, generation);
    record.websocketProvider = transport;

    /** Wraps a callback so that it does nothing after the provider has been replaced. */
    const owned =
      <Facts extends unknown[]>(act: (...facts: Facts) => void) =>
      (...facts: Facts) => {
        if (ownsBoardCollaborationProvider(record, generation, provider)) act(...facts);
      };
    const provider: HocuspocusProvider = new DesktopProvider({
      name: record.documentName,
      document: providerDoc,
      awareness,
      websocketProvider: transport,
      token: () => {
        if (!parts.isAccountContextCurrent(record)) throw protocolError('project_write_account_changed');
        return record.accessToken;
      },
      onAuthenticated: owned(({ scope, serverScope }: { scope: unknown; serverScope?: unknown }) => {
        if (scope !== 'read-write' && scope !== 'readonly') return;
        record.authorizedScope = scope as CollaborationScope;
        record.serverWritable = scope === 'read-write' || serverScope === 'read-write';
      }),
      onAuthenticationFailed: owned(({ reason }) => refuse(record, reason)),
      onSynced: owned(({ state }) => {
        if (state === true && !record.ownershipRetry?.stopped) sync(record, generation);
      }),
      onStateless: owned(({ payload }) => parts.receiveStateless(record, generation, payload)),
      onUnsyncedChanges: owned(({ number }) => parts.updateUnsyncedCount(record, generation, number)),
      onAwarenessChange: createThrottle(
        owned(() => sendParticipants(record)),
        PARTICIPANTS_INTERVAL_MS,
      ).run,
      onStatus: owned(({ status }) => closes.onStatus(record, status)),
      onClose: owned(({ event }) => closes.onClose(record, generation, event)),
      onDisconnect: owned(({ event }) => closes.onDisconnect(record, generation, event)),
    });
    record.provider = provider;
    guardRemoteAwarenessEcho(provider, awareness, { required: true });
    const admit = (update: Uint8Array, origin: unknown) => {
      if (origin === provider && ownsBoardCollaborationProvider(record, generation, provider)) {
        admitRemoteUpdate(record, generation, update);
      }
    };
    if (record.kind === 'board') providerDoc.on('update', admit);
    // The update event comes after Yjs has deleted the values that were replaced at once. The project link merges them.
    else
      providerDoc.on('afterTransaction', (transaction: Y.Transaction) =>
        admit(updateOf(transaction), transaction.origin),
      );
    return { provider, transport };
  }

  function createTransport(record: ConnectionRecord, generation: number): CollaborationTransport {
    const isBoard = record.kind === 'board';
    return new CollaborationTransport(
      { url: record.webSocketUrl, WebSocketPolyfill: SocketKind, maxDelay: LONGEST_RECONNECT_DELAY_MS },
      {
        beforeSocket(attempt) {
          if (parts.isShardRoutingEnabled()) return;
          if (attempt > 1) parts.endpoint.refreshSoon();
          const url = parts.endpoint.currentWebSocketUrl();
          if (url === record.webSocketUrl) return;
          record.webSocketUrl = url;
          record.websocketProvider?.moveTo(url);
        },
        onTransport(event, readyState) {
          if (isBoard) parts.diagnostics.transport({ event, generation, readyState });
        },
        onSocket(socket) {
          parts.observe(record, (telemetry) => telemetry.observeSocket(record, socket));
          if (isBoard) parts.diagnostics.observeSocket(socket, generation);
        },
      },
    );
  }

  function refuse(record: ConnectionRecord, reason: string): void {
    const { connectAttempt: attempt } = record;
    const fail = (code: string) => parts.attempts.settleAttempt(record, attempt, false, protocolError(code));
    if (parts.isPausedOnly(record)) {
      if (!fail('board_collaboration_session_unavailable') && record.ready) parts.closeForContextChange(record);
      return;
    }
    const told = normalizeProviderReason(reason);
    const code = isDocumentNameRefused(record, told) ? 'collaboration-unavailable' : told;
    if (code === 'collaboration-update-required') parts.onDesktopUpdateRequired();
    if (fail(code) || !record.ready) return;
    const isTokenStale =
      parts.isAccountContextCurrent(record, { token: false }) && !parts.isAccountContextCurrent(record);
    if (isTokenStale) void parts.reconnectWithCurrentToken(record);
    else end(record, code);
  }

  function sync(record: ConnectionRecord, generation: number): void {
    if (!parts.isAccountContextCurrent(record, { token: false })) {
      parts.closeForContextChange(record);
      return;
    }
    const { connectAttempt: attempt } = record;
    if (attempt?.generation === generation) {
      completeFirstSync(record, attempt);
      return;
    }
    if (!isReadyIn(record, generation) || record.transportReady) return;
    if (!parts.isAccountContextCurrent(record)) {
      void parts.reconnectWithCurrentToken(record);
      return;
    }
    try {
      const { documentId, state } = parts.assertAndEncode(record);
      record.transportReady = true;
      const scope = record.authorizedScope ?? 'readonly';
      parts.sendEvent(record, { type: 'document-state', documentId, state, scope });
      parts.sendEvent(record, { type: 'status', status: 'connected', reason: 'reconnected' });
      // The window discards its save state when it receives a new document, so send it again.
      parts.emitDurableSyncIfReady(record, generation, true);
      emitCurrentAwareness(record, parts.sendEvent);
    } catch (error) {
      end(record, codeOf(error) ?? 'board_collaboration_document_invalid');
    }
  }

  function completeFirstSync(record: ConnectionRecord, attempt: Attempt): void {
    if (attempt.syncCompleting) return;
    attempt.syncCompleting = true;
    try {
      if (!parts.isAccountContextCurrent(record)) throw protocolError(parts.contextFailure(record));
      if (!record.authorizedScope) throw protocolError('board_collaboration_scope_unconfirmed');
      const isReconnect = attempt.mode === 'reconnect';
      if (record.providerDoc?.share.size) {
        promote(record, attempt.generation);
        finishReady(record, attempt, isReconnect ? 'reconnected' : 'server');
        return;
      }
      if (isReconnect || record.authorizedScope === 'readonly') throw protocolError('collaboration-not-initialized');
      initialize(record, attempt);
    } catch (error) {
      parts.attempts.settleAttempt(record, attempt, false, error);
    }
  }

  /** Sends the initial document to the server. The connection is ready when the server has acknowledged it. */
  function initialize(record: ConnectionRecord, attempt: Attempt): void {
    const { initialState, boardId } = record;
    if (!initialState) throw protocolError('board_collaboration_initial_state_required');
    const { document, contract } = decodeBoardCollaborationDocument(initialState, { boardId });
    document.destroy();
    record.documentId = contract.documentId;
    record.initialState = null;
    attempt.initializing = true;
    Y.applyUpdate(record.doc, initialState, ORIGINS.initialize);
    if (!record.provider?.hasUnsyncedChanges) finishReady(record, attempt, 'initialized');
  }

  /** Applies the server's document to the connection's document. */
  function promote(record: ConnectionRecord, generation: number): void {
    const { providerDoc, providerRemoteOrigin, boardId, documentId: expectedDocumentId } = record;
    const isStale = record.closed || record.providerGeneration !== generation;
    if (isStale || !providerDoc || !providerRemoteOrigin || record.promotedProviderGeneration === generation) {
      throw protocolError('board_collaboration_provider_stale');
    }
    // Unsynced edits of this window have just been merged with edits by others, which can need a repair.
    if (record.authorizedScope === 'read-write') {
      providerDoc.transact(() => repairMergedDocument(documentTypes(providerDoc)), ORIGINS.repair);
    }
    const { documentId } = validateBoardCollaborationDocument(providerDoc, { boardId, expectedDocumentId });
    assertReceiptOf(record, documentId);
    const missing = Y.encodeStateAsUpdate(providerDoc, Y.encodeStateVector(record.doc));
    Y.applyUpdate(record.doc, missing, providerRemoteOrigin);
    record.documentId = documentId;
    record.promotedProviderGeneration = generation;
    record.promotedAcceptedUpdateSequence = record.acceptedUpdateSequence;
  }

  function finishReady(record: ConnectionRecord, attempt: Attempt, source: ReadyResult['source']): void {
    const { generation } = attempt;
    try {
      const isCurrent = record.providerGeneration === generation && parts.isAccountContextCurrent(record);
      if (!isCurrent) throw protocolError(parts.contextFailure(record));
      // `promote` has just validated the document; don't do it twice.
      const isPromoted = record.promotedProviderGeneration === generation;
      const { documentId, state } = isPromoted ? encodeValidated(record) : parts.assertAndEncode(record);
      assertReceiptOf(record, documentId);
      setImmediate(() => record.closed || record.trial.prepare());
      const wasStaged = parts.reconcileStaged(record, generation);
      Object.assign(record, { transportReady: true, ready: true, readyGeneration: generation });
      parts.observe(record, (telemetry) => telemetry.observeReady(record, attempt.mode));
      const participants = emitCurrentAwareness(record, parts.sendEvent);
      const scope = record.authorizedScope ?? 'readonly';
      parts.attempts.settleAttempt(record, attempt, true, { documentId, state, participants, source, scope });
      parts.sendFirstSaveState(record, generation, wasStaged);
    } catch (error) {
      parts.attempts.settleAttempt(record, attempt, false, error);
    }
  }

  function admitRemoteUpdate(record: ConnectionRecord, generation: number, update: Uint8Array): void {
    // Before that, updates stay in the provider's document, which `promote` applies as a whole.
    if (!isReadyIn(record, generation)) return;
    try {
      applyValidatedUpdate(record, update, record.providerRemoteOrigin);
    } catch (error) {
      end(record, codeOf(error) ?? 'board_collaboration_document_invalid');
    }
  }

  function sendParticipants(record: ConnectionRecord): void {
    if (!record.ready) return;
    if (!parts.isAccountContextCurrent(record, { token: false })) parts.closeForContextChange(record);
    else if (record.transportReady) emitCurrentAwareness(record, parts.sendEvent);
  }

  function end(record: ConnectionRecord, reason: string): void {
    parts.sendEvent(record, { type: 'status', status: 'closed', reason }, { token: false });
    void parts.removeRecord(record);
  }

  function assertOpen(record: ConnectionRecord): void {
    if (record.closed) throw protocolError('board_collaboration_session_key_stale');
  }

  function assertContext(record: ConnectionRecord): void {
    if (!parts.isAccountContextCurrent(record)) throw protocolError(parts.contextFailure(record));
  }

  function destroyProvider(record: ConnectionRecord): boolean {
    closes.endOwnershipWait(record);
    record.transportReady = false;
    const { provider, providerDoc, websocketProvider, awareness } = record;
    Object.assign(record, {
      provider: null,
      providerDoc: null,
      providerRemoteOrigin: null,
      websocketProvider: null,
      awareness: null,
    });
    websocketProvider?.retire();
    const steps: [string, () => void][] = [
      ['provider', () => provider?.destroy()],
      ['presence', () => awareness?.destroy()],
      ['websocket', () => websocketProvider?.destroy()],
      ['document', () => providerDoc?.destroy()],
    ];
    return steps.map(([name, take]) => isDone(name, take)).every(Boolean);
  }

  return {
    startProvider,
    destroyProvider,
    endOwnershipWait: closes.endOwnershipWait,
    finishInitialized(record: ConnectionRecord) {
      if (record.connectAttempt) finishReady(record, record.connectAttempt, 'initialized');
    },
  };
}

/** Check this in every provider callback and after every `await`. */
function ownsBoardCollaborationProvider(
  record: ConnectionRecord,
  generation: number,
  provider: HocuspocusProvider,
): boolean {
  return !record.closed && record.providerGeneration === generation && record.provider === provider;
}

function beginGeneration(record: ConnectionRecord): void {
  dropReceipts(record);
  Object.assign(record, {
    ready: false,
    readyGeneration: null,
    promotedProviderGeneration: null,
    promotedAcceptedUpdateSequence: null,
    providerStagedUnsyncedState: null,
    lastProviderDurabilityState: null,
  });
  // A drag does not continue after a reconnect.
  record.localAwareness = withoutDrag(record.localAwareness);
}

/** Returns the changes of a transaction, including the content of new values that were replaced at once. */
function updateOf({ doc, beforeState }: Y.Transaction): Uint8Array {
  return Y.encodeStateAsUpdate(doc, Y.encodeStateVector(beforeState));
}

function encodeValidated({ doc, documentId }: ConnectionRecord) {
  return { documentId: documentId ?? '', state: Y.encodeStateAsUpdate(doc) };
}

function withoutDrag({ drag: _drag, ...presence }: ConnectionRecord['localAwareness']) {
  return presence;
}

/** True if the server has switched between one document per board and one per row while the board was open. */
function isDocumentNameRefused({ kind, projectLinkState, canvasDocumentFallback }: ConnectionRecord, code: string) {
  const isLinked = kind === 'project' || projectLinkState === 'linked' || projectLinkState === 'skipped';
  if (code === 'collaboration-canvas-documents-off') return isLinked;
  return code === 'collaboration-update-required' && canvasDocumentFallback;
}

function assertReceiptOf(record: ConnectionRecord, documentId: string): void {
  const receipt = record.providerStagedDurableReceipt ?? record.durableStoreReceipt;
  if (receipt && receipt.documentId !== documentId) {
    throw protocolError('board_collaboration_durable_receipt_scope_mismatch');
  }
}

function isDone(name: string, take: () => void): boolean {
  try {
    take();
    return true;
  } catch (error) {
    console.warn(`[board-collaboration] ${name} cleanup failed:`, messageOf(error));
    return false;
  }
}
