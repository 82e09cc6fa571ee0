/**
 * The window's side of a shared board: installs the document that the main process sends, passes on what is edited here,
 * and follows each edit until the server has stored it. Every edit stands on this computer before it travels.
 */
import * as Y from 'yjs';
import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  applyRemoteUpdate,
  type CollaborationBinding,
  createCollaborationBinding,
  disposeCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type {
  BoardCollaborationEvent,
  BoardCollaborationUpdateResult,
  CollaborationIdentity,
  CollaborationPresence,
} from '../../../shared/channels/boardCollaboration.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent, sendToMain } from '../../bridge/index.ts';
import { createGatheredRun } from '../saving/gatheredRun.ts';
import { createMilestone } from '../saving/milestone.ts';
import { type BoardCollaborationState, isFinal, NOT_CONNECTED } from './liveState.ts';
import type { LivePlace, UnsentEdit, UnsentEdits } from './unsentEdits.ts';

const PUSH_TIMES = { delayMs: 30, longestMs: 100 };
const KEEP_TIMES = { delayMs: 2_000, longestMs: 10_000 };
const RECONNECT_DELAYS_MS = [500, 2_000, 5_000, 10_000, 30_000] as const;
/** Below what the main process takes in a second, or the last place of a drag would be lost. */
const PRESENCE_INTERVAL_MS = 50;

interface PushedEdit extends UnsentEdit {
  /** Under which the main process took it; null until then. */
  sequence: number | null;
}

export interface ControllerOptions {
  place: LivePlace;
  unsent: UnsentEdits;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  send?: typeof sendToMain;
}

export type BoardCollaborationController = ReturnType<typeof createBoardCollaborationController>;

