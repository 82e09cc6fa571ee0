/**
 * Connects a guest to the shared document of the board. `wire` is the server's document, and the board that the guest
 * edits is a validated copy of it.
 */
import { HocuspocusProvider, HocuspocusProviderWebsocket, type onMessageParameters } from '@hocuspocus/provider';
import { Awareness } from 'y-protocols/awareness';
import { messageYjsSyncStep1 } from 'y-protocols/sync';
import * as Y from 'yjs';
import { createStore } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import {
  applyRemoteUpdate,
  type CollaborationBinding,
  createCollaborationBinding,
  disposeCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { type RowEdits, withChangesOfOthers } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { deletesNodes, writesDocumentId } from '../../../shared/board/collaboration/documentLayout.ts';
import {
  findEditedDeletions,
  mergeUnsyncedEdits,
  restoreEditedTexts,
  restoreWrittenTexts,
} from '../../../shared/board/collaboration/editedDeletions.ts';
import { fitPresence } from '../../../shared/board/collaboration/presence/fitPresence.ts';
import { normalizeRemoteAwarenessStates } from '../../../shared/board/collaboration/presence/participants.ts';
import { guardRemoteAwarenessEcho } from '../../../shared/board/collaboration/presence/presenceEcho.ts';
import type { BoardStep } from '../../../shared/board/editing/steps.ts';
import { GUEST_ROUTES, type OpenedGuestBoard } from '../../../shared/board/guestPage.ts';
import type { BoardContent, CommitReceipt } from '../../../shared/board/model.ts';
import type { CollaborationParticipant, CollaborationPresence } from '../../../shared/channels/boardCollaboration.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { listOf, parsedJson, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { documentIdOf } from '../../board/clipboard/prepareNodes.ts';
import { createPresenceFeed } from '../../project/live/presenceFeed.ts';

/** Renders simultaneous changes by several people together. */
const FOREIGN_TIMES = { delayMs: 30, maxWaitMs: 50 };
const LONGEST_RECONNECT_DELAY_MS = 5_000;
/** Guests who only view the board send nothing else, and the server closes silent connections. */
const KEEP_ALIVE_MS = 10_000;
const REFUSED_AGAIN_MS = 1_000;
/** The type of messages that contain a part of the document. */
const SYNC_MESSAGE = 0;
/**
 * With these codes, the server ends the connection permanently: the link has expired, the board is deleted, or an edit
 * was rejected.
 */
const FINAL_CODES: ReadonlySet<number> = new Set([4_400, 4_403, 4_410]);
const EDIT_REJECTED = 4_400;

export interface GuestConnectionState {
  status: 'connecting' | 'connected' | 'reconnecting';
  participants: readonly CollaborationParticipant[];
  /** There are edits that the server has not stored yet. */
  isUnsaved: boolean;
  /** The title of the board. Others may change it. */
  title: string;
  /** The documents whose previews on the board are outdated. A new list for each message of the server. */
  changedDocuments: readonly string[];
}

export interface GuestConnectionOptions {
  opened: OpenedGuestBoard;
  /** Edits that an earlier connection could not send. They are merged into the board. */
  unsentEdits?: RowEdits | null;
  onReady: () => void;
  /**
   * Called when the connection has ended permanently. `hasLostEdits` means that the server or the board has rejected the
   * last edits, so sending them again would fail, too.
   */
  onEnded: (end: { hasLostEdits: boolean }) => void;
}

export type GuestConnection = ReturnType<typeof connectGuest>;

export function connectGuest({ opened, unsentEdits = null, onReady, onEnded }: GuestConnectionOptions) {
  const { boardId, canvasId, guest, ticket } = opened;
  const state = createStore<GuestConnectionState>(() => ({
    status: 'connecting',
    participants: [],
    isUnsaved: false,
    title: opened.title,
    changedDocuments: [],
  }));
  const listeners = new Set<(local: boolean) => void>();
  const sessionId = crypto.randomUUID();
  const wire = new Y.Doc();
  const awareness = guest && new Awareness(wire);
  const own = { guestId: guest?.id, guestName: guest?.name, sessionId };
  awareness?.setLocalState({ ...own, cursor: null, selection: [] });

  let binding: CollaborationBinding | null = null;
  let foreign: Uint8Array[] = [];
  let isOver = false;
  let isRejected = false;
  /**
   * The board without the guest's unsent edits, or null if there are none. Unlike `isUnsaved`, null while a connection only
   * compares the two documents.
   */
  let base: BoardContent | null = null;
  /** The server's document without the guest's unsent deletions, or null if there are none. */
  let beforeDeletions: Uint8Array | null = null;
  /** Deletions of texts in which others have written while the guest was offline. */
  let editedDeletions: BoardStep | null = null;
  /** The guest's offline edits, until they are merged with the server's document. */
  let offlineEdits: RowEdits | null = null;
  const showing = createDebouncedRun(showForeign, FOREIGN_TIMES);
  const removedDocuments = new Set<string>();

  const socket = new HocuspocusProviderWebsocket({
    url: `${location.origin.replace(/^http/, 'ws')}${GUEST_ROUTES.socket}`,
    maxDelay: LONGEST_RECONNECT_DELAY_MS,
    // The library never closes a socket that has not received a message. If a phone changes its network right after the
    // socket was opened, the guest's edits would never be sent.
    onOpen: () => {
      socket.lastMessageReceived = Date.now();
    },
  });
  const provider = new HocuspocusProvider({
    name: `board:${boardId}:canvas:${canvasId}`,
    document: wire,
    awareness,
    token: ticket,
    websocketProvider: socket,
    forceSyncInterval: guest ? false : KEEP_ALIVE_MS,
    onSynced: ({ state: isSynced }) => isSynced && install(),
    onUnsyncedChanges({ number }) {
      state.setState({ isUnsaved: guest !== null && number > 0 });
      // After the end, the server only confirms edits of the outdated document.
      if (number === 0 && !isOver) base = beforeDeletions = null;
    },
    onMessage({ message }) {
      if (state.getState().status === 'reconnecting') noteOfflineEdits(message);
    },
    onAwarenessChange: ({ states }) =>
      state.setState({ participants: normalizeRemoteAwarenessStates(states, sessionId) }),
    onStateless({ payload }) {
      const { type, title, documentIds } = recordOf(parsedJson(payload));
      if (type === 'board-title') state.setState({ title: textOf(title) });
      if (type === 'documents-changed') state.setState({ changedDocuments: listOf(documentIds).map(textOf) });
    },
    onAuthenticationFailed: () => end(),
    onClose: ({ event: { code } }) => {
      if (FINAL_CODES.has(code)) end({ rejectsEdits: code === EDIT_REJECTED });
      else if (binding) state.setState({ status: 'reconnecting', participants: [] });
    },
  });
  if (awareness) guardRemoteAwarenessEcho(provider, awareness);
  provider.attach();

  wire.on('update', (update: Uint8Array, origin: unknown, _document: Y.Doc, transaction: Y.Transaction) => {
    if (!binding || origin !== provider) return;
    if (writesDocumentId(transaction)) return end();
    foreign.push(update);
    if (beforeDeletions) beforeDeletions = Y.mergeUpdates([beforeDeletions, update]);
    // Others already see the deletion, so restore the texts at once.
    if (editedDeletions || offlineEdits) showForeign();
    else showing.schedule();
  });

  function install(): void {
    if (isOver) return;
    try {
      if (!binding) {
        const created = createCollaborationBinding({ boardId, state: Y.encodeStateAsUpdate(wire) });
        binding = created;
        created.doc.on(
          'update',
          (update: Uint8Array, origin: unknown, _document: Y.Doc, transaction: Y.Transaction) => {
            if (!guest || origin === REMOTE_ORIGIN) return;
            // The snapshot is updated after the document.
            base ??= created.snapshot;
            if (deletesNodes(transaction, created.types)) beforeDeletions ??= Y.encodeStateAsUpdate(wire);
            Y.applyUpdate(wire, update, 'guest');
          },
        );
        mergeEarlierEdits(created);
        onReady();
      } else {
        offlineEdits = null;
        // After a reconnect, the server ignores a presence that it already knew, so send it as a new one.
        awareness?.setLocalState(awareness.getLocalState());
      }
      state.setState({ status: 'connected' });
    } catch (error) {
      fail(error);
    }
  }

  function mergeEarlierEdits(created: CollaborationBinding): void {
    try {
      if (unsentEdits) mergeUnsyncedEdits(created, unsentEdits);
      unsentEdits = null;
    } catch (error) {
      console.error('[guest] the unsent edits could not be merged:', messageOf(error));
      end({ rejectsEdits: true });
    }
  }

  /** Call this before `wire` gets the update, because it drops new words in deleted texts. */
  function noteOfflineEdits(message: onMessageParameters['message']): void {
    if (!binding || !base) return;
    try {
      const update = readUpdate(message);
      if (!update) return;
      offlineEdits = { base, mine: binding.snapshot };
      if (beforeDeletions)
        editedDeletions ??= findEditedDeletions(binding, base, Y.mergeUpdates([beforeDeletions, update]));
    } catch (error) {
      // The texts stay deleted. Without `catch`, the provider would not apply the update.
      console.warn('[guest] deleted texts could not be compared with those of the server:', messageOf(error));
    }
  }

  function showForeign(): void {
    const updates = foreign;
    foreign = [];
    if (!binding || !updates.length) return;
    try {
      const before = binding.snapshot;
      const reconnection = { isReconnected: offlineEdits !== null, unsynced: offlineEdits };
      const mine = applyRemoteUpdate(binding, Y.mergeUpdates(updates), reconnection);
      // Otherwise, the edits of others would later be merged as edits of this guest.
      if (base) base = withChangesOfOthers(base, { base: before, mine });
      if (editedDeletions) restoreEditedTexts(binding, editedDeletions);
      if (offlineEdits) restoreWrittenTexts(binding, offlineEdits);
      editedDeletions = offlineEdits = null;
      const shown = documentsOn(mine);
      for (const id of documentsOn(before)) if (!shown.has(id)) removedDocuments.add(id);
      for (const id of shown) removedDocuments.delete(id);
      for (const listener of [...listeners]) listener(false);
    } catch (error) {
      fail(error);
    }
  }

  function fail(error: unknown): void {
    console.error('[guest] the board could not be read:', messageOf(error));
    end();
  }

  function end({ rejectsEdits = false } = {}): void {
    if (isOver) return;
    isOver = true;
    const hasLostEdits = rejectsEdits && readUnsentEdits() !== null;
    isRejected = rejectsEdits;
    // Wait if the board could not be read. Otherwise, the page would reload it in a tight loop.
    setTimeout(() => onEnded({ hasLostEdits }), binding ? 0 : REFUSED_AGAIN_MS);
  }

  function readUnsentEdits(): RowEdits | null {
    if (isRejected) return null;
    return binding && base ? { base, mine: binding.snapshot, texts: binding.texts } : unsentEdits;
  }

  const presence = createPresenceFeed(({ cursor, selection, drag }: CollaborationPresence) => {
    awareness?.setLocalState(fitPresence({ ...own, cursor }, { selection, ...(drag && { drag }) }));
  });

  return {
    state,
    get binding(): CollaborationBinding {
      if (!binding) throw new Error('The board has not arrived yet.');
      return binding;
    },
    subscribe(listener: (local: boolean) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    /** Documents whose cards others have removed. If a guest adds them again, the server removes them. */
    removedDocuments: removedDocuments as ReadonlySet<string>,
    /** Guests have no local copy, so edits are only saved on the server. */
    receipt: (): CommitReceipt => ({
      savedLocally: Promise.resolve(),
      savedRemotely: Promise.resolve({ revision: null, acceptedSequence: null }),
    }),
    show: presence.show,
    ownSession: () => sessionId,
    /** Returns the edits that the server doesn't have, for the next connection. It merges them even if sharing was restarted. */
    readUnsentEdits,
    /**
     * Call it when the browser goes offline. The socket would otherwise stay open for half a minute. If the network returns
     * before that, old deletions would be sent without a comparison with newer words of others, which needs a reconnect.
     */
    reconnect: (): void => socket.webSocket?.close(),
    dispose(): void {
      isOver = true;
      presence.stop();
      showing.cancel();
      provider.destroy();
      socket.destroy();
      if (binding) disposeCollaborationBinding(binding);
      wire.destroy();
    },
  };
}

/** Returns the update that a message of the server contains, or null if it contains something else. */
function readUpdate(message: onMessageParameters['message']): Uint8Array | null {
  message.readVarString(); // The name of the document.
  if (message.readVarUint() !== SYNC_MESSAGE) return null;
  const step: number = message.readVarUint();
  return step === messageYjsSyncStep1 ? null : message.readVarUint8Array();
}

const documentsOn = ({ nodes }: BoardContent) => new Set(nodes.flatMap((node) => documentIdOf(node) ?? []));
