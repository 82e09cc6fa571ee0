/**
 * Keeps one connection to the collaboration server for each shared board that a window has open. The window sends its
 * edits and its presence here, and receives those of other people as events.
 */

import type {
  BoardCollaborationConnectResult,
  BoardCollaborationDisconnectResult,
  BoardCollaborationEventDetails,
  CollaborationConnectInput,
  CollaborationConnectionReceipt,
  CollaborationIdentity,
} from '../../../../shared/channels/boardCollaboration.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { sendEvent as sendToPage } from '../../../bridge/channels.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { createAccountContext } from './accountContext.ts';
import type { Collaborators, ConnectionParts } from './connectionParts.ts';
import {
  type ConnectionRecord,
  type ContextStrictness,
  createConnectionRecord,
  type ReadyResult,
} from './connectionRecord.ts';
import { ignoreErrors } from './diagnostics/ignoreErrors.ts';
import { createBoardCollaborationConnectionDiagnostics } from './diagnostics/reconnectDiagnostics.ts';
import { hasPendingWork, hasUnconfirmedEdits } from './document/pendingWork.ts';
import { createProjectLinks } from './document/projectLink.ts';
import { assertAndEncode, relayChanges } from './document/recordDocument.ts';
import { createSaveState } from './document/saveState.ts';
import { createWindowEdits } from './document/windowEdits.ts';
import { getBoardCollaborationEndpointResolver } from './endpoint/collaborationEndpoint.ts';
import {
  isBoardCollaborationShardRoutingEnabled,
  requestBoardCollaborationRoute,
} from './endpoint/collaborationRoute.ts';
import {
  normalizeAccessToken,
  normalizeConnectInput,
  normalizeConnectionIdentity,
  normalizeSender,
  protocolError,
  type Sender,
} from './inputs.ts';
import { done, failed } from './operationAnswers.ts';
import { normalizeConnectionError } from './transport/closeReasons.ts';
import { createBoardCollaborationConnectionAttemptManager } from './transport/connectAttempts.ts';
import { createProviderLifecycle } from './transport/providerLifecycle.ts';
import { createTokenReconnect } from './transport/tokenReconnect.ts';
import { createWindowBoardMap } from './windowBoardMap.ts';

/**
 * Counts open boards and unfinished connect calls together. It also limits how many proofs are
 * kept for each window.
 */
const MAX_CONNECTIONS_PER_SENDER = 3;
const CONNECT_TIMEOUT_MS = 15_000;
const CONTEXT_REVALIDATE_MS = 2_000;

/** A connect call that has not finished yet. */
interface ConnectRequest {
  boardId: ProjectId;
  /**
   * Copied into the record that this request creates, so that `removeRecord` can tell its own
   * request from a newer one for the same board.
   */
  requestToken: symbol;
  sender: Sender;
  connectionId: string;
}

/**
 * Remembers a connection that was closed cleanly, so that a repeated disconnect can be answered
 * with the same receipt.
 */
interface ClosedConnectionProof {
  expectedUserId: string;
  receipt: Readonly<CollaborationConnectionReceipt>;
}

export interface ConnectionServiceOptions extends Partial<Collaborators> {
  /**
   * Asked on every connect, so a change takes effect without creating the service again.
   */
  isDesktopEnabled?: () => boolean;
}

export type BoardCollaborationConnectionService = ReturnType<typeof createBoardCollaborationConnectionService>;

/**
 * Creates the service around three stores. `connect` first reserves the board in `requests`, then
 * puts a record in `records` and starts its provider. Every way of closing a board ends in
 * `removeRecord`, which may leave a proof in `proofs`.
 */
