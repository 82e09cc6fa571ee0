/**
 * Connects the window to a shared board while the board is visible or has unsynced edits, and applies the edits of others.
 * The window's own edits go into its copy of the document (`sharedDocument.ts`), online or offline, and `editDelivery.ts`
 * sends them.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import type { CollaborationBinding } from '../../../shared/board/collaboration/collaborationBinding.ts';
import type { BoardCollaborationEvent, CollaborationIdentity } from '../../../shared/channels/boardCollaboration.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent, sendToMain } from '../../bridge/index.ts';
import { type ConnectionSlots, connectionSlots, type SlotHolder } from './connectionSlots.ts';
import { createEditDelivery } from './editDelivery.ts';
import { type BoardCollaborationState, isFinal, isFull, NOT_CONNECTED } from './liveState.ts';
import { createPresenceFeed } from './presenceFeed.ts';
import { createSharedDocument } from './sharedDocument.ts';
import type { LivePlace, UnsentEdits } from './unsentEdits.ts';

const RECONNECT_DELAYS_MS = [500, 2_000, 5_000, 10_000] as const;
const PENDING_REASON = 'collaboration-connection-pending';
/** After this time, the local copy opens, and connecting continues in the background. */
const OPENING_TIMEOUT_MS = 3_000;
/** The time for sending the last edits when a board is hidden or closed. */
const DRAIN_TIMEOUT_MS = 3_000;
/** Hidden boards disconnect after a delay, so that switching back and forth doesn't reconnect. */
const REST_AFTER_MS = 5_000;

export interface ControllerOptions {
  place: LivePlace;
  unsent: UnsentEdits;
  slots?: ConnectionSlots;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  send?: typeof sendToMain;
  /** Reports when this computer loses its network, and when it has one again. */
  network?: Pick<EventTarget, 'addEventListener'>;
}

export type BoardCollaborationController = ReturnType<typeof createBoardCollaborationController>;

/** The main process allows one connection per board, so a new one waits until the previous one has closed. */
const leaving = new Map<string, Promise<void>>();