export function createBoardCollaborationController(options: ControllerOptions) {
  const { place, unsent, invoke = invokeMain, onEvent = onMainEvent, send = sendToMain } = options;
  const { userId: expectedUserId, boardId, canvasId } = place;
  const state: StoreApi<BoardCollaborationState> = createStore(() => NOT_CONNECTED);
  const listeners = new Set<(local: boolean) => void>();
  const keptHere = createMilestone<void>();
  const savedThere = createMilestone<{ revision: number | null; acceptedSequence: number | null }>();
  const pushing = createGatheredRun(() => void pushLocalChanges(), PUSH_TIMES);
  const keeping = createGatheredRun(() => void keepDocument(), KEEP_TIMES);

  let binding: CollaborationBinding | null = null;
  let identity: CollaborationIdentity | null = null;
  /** Events may come before the answer to their connect. */
  let early: BoardCollaborationEvent[] = [];
  let isInstalled = false;
  /** Written here, and not handed over yet. */
  let outgoing: Uint8Array[] = [];
  let followed: PushedEdit[] = [];
  /** As it was when the server last had everything; null before that. */
  let storedContent: BoardContent | null = null;
  let turn: Promise<unknown> = Promise.resolve();
  let attempts = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let isDisposed = false;

  const unlisten = onEvent('board-collaboration:event', (_event, payload) => {
    if (payload.connectionId !== identity?.connectionId) return;
    if (isInstalled) follow(payload);
    else early.push(payload);
  });

  const publish = (change: Partial<BoardCollaborationState>) => state.setState(change);
  const hasEdits = () => outgoing.length > 0 || followed.length > 0;
  const tellEdits = () => publish({ isUnsaved: hasEdits() });
  const noteStored = () => {
    if (binding && !hasEdits()) storedContent = binding.snapshot;
  };
  const tell = (local: boolean) => {
    for (const listener of [...listeners]) listener(local);
  };

  /** Fails with the code of a connection that could not be made and that nothing here can stand in for. */
  async function open(): Promise<void> {
    const [kept, pending] = await Promise.all([unsent.readDocument(), unsent.pending()]).catch(
      () => [null, []] as const,
    );
    followed = pending.map((edit) => ({ ...edit, sequence: null }));
    const failure = await connect();
    if (binding || !failure) return;
    if (!kept || isFinal(failure)) throw codedError(failure);
    // What others did meanwhile comes with the connection.
    publish({ scope: kept.scope });
    install(kept.state);
  }

  /** Answers why there is no connection; null when there is one. */
  async function connect(): Promise<string | null> {
    clearTimeout(retry);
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
    attempts = 0;
    install(answer.state);
    publish({ status: 'connected', reason: null, scope: answer.scope, participants: answer.participants });
    isInstalled = true;
    for (const event of early.splice(0)) follow(event);
    resend();
    return null;
  }

  function install(update: Uint8Array): void {
    if (binding && !isSameDocument(binding, update)) {
      // The server began the document anew: what was written for the old one stays kept under its id.
      disposeCollaborationBinding(binding);
      binding = null;
    }
    if (binding) applyRemoteUpdate(binding, update);
    else {
      binding = createCollaborationBinding({ boardId, state: update });
      // Edits of an earlier window that the server does not have yet.
      const documentId = documentIdOf(binding);
      followed = followed.filter((edit) => edit.documentId === documentId);
      for (const edit of followed) applyRemoteUpdate(binding, edit.update);
      binding.doc.on('update', (change: Uint8Array, origin: unknown) => {
        if (origin === REMOTE_ORIGIN) return;
        outgoing.push(change);
        tellEdits();
        pushing.ask();
      });
    }
    noteStored();
    keeping.ask();
    tell(false);
  }

  function follow(event: BoardCollaborationEvent): void {
    switch (event.type) {
      case 'document-state':
      case 'document-update':
        takeForeign(event.type === 'document-state' ? event.state : event.update);
        if (event.type === 'document-state') {
          publish({ scope: event.scope });
          resend();
        }
        break;
      case 'awareness':
        publish({ participants: event.participants });
        break;
      case 'sync':
        if (event.status === 'saved') confirm(event.durableSequence, event.boardRevision ?? null);
        break;
      case 'status':
        if (event.status === 'closed') end(event.reason ?? 'closed');
        else publish({ status: event.status, reason: event.reason ?? null });
    }
  }

  function takeForeign(update: Uint8Array): void {
    try {
      applyRemoteUpdate(requireBinding(), update);
      noteStored();
      keeping.ask();
      tell(false);
    } catch (error) {
      console.error('[board-collaboration] a change could not be taken:', messageOf(error));
      void reconnectSoon('collaboration-document-invalid');
    }
  }

  function end(reason: string): void {
    identity = null;
    publish({ status: 'closed', reason, participants: [] });
    if (!isFinal(reason)) void reconnectSoon(reason);
  }

  async function reconnectSoon(reason: string): Promise<void> {
    if (isDisposed) return;
    clearTimeout(retry);
    publish({ status: 'reconnecting', reason });
    const delay = RECONNECT_DELAYS_MS[Math.min(attempts, RECONNECT_DELAYS_MS.length - 1)];
    attempts += 1;
    retry = setTimeout(() => void connect(), delay);
  }

  /** One after the other, so that sequences rise as the edits do. */
  function pushLocalChanges(): Promise<void> {
    pushing.cancel();
    const next = turn.then(async () => {
      if (!outgoing.length || !binding) return;
      const update = Y.mergeUpdates(outgoing);
      outgoing = [];
      const documentId = documentIdOf(binding);
      const edit: PushedEdit = { operationId: crypto.randomUUID(), documentId, update, sequence: null };
      followed.push(edit);
      await stage(edit);
      await hand(edit);
    });
    turn = next.catch((error) => console.error('[board-collaboration] an edit could not be sent:', messageOf(error)));
    return next;
  }

  async function stage(edit: PushedEdit): Promise<void> {
    const waiting = keptHere.take();
    try {
      await unsent.stage({ operationId: edit.operationId, documentId: edit.documentId, update: edit.update });
      publish({ isUnsafe: false });
      waiting.reached();
    } catch (error) {
      console.error('[board-collaboration] an edit could not be kept on this computer:', messageOf(error));
      publish({ isUnsafe: true });
      waiting.missed();
    }
  }

  async function hand(edit: PushedEdit): Promise<void> {
    const to = identity;
    if (!to || !isInstalled || state.getState().scope !== 'read-write') return;
    if (!binding || edit.documentId !== documentIdOf(binding)) return;
    const answer = await invoke('board-collaboration:apply-update', { ...to, update: edit.update });
    if (to !== identity) return;
    if (isUpdateReceipt(answer)) {
      edit.sequence = answer.acceptedSequence;
      // What the server knew already is confirmed by no event.
      if (answer.status === 'unchanged' && answer.pendingChanges === 0) confirm(answer.durableSequence, null);
      return;
    }
    // Sent again with the next connection.
    if (answer.error === 'board_collaboration_reconnect_required') return;
    console.error('[board-collaboration] an edit was refused:', answer.error);
    await reconnectSoon(answer.error ?? 'board_collaboration_update_unconfirmed');
  }

  /** A new connection counts from the beginning. Whatever the server has already changes nothing. */
  function resend(): void {
    for (const edit of followed) edit.sequence = null;
    turn = turn
      .then(async () => {
        for (const edit of [...followed]) await hand(edit);
      })
      .catch((error) => console.error('[board-collaboration] edits could not be sent again:', messageOf(error)));
    pushing.ask();
  }

  function confirm(durableSequence: number, revision: number | null): void {
    const stored = followed.filter(({ sequence }) => sequence !== null && sequence <= durableSequence);
    if (stored.length) {
      followed = followed.filter((edit) => !stored.includes(edit));
      // An edit that stays kept is only sent once more.
      unsent.confirm(stored.map(({ operationId }) => operationId)).catch(() => {});
      tellEdits();
      noteStored();
    }
    if (!hasEdits()) savedThere.take().reached({ revision, acceptedSequence: durableSequence });
  }

  async function keepDocument(): Promise<void> {
    keeping.cancel();
    const { scope } = state.getState();
    if (!binding || !scope) return;
    await unsent.keepDocument({ state: Y.encodeStateAsUpdate(binding.doc), scope }).catch((error) => {
      console.warn(
        '[board-collaboration] the board could not be kept for work without a connection:',
        messageOf(error),
      );
    });
  }

  function requireBinding(): CollaborationBinding {
    if (!binding) throw codedError('board_collaboration_not_connected');
    return binding;
  }

  const presence = createPresence((shown) => {
    if (identity && isInstalled) send('board-collaboration:set-awareness', { ...identity, ...shown });
  });

  return {
    state,
    open,
    get binding() {
      return requireBinding();
    },
    subscribe(listener: (local: boolean) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    receipt: () => ({ savedLocally: keptHere.next(), savedRemotely: savedThere.next() }),
    showPresence: presence.show,
    /** Everything that was edited stands on this computer. */
    async keepHere(): Promise<boolean> {
      await pushLocalChanges().catch(() => {});
      return !state.getState().isUnsafe;
    },
    async saveNow(): Promise<void> {
      await pushLocalChanges();
      if (state.getState().isUnsaved) await savedThere.next();
    },
    unsavedEdits: (): RowEdits | null =>
      binding && hasEdits() ? { mine: binding.snapshot, base: storedContent } : null,
    /** They are kept in another way by now, and must not come back with the next document. */
    forgetEdits: () => unsent.confirm(followed.map(({ operationId }) => operationId)),
    /** Tries at once what would be tried later. */
    reconnect: () => (identity ? Promise.resolve(null) : connect()),
    async dispose(): Promise<void> {
      isDisposed = true;
      clearTimeout(retry);
      pushing.cancel();
      presence.stop();
      unlisten();
      await keepDocument();
      if (identity) await invoke('board-collaboration:disconnect', identity).catch(() => {});
      identity = null;
      if (binding) disposeCollaborationBinding(binding);
      binding = null;
    },
  };
}

/** At most so often, and the last one always. */
function createPresence(publish: (presence: CollaborationPresence) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latest: CollaborationPresence | null = null;
  const flush = () => {
    timer = undefined;
    if (!latest) return;
    publish(latest);
    latest = null;
    timer = setTimeout(flush, PRESENCE_INTERVAL_MS);
  };
  return {
    show(presence: CollaborationPresence): void {
      latest = presence;
      timer ??= setTimeout(flush, 0);
    },
    stop: () => clearTimeout(timer),
  };
}

type Receipt = Extract<BoardCollaborationUpdateResult, { success: true }>;

function isUpdateReceipt(answer: { success: boolean }): answer is Receipt {
  const { success, acceptedSequence, durableSequence, pendingChanges } = answer as Receipt;
  const isCounted = [acceptedSequence, durableSequence, pendingChanges].every(
    (count) => Number.isSafeInteger(count) && count >= 0,
  );
  return success && isCounted && durableSequence <= acceptedSequence;
}

function documentIdOf({ types }: CollaborationBinding): string {
  return String(types.metadata.get('documentId'));
}

function isSameDocument(binding: CollaborationBinding, state: Uint8Array): boolean {
  const other = new Y.Doc();
  Y.applyUpdate(other, state);
  const documentId = other.getMap('boardMetadata').get('documentId');
  other.destroy();
  return documentId === undefined || documentId === documentIdOf(binding);
}