export function createBoardCollaborationConnectionService({
  isDesktopEnabled = () => process.env.BOARD_COLLABORATION_DESKTOP_ENABLED === '1',
  ...given
}: ConnectionServiceOptions = {}) {
  // Holds at most one record for each pair of window id and board. Because window ids are reused,
  // code that reads it also compares the sender object.
  const records = createWindowBoardMap<ConnectionRecord>();
  const requests = createWindowBoardMap<ConnectRequest>();
  // Keyed by the window object, not by its id, so a later window with the same id cannot see these
  // proofs, and they don't keep a closed window in memory.
  const proofs = new WeakMap<Sender, Map<string, ClosedConnectionProof>>();

  // Options replace these defaults because `given` is spread last. An option that is present but
  // undefined replaces its default too.
  const collaborators: Collaborators = {
    session: authSessionProvider,
    appVersion: null,
    endpoint: getBoardCollaborationEndpointResolver(),
    isShardRoutingEnabled: isBoardCollaborationShardRoutingEnabled,
    requestRoute: requestBoardCollaborationRoute,
    onDesktopUpdateRequired: () => {},
    diagnostics: createBoardCollaborationConnectionDiagnostics(),
    telemetry: null,
    registerDurableCollaborationAuthority: null,
    connectTimeoutMs: CONNECT_TIMEOUT_MS,
    revalidateMs: CONTEXT_REVALIDATE_MS,
    now: Date.now,
    ...given,
  };
  const context = createAccountContext(
    collaborators.session,
    (record) => records.get(record.sender.id, record.boardId) === record,
  );
  // The cast is needed because the object is still incomplete. The factories below receive this
  // same object and add their functions to it, so they can call each other later, but must not
  // call a function of another factory while they are being created.
  const parts = {
    ...collaborators,
    ...context,
    sendEvent,
    observe,
    removeRecord,
    closeForContextChange,
  } as ConnectionParts;
  const { connectProjectLink, ...links } = createProjectLinks(parts);
  Object.assign(parts, links, createSaveState(parts), createProviderLifecycle(parts), createTokenReconnect(parts), {
    assertAndEncode,
    attempts: createBoardCollaborationConnectionAttemptManager<ReadyResult>(collaborators),
  });

  async function connect(input: unknown, window: Sender): Promise<BoardCollaborationConnectResult> {
    if (!isDesktopEnabled()) return failed('disabled', 'board_collaboration_desktop_disabled');
    let wanted: CollaborationConnectInput;
    let sender: Sender;
    try {
      wanted = normalizeConnectInput(input);
      sender = normalizeSender(window);
    } catch (error) {
      return failed('invalid', codeOf(error) ?? 'board_collaboration_input_invalid');
    }
    const { boardId, connectionId } = wanted;
    if (!(await claimWindowId(sender))) return failed('invalid', 'board_collaboration_sender_collision');
    // From here to `requests.set` nothing is awaited, so two calls cannot both take the last free
    // place. With boards A and B open and C still connecting, D is refused, but B may connect
    // again because it already has a place.
    const reserved = new Set([...records.boardsOf(sender.id), ...requests.boardsOf(sender.id)]);
    if (!reserved.has(boardId) && reserved.size >= MAX_CONNECTIONS_PER_SENDER) {
      return failed('limit_reached', 'board_collaboration_connection_limit_reached');
    }
    const request: ConnectRequest = { boardId, requestToken: Symbol(boardId), sender, connectionId };
    // Takes the place of an older request for the same board, which then fails its `isCurrent`
    // check.
    requests.set(sender.id, boardId, request);
    try {
      return await connectRequest(request, wanted);
    } finally {
      cancelRequest(request);
    }
  }

  async function connectRequest(
    request: ConnectRequest,
    wanted: CollaborationConnectInput,
  ): Promise<BoardCollaborationConnectResult> {
    const { boardId, sender } = request;
    // Must be asked again after each wait, since a disconnect, a newer request or a closed window
    // can end this request at any of them.
    const isCurrent = () => requests.get(sender.id, boardId) === request && !sender.destroyed;
    const held = records.get(sender.id, boardId);
    // The old connection goes first. Its token differs from that of the new request, so removing
    // it does not cancel this request.
    if (held) await removeRecord(held);
    if (!isCurrent()) return failed('cancelled', 'board_collaboration_cancelled');
    // Checked only after the waiting above, during which the account may have changed.
    const refusal = context.refusalFor(wanted.expectedUserId);
    if (refusal) return failed('account_mismatch', refusal);
    let record: ConnectionRecord;
    try {
      record = createBoardRecord(request, wanted);
    } catch (error) {
      return failed('unavailable', codeOf(error) ?? 'board_collaboration_server_not_configured');
    }
    // Must happen before the start, because the account check rejects a record that is not in the
    // map.
    records.set(sender.id, boardId, record);
    // A reloaded page doesn't know the connections of the previous one, and they would count against its limit.
    for (const event of ['destroyed', 'did-navigate'] as const) {
      record.releases.push(sender.once(event, () => void removeConnectionsOf(sender)));
    }
    try {
      const ready = await startBoard(record, isCurrent);
      parts.scheduleRevalidation(record);
      const { connectionId, providerGeneration } = record;
      return done('connected', { boardId, connectionId, providerGeneration, ...ready });
    } catch (error) {
      // Gives the place back. If a disconnect has already closed the record, this call does
      // nothing.
      await removeRecord(record);
      return failed('connection_failed', normalizeConnectionError(codeOf(error) ?? messageOf(error)));
    }
  }

  // Captures the account scope, the sign-in and the token at this moment; later checks compare the
  // current session with them. With board `b` and canvas `c` the document is `board:b:canvas:c`
  // and a project link is still to be made. Without a canvas it is `board:b` and there is no link.
  function createBoardRecord(request: ConnectRequest, wanted: CollaborationConnectInput): ConnectionRecord {
    const { session, endpoint, isShardRoutingEnabled } = parts;
    const { boardId, canvasId, connectionId, sessionKey, expectedUserId: userId, initialState = null } = wanted;
    const record = createConnectionRecord({
      kind: 'board',
      parent: null,
      boardId,
      documentName: canvasId ? `board:${boardId}:canvas:${canvasId}` : `board:${boardId}`,
      connectionId,
      sessionKey,
      userId,
      sender: request.sender,
      requestToken: request.requestToken,
      accountScope: session.captureAccountScope(),
      sessionIncarnation: session.getSessionIncarnation(),
      accessToken: normalizeAccessToken(session.getCurrentSession()?.access_token),
      webSocketUrl: isShardRoutingEnabled() ? '' : endpoint.currentWebSocketUrl(),
      initialState,
      projectLinkState: canvasId ? 'pending' : 'none',
    });
    relayChanges(record, parts);
    return record;
  }

  async function startBoard(record: ConnectionRecord, isCurrent: () => boolean): Promise<ReadyResult> {
    // Throws instead of returning a flag, so that `connectRequest` removes the record in its one
    // error path.
    const assertCurrent = () => {
      if (!isCurrent()) throw protocolError('board_collaboration_cancelled');
      if (!parts.isAccountContextCurrent(record)) throw protocolError(parts.contextFailure(record));
    };
    const ready = await startOrFallBack(record, isCurrent);
    assertCurrent();
    // Read after the start, because the fallback sets the state to 'none' and then no link is
    // needed.
    if (record.projectLinkState !== 'pending') return ready;
    await connectProjectLink(record);
    assertCurrent();
    // The project's document may have changed the planning, so encode the board again.
    return { ...ready, ...assertAndEncode(record) };
  }

  /** Some servers keep one document per project row instead of one per board. Falls back to that document. */
  async function startOrFallBack(record: ConnectionRecord, isCurrent: () => boolean): Promise<ReadyResult> {
    try {
      return await parts.startProvider(record, 'initial');
    } catch (error) {
      const isOff = codeOf(error) === 'collaboration-canvas-documents-off' && record.projectLinkState === 'pending';
      // Other errors are passed on, and a record closed during the first attempt must not get a
      // second provider.
      if (!isOff || record.closed || !isCurrent()) throw error;
      parts.destroyProvider(record);
      // For example, `board:b:canvas:c` becomes `board:b`. The scope and the write permission are
      // reset so that nothing from the first attempt carries over to the other document.
      Object.assign(record, {
        documentName: `board:${record.boardId}`,
        projectLinkState: 'none',
        authorizedScope: null,
        serverWritable: false,
        canvasDocumentFallback: true,
      });
      return parts.startProvider(record, 'initial');
    }
  }

  /** Window ids are reused. Cleans up after the previous window; returns false if that window is still open. */
  async function claimWindowId(sender: Sender): Promise<boolean> {
    // A function rather than a list, because the check at the end must see what is left after the
    // cleanup.
    const others = () =>
      [...records.of(sender.id), ...requests.of(sender.id)]
        .map((held) => held.sender)
        .filter((held) => held !== sender);
    if (others().some(({ destroyed }) => !destroyed)) return false;
    await Promise.all([...new Set(others())].map(removeConnectionsOf));
    // Another window may have taken the id during the cleanup, and then this one must not use it.
    return others().length === 0;
  }

  async function disconnect(input: unknown, window: Sender): Promise<BoardCollaborationDisconnectResult> {
    let identity: CollaborationIdentity;
    let sender: Sender;
    try {
      identity = normalizeConnectionIdentity(input);
      sender = normalizeSender(window);
    } catch (error) {
      return failed('invalid', codeOf(error) ?? 'board_collaboration_input_invalid');
    }
    const request = requests.get(sender.id, identity.boardId);
    // Also ends a connect that is still running, but only if the page means that same connection.
    // A newer request for the board goes on.
    if (request?.sender === sender && request.connectionId === identity.connectionId) cancelRequest(request);
    const record = findRecord(identity, sender);
    if (!record) {
      // The connection may have been closed already, for example by an earlier disconnect. Only
      // the same account and connection id get the old receipt.
      const proof = proofs.get(sender)?.get(identity.boardId);
      const isProved =
        proof?.expectedUserId === identity.expectedUserId && proof.receipt.connectionId === identity.connectionId;
      return isProved ? done('already_closed', proof.receipt) : done('not_connected', {});
    }
    // Must be taken before the removal, which raises the generation of the record.
    const receipt = receiptOf(record);
    const isClean = await removeRecord(record);
    return isClean
      ? done('disconnected', receipt)
      : failed('cleanup_failed', 'board_collaboration_provider_cleanup_failed');
  }

  // Returns false if the event did not reach the page: either the account context is no longer
  // current, or sending failed.
  function sendEvent(
    record: ConnectionRecord,
    details: BoardCollaborationEventDetails,
    strictness: ContextStrictness = {},
  ): boolean {
    // The page knows nothing of the connection to the project's document, so its events are
    // handled internally.
    if (record.kind === 'project') {
      parts.handleLinkEvent(record, details);
      return true;
    }
    if (!parts.isAccountContextCurrent(record, strictness)) return false;
    // Raised before sending, so an event that fails to send leaves a gap in the numbers instead of
    // passing its number to the next one.
    record.eventSequence += 1;
    const { boardId, connectionId, providerGeneration, eventSequence: sequence, sender } = record;
    try {
      sendToPage(sender, 'board-collaboration:event', {
        boardId,
        connectionId,
        providerGeneration,
        sequence,
        ...details,
      });
    } catch (error) {
      console.warn('[board-collaboration] renderer event failed:', messageOf(error));
      return false;
    }
    // Runs only after the event was sent, so telemetry does not count a status that the page never
    // got.
    observe(record, (telemetry) => {
      if (details.type === 'status') telemetry.observeStatus(record, details.status, details.reason);
      if (details.type === 'sync' && details.serverConnectionId) telemetry.observeDurableSync(record);
    });
    return true;
  }

  // Only boards are observed; the linked project connection is skipped.
  function observe(record: ConnectionRecord, watch: Parameters<ConnectionParts['observe']>[1]): void {
    const { telemetry } = parts;
    if (record.kind === 'board' && telemetry) ignoreErrors(() => watch(telemetry));
  }

  /** Closes all boards of the window, after another account signed in or the session became unavailable. */
  function closeForContextChange({ sender }: ConnectionRecord): void {
    for (const record of records.of(sender.id).filter((held) => held.sender === sender)) {
      // Must be evaluated, and the event sent, before the records are closed, because a closed
      // record fails the account check. A paused record passes it only with `allowUnusable`.
      const isPaused = parts.isPausedOnly(record);
      const reason = isPaused ? 'board_collaboration_session_unavailable' : 'account_changed';
      sendEvent(record, { type: 'status', status: 'closed', reason }, { token: false, allowUnusable: isPaused });
    }
    // Not awaited, but the requests are cancelled and the records marked as closed before this
    // call returns.
    void removeConnectionsOf(sender);
  }

  async function removeConnectionsOf(sender: Sender): Promise<void> {
    // Requests go first, so that a connect that is waiting finds itself cancelled and does not add
    // a new record.
    for (const request of requests.of(sender.id)) if (request.sender === sender) cancelRequest(request);
    await Promise.all(records.of(sender.id).map((record) => record.sender === sender && removeRecord(record)));
  }

  // Closes a board or its linked project connection. Resolves to true if the providers of both
  // were cleaned up.
  async function removeRecord(record: ConnectionRecord): Promise<boolean> {
    if (record.closed) return true;
    const receipt = receiptOf(record);
    // Set before any cleanup, so that events caused by the cleanup find the record closed. A
    // second call returns true at once, without waiting for the first.
    record.closed = true;
    observe(record, (telemetry) => telemetry.observeRecordRemoved(record));
    const { sender, boardId, projectLink, connectAttempt } = record;
    if (record.kind === 'board') {
      records.delete(sender.id, boardId, record);
      const request = requests.get(sender.id, boardId);
      // A newer request for the same board has another token and must survive, since it may be the
      // one that is replacing this record.
      if (request?.requestToken === record.requestToken) cancelRequest(request);
    }
    if (record.revalidateTimer) clearTimeout(record.revalidateTimer);
    // Ends a start that is still waiting, which would otherwise not learn that its record is gone.
    parts.attempts.settleAttempt(record, connectAttempt, false, protocolError('board_collaboration_cancelled'));
    // Removes the listeners on the window; without this, each new connection would add two more to
    // the same window.
    for (const release of record.releases) release();
    // The receipt keeps the number from before: if it was 2, the record moves on to 3 and the
    // receipt still says 2.
    record.providerGeneration += 1;
    const isClean = parts.destroyProvider(record);
    record.doc.destroy();
    record.projectLink = null;
    // The link is a record too and is closed by this same function. It has no entry in the map and
    // leaves no proof.
    const isLinkClean = projectLink ? await removeRecord(projectLink) : true;
    if (isClean && record.kind === 'board') keepProof(record, receipt);
    return isClean && isLinkClean;
  }

  function keepProof({ sender, userId, boardId }: ConnectionRecord, receipt: CollaborationConnectionReceipt): void {
    // Without a document id or a started provider there was no real connection to prove.
    if (!receipt.documentId || receipt.providerGeneration < 1) return;
    const held = proofs.get(sender) ?? new Map<string, ClosedConnectionProof>();
    // Setting an existing key of a Map keeps its old position. Deleting it first moves the board
    // to the end, as the most recently closed.
    held.delete(boardId);
    held.set(boardId, { expectedUserId: userId, receipt });
    const [oldest] = held.keys();
    // With A, B and C held, closing D makes four, and A is dropped. If A had been closed again
    // before D, the order would be B, C, A, and B would go instead.
    if (held.size > MAX_CONNECTIONS_PER_SENDER && oldest !== undefined) held.delete(oldest);
    proofs.set(sender, held);
  }

  // The window, account, board and connection id must all match, so a message meant for an earlier
  // connection to the same board finds nothing.
  function findRecord({ expectedUserId, boardId, connectionId }: CollaborationIdentity, sender: Sender) {
    const record = records.get(sender.id, boardId);
    const isMatch = record?.sender === sender && record.userId === expectedUserId;
    return isMatch && record.connectionId === connectionId ? record : null;
  }

  // Stops nothing by itself. The running connect notices at its next `isCurrent` check that its
  // request is gone.
  function cancelRequest(request: ConnectRequest): void {
    requests.delete(request.sender.id, request.boardId, request);
  }

  return {
    connect,
    disconnect,
    ...createWindowEdits(parts, findRecord),
    /** An update waits with its restart while this is true. */
    hasPendingWork: () => records.all().some(hasPendingWork),
    /** True if closing now could lose edits that the server has not confirmed. */
    hasUnconfirmedCollaborationChanges: () => records.all().some(hasUnconfirmedEdits),
  };
}

/**
 * A frozen copy, so later changes to the record do not show in it. The document id is left out
 * while it is null, and `keepProof` relies on that.
 */
function receiptOf(record: ConnectionRecord): Readonly<CollaborationConnectionReceipt> {
  const { boardId, connectionId, documentId, providerGeneration, sessionKey } = record;
  return Object.freeze({
    boardId,
    connectionId,
    ...(documentId !== null && { documentId }),
    providerGeneration,
    sessionKey,
  });
}