export function createBoardCollaborationController(options: ControllerOptions) {
  const { place, unsent, slots = connectionSlots, invoke = invokeMain, onEvent = onMainEvent } = options;
  const { send = sendToMain, network } = options;
  const { userId: expectedUserId, boardId, canvasId } = place;
  const state: StoreApi<BoardCollaborationState> = createStore(() => NOT_CONNECTED);
  const listeners = new Set<(local: boolean) => void>();

  let identity: CollaborationIdentity | null = null;
  /** Events that arrive before the response to `connect`. */
  let early: BoardCollaborationEvent[] = [];
  let isInstalled = false;
  let isShown = true;
  let restTimer: ReturnType<typeof setTimeout> | undefined;
  const retries = createRetries(() => void connect(), RECONNECT_DELAYS_MS);
  let isDisposed = false;

  const publish = (change: Partial<BoardCollaborationState>) => state.setState(change);
  const isClosed = () => state.getState().status === 'closed';
  const edits = createEditDelivery({
    unsent,
    invoke,
    link() {
      const { documentId } = shared;
      const canWrite = isInstalled && state.getState().scope === 'read-write';
      return identity && documentId && canWrite ? { identity, documentId } : null;
    },
    onChange(change) {
      publish(change);
      if (change.isUnsaved && state.getState().status === 'resting') void connect();
    },
    onRefused({ status, code }) {
      // Reconnecting loads the document again and then sends the edits.
      if (status === 'reconnecting') return;
      console.error('[board-collaboration] an edit was refused:', code);
      // Don't reconnect: that would load the whole document again and again. The next edit sends this one again.
      if (isFull(code)) return publish({ refusal: code });
      if (status === 'invalid') shared.markBroken();
      // Send nothing until then: it would be refused as well, and each refusal would postpone the reconnect.
      isInstalled = false;
      reconnectSoon(code);
    },
  });
  const shared = createSharedDocument({
    boardId,
    unsent,
    edits,
    scope: () => state.getState().scope,
    onChange() {
      for (const listener of [...listeners]) listener(false);
    },
    onBroken: () => reconnectSoon('collaboration-document-invalid'),
  });
  const unlisten = onEvent('board-collaboration:event', (_event, payload) => {
    if (payload.connectionId !== identity?.connectionId) return;
    if (isInstalled) follow(payload);
    else early.push(payload);
  });
  const watching = new AbortController();
  network?.addEventListener('offline', leaveNetwork, { signal: watching.signal });
  network?.addEventListener('online', returnToNetwork, { signal: watching.signal });

  /** Rejects with an error code if there is neither a connection nor a local copy. */
  async function open({ needsServer = false } = {}): Promise<void> {
    await leaving.get(boardId);
    const [kept, pending] = await Promise.all([unsent.readDocument(), unsent.pending()]).catch(
      () => [null, []] as const,
    );
    edits.restore(pending);
    // Open the local copy first: merging needs a document that contains the unsynced edits.
    if (kept && pending.length) openKept();
    const connecting = connect();
    const patience = pause(OPENING_TIMEOUT_MS).then(() => 'offline');
    const standsIn = kept !== null && !needsServer;
    const failure = await (standsIn ? Promise.race([connecting, patience]) : connecting);
    if (failure && (!standsIn || isFinal(failure))) throw codedError(failure);
    openKept();

    function openKept(): void {
      if (!kept || shared.binding) return;
      publish({ scope: kept.scope });
      shared.install(kept.state, null, kept.stored);
    }
  }

  /** Returns null once connected, otherwise the reason. */
  async function connect(): Promise<string | null> {
    retries.cancel();
    // A board without access stays closed until the server grants access again. Otherwise, it could be edited meanwhile.
    if (!isClosed()) publish({ status: retries.hasFailed ? 'reconnecting' : 'connecting', participants: [] });
    if (!(await slots.take(holder))) {
      reconnectSoon('board_collaboration_connection_limit_reached');
      return state.getState().reason;
    }
    if (isDisposed) {
      slots.free(holder);
      return null;
    }
    const connectionId = crypto.randomUUID();
    identity = { expectedUserId, boardId, connectionId };
    isInstalled = false;
    early = [];
    const answer = await invoke('board-collaboration:connect', {
      ...identity,
      canvasId,
      sessionKey: connectionId,
    }).catch((error: unknown) => ({ success: false as const, error: messageOf(error) }));
    if (isDisposed || identity?.connectionId !== connectionId) return null;
    if (!answer.success) {
      end(answer.error);
      return answer.error;
    }
    try {
      shared.install(answer.state, answer.documentId);
    } catch (error) {
      console.error('[board-collaboration] the document could not be read:', messageOf(error));
      end('collaboration-document-invalid');
      return 'collaboration-document-invalid';
    }
    publish({ status: 'connected', reason: null, scope: answer.scope, participants: answer.participants });
    isInstalled = true;
    presence.repeat();
    for (const event of early.splice(0)) follow(event);
    edits.beginAnew(shared.missingIn(answer.state));
    void edits.push();
    settle();
    return null;
  }

  function follow(event: BoardCollaborationEvent): void {
    switch (event.type) {
      case 'document-update':
        shared.take(event.update);
        break;
      case 'document-state':
        publish({ scope: event.scope });
        shared.reinstall(event.state, event.documentId);
        void edits.push();
        break;
      case 'awareness':
        publish({ participants: event.participants });
        break;
      case 'sync':
        if (event.status !== 'saved') break;
        edits.confirm(event.durableSequence, event.boardRevision ?? null);
        shared.noteStored();
        settle();
        break;
      case 'status':
        if (event.status === 'closed') end(event.reason ?? 'closed', event.detail);
        // The main process has given up and does not retry by itself.
        else if (event.status === 'disconnected' && event.reason === PENDING_REASON) reconnectSoon(event.reason);
        else followStatus(event.status, event.reason ?? null);
    }
  }

  function followStatus(status: BoardCollaborationState['status'], reason: string | null): void {
    // Without a connection, nobody knows who is still there. The main process sends the others again after a reconnect.
    publish({ status, reason, ...(status !== 'connected' && { participants: [] }) });
    if (status === 'connected') presence.repeat();
  }

  function end(reason: string, detail: string | null = null): void {
    identity = null;
    isInstalled = false;
    slots.free(holder);
    // The server could not be asked whether the account has access again.
    if (isClosed() && !isFinal(reason)) return;
    publish({ status: 'closed', reason, participants: [], ...(detail && { refusal: detail }) });
    if (isFinal(reason)) console.warn('[board-collaboration] unavailable state', { boardId, status: 'closed', reason });
    else reconnectSoon(reason);
  }

  function reconnectSoon(reason: string): void {
    if (isDisposed) return;
    if (isNeeded()) {
      publish({ status: 'reconnecting', reason, participants: [] });
      retries.later();
    } else void disconnect();
  }

  /**
   * The socket stays open for half a minute. If the network returned before that, the deletion of a text would be sent without
   * a comparison with newer words of others, which needs a new connection.
   */
  function leaveNetwork(): void {
    if (!isInstalled) return;
    isInstalled = false;
    reconnectSoon('connection_lost');
  }

  function returnToNetwork(): void {
    // The first opening waits for its own attempt.
    if (isInstalled || isDisposed || !shared.binding || !isNeeded() || isClosed()) return;
    retries.forget();
    void connect();
  }

  /**
   * Resets the retry delay, but only when the server has all edits. A server that accepts connections but rejects edits
   * would otherwise be called in a tight loop.
   */
  function settle(): void {
    if (!isInstalled || edits.isPending()) return;
    if (state.getState().refusal) publish({ refusal: null });
    retries.forget();
    if (!isShown) restSoon();
  }

  const isNeeded = () => isShown || edits.isPending();

  function restSoon(): void {
    clearTimeout(restTimer);
    // With unsynced edits, it stays connected until they are saved or another board needs the connection.
    restTimer = setTimeout(() => edits.isPending() || void rest(), REST_AFTER_MS);
  }

  const holder: SlotHolder = { isShown: () => isShown && !isDisposed, isPending: edits.isPending, rest };

  async function rest(): Promise<void> {
    const isLeaving = leaving.get(boardId);
    if (isDisposed && isLeaving) return isLeaving;
    await drain();
    if (!isShown && !isDisposed) await disconnect();
  }

  async function drain(): Promise<void> {
    await edits.push();
    if (state.getState().status === 'connected' && edits.isPending())
      await Promise.race([edits.savedRemotely(), pause(DRAIN_TIMEOUT_MS)]);
  }

  async function disconnect(): Promise<void> {
    clearTimeout(restTimer);
    retries.cancel();
    const last = identity;
    identity = null;
    isInstalled = false;
    publish({ status: 'resting', reason: null, participants: [] });
    if (last) await invoke('board-collaboration:disconnect', last).catch(() => {});
    // `connect` may have been called meanwhile.
    if (identity) return;
    slots.free(holder);
    if (!isDisposed && isNeeded()) retries.later();
  }

  const presence = createPresenceFeed((shown) => {
    if (identity && isInstalled) send('board-collaboration:set-awareness', { ...identity, ...shown });
  });

  async function leave(): Promise<void> {
    isShown = false;
    presence.stop();
    retries.cancel();
    await drain();
    isDisposed = true;
    watching.abort();
    unlisten();
    await shared.close();
    await disconnect();
    shared.dispose();
  }

  return {
    state,
    open,
    get binding(): CollaborationBinding {
      const { binding } = shared;
      if (!binding) throw codedError('board_collaboration_not_connected');
      return binding;
    },
    subscribe(listener: (local: boolean) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    receipt: () => ({ savedLocally: edits.savedLocally(), savedRemotely: edits.savedRemotely() }),
    showPresence: presence.show,
    ownSession: () => identity?.connectionId ?? null,
    /** Hidden boards stay connected only while they have unsynced edits. */
    setShown(next: boolean): void {
      isShown = next;
      clearTimeout(restTimer);
      if (!isShown) restSoon();
      else if (!identity) void connect();
    },
    /** Resolves when all edits are saved on this computer, with false if that failed. */
    async saveLocally(): Promise<boolean> {
      await edits.push();
      return !state.getState().isUnsafe;
    },
    async saveNow(): Promise<void> {
      await edits.push();
      if (edits.isPending()) await edits.savedRemotely();
    },
    unsavedEdits: shared.unsavedEdits,
    /** Call it after the edits were saved elsewhere. Otherwise, the next document would apply them again. */
    forgetEdits: edits.forget,
    /** Reconnects now instead of waiting for the next attempt. */
    reconnect: () => (identity || !isNeeded() ? Promise.resolve(null) : connect()),
    async dispose(): Promise<void> {
      const left = leave();
      leaving.set(boardId, left);
      await left.finally(() => leaving.get(boardId) === left && leaving.delete(boardId));
    },
  };
}
