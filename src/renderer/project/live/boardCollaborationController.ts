/**
 * The window's side of a shared board: keeps a connection, installs the document that comes with it, and shows what others
 * do. What is edited here goes its own way (`editDelivery.ts`), connected or not.
 */
import * as Y from 'yjs';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../../../shared/async/pause.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import {
  applyRemoteUpdate,
  type CollaborationBinding,
  createCollaborationBinding,
  disposeCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { mergeRowEdits, type RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardCollaborationEvent, CollaborationIdentity } from '../../../shared/channels/boardCollaboration.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent, sendToMain } from '../../bridge/index.ts';
import { createGatheredRun } from '../saving/gatheredRun.ts';
import { createEditDelivery } from './editDelivery.ts';
import { type BoardCollaborationState, isFinal, NOT_CONNECTED } from './liveState.ts';
import { createPresenceFeed } from './presenceFeed.ts';
import type { LivePlace, UnsentEdits } from './unsentEdits.ts';

/** In a pause, where a large board may take a moment. */
const KEEP_TIMES = { delayMs: 2_000, longestMs: 30_000 };
/** What several people do at once is shown together. */
const FOREIGN_TIMES = { delayMs: 30, longestMs: 50 };
const RECONNECT_DELAYS_MS = [500, 2_000, 5_000, 10_000, 30_000] as const;
const PENDING_REASON = 'collaboration-connection-pending';
/** After this the board opens as this computer knows it, and the connection follows. */
const OPENING_PATIENCE_MS = 3_000;
/** For the last edits of a board that is being left. */
const LEAVING_PATIENCE_MS = 3_000;

export interface ControllerOptions {
  place: LivePlace;
  unsent: UnsentEdits;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  send?: typeof sendToMain;
}

export type BoardCollaborationController = ReturnType<typeof createBoardCollaborationController>;

/** The main process holds three boards of a window: the next one waits until the last one has gone. */
const leaving = new Set<Promise<void>>();

export function createBoardCollaborationController(options: ControllerOptions) {
  const { place, unsent, invoke = invokeMain, onEvent = onMainEvent, send = sendToMain } = options;
  const { userId: expectedUserId, boardId, canvasId } = place;
  const state: StoreApi<BoardCollaborationState> = createStore(() => NOT_CONNECTED);
  const listeners = new Set<(local: boolean) => void>();
  const showing = createGatheredRun(showForeign, FOREIGN_TIMES);
  const keeping = createGatheredRun(() => void keepDocument(), KEEP_TIMES);

  let binding: CollaborationBinding | null = null;
  let identity: CollaborationIdentity | null = null;
  /** Events may come before the answer to their connect. */
  let early: BoardCollaborationEvent[] = [];
  let isInstalled = false;
  /** What others did and nobody has seen yet. */
  let foreign: Uint8Array[] = [];
  /** As it was when the server last had everything; null before that. */
  let storedContent: BoardContent | null = null;
  /** The main process refused what was written into the document: it has to be written anew. */
  let isBroken = false;
  const retries = createRetries(() => void connect(), RECONNECT_DELAYS_MS);
  let isDisposed = false;

  const publish = (change: Partial<BoardCollaborationState>) => state.setState(change);
  const edits = createEditDelivery({
    unsent,
    invoke,
    link() {
      const canWrite = isInstalled && state.getState().scope === 'read-write';
      return identity && binding && canWrite ? { identity, documentId: documentIdOf(binding) } : null;
    },
    onChange: publish,
    onRefused({ status, code }) {
      // The document comes anew once the line is back, and the edits go then.
      if (status === 'reconnecting') return;
      console.error('[board-collaboration] an edit was refused:', code);
      isBroken ||= status === 'invalid';
      reconnectSoon(code);
    },
  });
  const unlisten = onEvent('board-collaboration:event', (_event, payload) => {
    if (payload.connectionId !== identity?.connectionId) return;
    if (isInstalled) follow(payload);
    else early.push(payload);
  });

  /** Fails with the code of a connection that could not be made and that nothing here can stand in for. */
  async function open({ needsServer = false } = {}): Promise<void> {
    await Promise.allSettled(leaving);
    const [kept, pending] = await Promise.all([unsent.readDocument(), unsent.pending()]).catch(
      () => [null, []] as const,
    );
    edits.restore(pending);
    // What was written here meets the server's document in a document that knows both.
    if (kept && pending.length) openKept();
    const connecting = connect();
    const patience = pause(OPENING_PATIENCE_MS).then(() => 'offline');
    const standsIn = kept !== null && !needsServer;
    const failure = await (standsIn ? Promise.race([connecting, patience]) : connecting);
    if (failure && (!standsIn || isFinal(failure))) throw codedError(failure);
    openKept();

    function openKept(): void {
      if (!kept || binding) return;
      publish({ scope: kept.scope });
      install(kept.state, null, kept.stored);
    }
  }

  /** Answers why there is no connection; null when there is one. */
  async function connect(): Promise<string | null> {
    retries.cancel();
    const connectionId = crypto.randomUUID();
    identity = { expectedUserId, boardId, connectionId };
    [isInstalled, early] = [false, []];
    publish({ status: 'connecting', reason: null, participants: [] });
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
      install(answer.state, answer.documentId);
    } catch (error) {
      console.error('[board-collaboration] the document could not be read:', messageOf(error));
      end('collaboration-document-invalid');
      return 'collaboration-document-invalid';
    }
    publish({ status: 'connected', reason: null, scope: answer.scope, participants: answer.participants });
    isInstalled = true;
    for (const event of early.splice(0)) follow(event);
    edits.beginAnew(unknownTo(answer.state));
    void edits.push();
    forgetAttempts();
    return null;
  }

  /** Also what a server had and lost again, when it stopped before it could store it. */
  function unknownTo(serverState: Uint8Array): Uint8Array | null {
    return binding && Y.encodeStateAsUpdate(binding.doc, Y.encodeStateVectorFromUpdate(serverState));
  }

  function install(update: Uint8Array, documentId: string | null = null, stored: BoardContent | null = null): void {
    foreign = [];
    if (binding && (isBroken || (documentId ?? documentIdOf(binding)) !== documentIdOf(binding))) {
      replaceDocument(binding, update);
    } else if (binding) {
      const missed = Y.diffUpdate(update, Y.encodeStateVector(binding.doc));
      applyRemoteUpdate(binding, missed, { isReconnected: true });
    } else {
      binding = createDocument(update);
      if (stored) binding.texts.noteUnsaved(binding.types, binding.snapshot, stored);
      storedContent = stored ?? binding.snapshot;
      writeEarlierEdits(binding);
    }
    noteStored();
    keeping.ask();
    tell(false);
  }

  /** Those of an earlier window that the server does not have yet. */
  function writeEarlierEdits(current: CollaborationBinding): void {
    const documentId = documentIdOf(current);
    const earlier = edits.of(documentId).map((edit) => edit.update);
    try {
      if (earlier.length) applyRemoteUpdate(current, Y.mergeUpdates(earlier));
    } catch (error) {
      // They would keep the board from ever opening again.
      console.error('[board-collaboration] earlier edits could not be read:', messageOf(error));
      void edits.drop(edits.take(documentId));
    }
  }

  function createDocument(update: Uint8Array): CollaborationBinding {
    const created = createCollaborationBinding({ boardId, state: update });
    const documentId = documentIdOf(created);
    created.doc.on('update', (change: Uint8Array, origin: unknown) => {
      keeping.ask();
      if (origin !== REMOTE_ORIGIN) edits.add(documentId, change);
    });
    return created;
  }

  /** The server began anew, or took what was written amiss: the edits are made again on the new document. */
  function replaceDocument(old: CollaborationBinding, update: Uint8Array): void {
    const owed = unsavedEdits();
    const next = createDocument(update);
    binding = next;
    [storedContent, isBroken] = [next.snapshot, false];
    disposeCollaborationBinding(old);
    const oldEdits = edits.take(documentIdOf(old));
    if (owed) mergeRowEdits(next, owed);
    void edits.push().then(() => edits.drop(oldEdits));
  }

  function follow(event: BoardCollaborationEvent): void {
    switch (event.type) {
      case 'document-update':
        foreign.push(event.update);
        showing.ask();
        break;
      case 'document-state':
        publish({ scope: event.scope });
        take(() => install(event.state, event.documentId));
        void edits.push();
        break;
      case 'awareness':
        publish({ participants: event.participants });
        break;
      case 'sync':
        if (event.status !== 'saved') break;
        edits.confirm(event.durableSequence, event.boardRevision ?? null);
        noteStored();
        forgetAttempts();
        break;
      case 'status':
        if (event.status === 'closed') end(event.reason ?? 'closed');
        // The main process has given up waiting for its turn, and tries nothing more by itself.
        else if (event.status === 'disconnected' && event.reason === PENDING_REASON) reconnectSoon(event.reason);
        else publish({ status: event.status, reason: event.reason ?? null });
    }
  }

  function showForeign(): void {
    const updates = foreign;
    foreign = [];
    if (!updates.length || !binding) return;
    const current = binding;
    take(() => {
      applyRemoteUpdate(current, updates.length > 1 ? Y.mergeUpdates(updates) : (updates[0] as Uint8Array));
      noteStored();
      tell(false);
    });
  }

  function take(work: () => void): void {
    try {
      work();
    } catch (error) {
      console.error('[board-collaboration] a change could not be taken:', messageOf(error));
      isBroken = true;
      reconnectSoon('collaboration-document-invalid');
    }
  }

  function noteStored(): void {
    if (binding && !edits.isPending()) storedContent = binding.snapshot;
  }

  function tell(local: boolean): void {
    for (const listener of [...listeners]) listener(local);
  }

  function end(reason: string): void {
    identity = null;
    isInstalled = false;
    publish({ status: 'closed', reason, participants: [] });
    if (isFinal(reason)) console.warn('[board-collaboration] unavailable state', { boardId, status: 'closed', reason });
    else reconnectSoon(reason);
  }

  function reconnectSoon(reason: string): void {
    if (isDisposed) return;
    publish({ status: 'reconnecting', reason });
    retries.later();
  }

  /** A connection that takes no edits is as good as none, and must not be made again and again at once. */
  function forgetAttempts(): void {
    if (isInstalled && !edits.isPending()) retries.forget();
  }

  async function keepDocument(): Promise<void> {
    keeping.cancel();
    const { scope } = state.getState();
    if (!binding || !scope) return;
    const stored = edits.isPending() ? storedContent : null;
    await unsent.keepDocument({ state: Y.encodeStateAsUpdate(binding.doc), scope, stored }).catch((error) => {
      console.warn(
        '[board-collaboration] the board could not be kept for work without a connection:',
        messageOf(error),
      );
    });
  }

  function unsavedEdits(): RowEdits | null {
    return binding && edits.isPending() ? { mine: binding.snapshot, base: storedContent } : null;
  }

  const presence = createPresenceFeed((shown) => {
    if (identity && isInstalled) send('board-collaboration:set-awareness', { ...identity, ...shown });
  });

  async function leave(): Promise<void> {
    presence.stop();
    retries.cancel();
    await edits.push();
    if (state.getState().status === 'connected' && edits.isPending())
      await Promise.race([edits.savedRemotely(), pause(LEAVING_PATIENCE_MS)]);
    isDisposed = true;
    retries.cancel();
    showing.cancel();
    unlisten();
    await keepDocument();
    if (identity) await invoke('board-collaboration:disconnect', identity).catch(() => {});
    identity = null;
    if (binding) disposeCollaborationBinding(binding);
    binding = null;
  }

  return {
    state,
    open,
    get binding(): CollaborationBinding {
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
    /** Everything that was edited stands on this computer. */
    async keepHere(): Promise<boolean> {
      await edits.push();
      return !state.getState().isUnsafe;
    },
    async saveNow(): Promise<void> {
      await edits.push();
      if (edits.isPending()) await edits.savedRemotely();
    },
    unsavedEdits,
    /** They are kept in another way by now, and must not come back with the next document. */
    forgetEdits: edits.forget,
    /** Tries at once what would be tried later. */
    reconnect: () => (identity ? Promise.resolve(null) : connect()),
    async dispose(): Promise<void> {
      const left = leave();
      leaving.add(left);
      await left.finally(() => leaving.delete(left));
    },
  };
}

function documentIdOf({ types }: CollaborationBinding): string {
  return String(types.metadata.get('documentId'));
}
