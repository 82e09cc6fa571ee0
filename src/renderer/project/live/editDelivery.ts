/**
 * Sends the edits of a shared board. Each edit is first saved on this computer, then sent to the main process in order, and
 * deleted here only when the server has stored it.
 */
import * as Y from 'yjs';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type {
  BoardCollaborationUpdateResult,
  CollaborationIdentity,
} from '../../../shared/channels/boardCollaboration.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { createSaveWaiters } from '../saving/saveWaiters.ts';
import type { UnsentEdit, UnsentEdits } from './unsentEdits.ts';

const PUSH_TIMES = { delayMs: 30, maxWaitMs: 100 };
/** After a failed save on this computer, usually because its disk is full. */
const RETRY_TIMES = { delayMs: 10_000, maxWaitMs: 10_000 };
/**
 * The server acknowledges edits before they are on its disk, and `sharedDocument.ts` adds them to the local copy of the
 * board later. So keep them for this time. Sending them twice is harmless.
 */
export const KEPT_AFTER_SENDING_MS = 25_000;

interface FollowedEdit extends UnsentEdit {
  /** The single changes that `update` consists of. */
  changes: readonly Uint8Array[];
  /** Saved on this computer. */
  isSavedLocally: boolean;
  /** The number that the main process gave it; null until it has accepted the edit. */
  sequence: number | null;
}

/** The current connection and its document. */
export interface EditLink {
  identity: CollaborationIdentity;
  documentId: string;
}

export interface EditDeliveryOptions {
  unsent: UnsentEdits;
  invoke: InvokeMain;
  /** Returns null while edits cannot be sent. */
  link: () => EditLink | null;
  onChange: (state: { isUnsaved?: boolean; isUnsafe?: boolean }) => void;
  /** The main process rejected edits. */
  onRefused: (refusal: Refusal) => void;
}

export interface Refusal {
  status: string;
  code: string;
}

export interface StoredMark {
  revision: number | null;
  acceptedSequence: number | null;
}

export type EditDelivery = ReturnType<typeof createEditDelivery>;

export function createEditDelivery({ unsent, invoke, link, onChange, onRefused }: EditDeliveryOptions) {
  let fresh: UnsentEdit[] = [];
  let followed: FollowedEdit[] = [];
  /** Everything that the server lacked when the connection was opened. Sent with the first edits. */
  let missingOnServer: Uint8Array | null = null;
  let queue: Promise<void> = Promise.resolve();
  const localSaves = createSaveWaiters<void>();
  const remoteSaves = createSaveWaiters<StoredMark>();
  const pushing = createDebouncedRun(() => void push(), PUSH_TIMES);
  const retrying = createDebouncedRun(() => void push(), RETRY_TIMES);

  const isPending = () => fresh.length + followed.length > 0;
  const reportUnsaved = () => onChange({ isUnsaved: isPending() });

  function add(documentId: string, update: Uint8Array): void {
    fresh.push({ operationId: crypto.randomUUID(), documentId, update });
    reportUnsaved();
    pushing.schedule();
  }

  /** Resolves when all edits so far are saved on this computer and were sent to the main process. */
  function push(): Promise<void> {
    pushing.cancel();
    queue = queue
      .then(stage)
      .then(sendWaiting)
      .catch((error) => console.error('[board-collaboration] edits could not be sent:', messageOf(error)));
    return queue;
  }

  async function stage(): Promise<void> {
    followed.push(...merged(fresh));
    fresh = [];
    const unsaved = followed.filter(({ isSavedLocally }) => !isSavedLocally);
    if (!unsaved.length) return;
    const waiting = localSaves.take();
    try {
      await Promise.all(unsaved.map(keep));
      onChange({ isUnsafe: false });
      waiting.resolve();
    } catch (error) {
      console.error('[board-collaboration] an edit could not be kept on this computer:', messageOf(error));
      onChange({ isUnsafe: true });
      waiting.requeue();
      retrying.schedule();
    }
  }

  async function keep(edit: FollowedEdit): Promise<void> {
    const { operationId, documentId, update } = edit;
    await unsent.stage({ operationId, documentId, update });
    edit.isSavedLocally = true;
  }

  async function sendWaiting(): Promise<void> {
    const to = link();
    const waiting = followed.filter(({ sequence, documentId }) => sequence === null && documentId === to?.documentId);
    const missing = missingOnServer;
    if (!to || !(missing || waiting.length)) return;
    const refusal = await offer(to, waiting, missing);
    if (refusal && refusal.status !== 'invalid') return onRefused(refusal);
    if (missingOnServer === missing) missingOnServer = null;
    if (!refusal) return;
    // Retry one by one: removing a node and adding it elsewhere is rejected as a move if both are in one update. That
    // happens when items are cut and pasted quickly, or when undo takes both steps back.
    for (const edit of waiting) {
      // If one of them is refused, so is the whole edit, which reports it.
      if (edit.changes.length > 1) for (const change of edit.changes) await offer(to, [], change);
      const own = await offer(to, [edit]);
      if (own) return onRefused(own);
    }
  }

  /** Returns null if the main process accepted the edits, otherwise the reason. */
  async function offer(
    { identity, documentId }: EditLink,
    offered: readonly FollowedEdit[],
    more: Uint8Array | null = null,
  ): Promise<Refusal | null> {
    const update = Y.mergeUpdates([...(more ? [more] : []), ...offered.map((edit) => edit.update)]);
    const answer = await invoke('board-collaboration:apply-update', { ...identity, update });
    const now = link();
    if (identity !== now?.identity || documentId !== now.documentId) return null;
    if (!isUpdateReceipt(answer)) {
      const { status = 'unconfirmed', error } = answer as { status?: string; error?: string | null };
      return { status, code: error ?? 'board_collaboration_update_unconfirmed' };
    }
    for (const edit of offered) edit.sequence = answer.acceptedSequence;
    // There will be no event for edits that the server already had, so confirm them here.
    if (answer.status === 'unchanged' && answer.pendingChanges === 0) confirm(answer.durableSequence, null);
    return null;
  }

  /** The server has all edits up to this one. */
  function confirm(durableSequence: number, revision: number | null): void {
    const isThere = ({ sequence }: FollowedEdit) => sequence !== null && sequence <= durableSequence;
    const arrived = followed.filter(isThere).map(({ operationId }) => operationId);
    if (arrived.length) {
      followed = followed.filter((edit) => !isThere(edit));
      void unsent.acknowledge(arrived).catch(() => {});
      // If deleting fails, the edit is only sent once more.
      setTimeout(() => void unsent.confirm(arrived).catch(() => {}), KEPT_AFTER_SENDING_MS);
    }
    if (isPending()) return;
    // The server also has the edits that could not be saved on this computer.
    onChange({ isUnsaved: false, isUnsafe: false });
    localSaves.take().resolve();
    remoteSaves.take().resolve({ revision, acceptedSequence: durableSequence });
  }

  return {
    add,
    push,
    confirm,
    isPending,
    /** Adds the unsynced edits of an earlier window. */
    restore(edits: readonly UnsentEdit[]): void {
      followed = edits.map((edit) => ({ ...edit, changes: [edit.update], isSavedLocally: true, sequence: null }));
      if (followed.length) reportUnsaved();
    },
    of: (documentId: string): readonly UnsentEdit[] => followed.filter((edit) => edit.documentId === documentId),
    /** Call it for every new connection: sequence numbers start again, and `missing` is sent first. */
    beginAnew(missing: Uint8Array | null): void {
      missingOnServer = missing;
      for (const edit of followed) edit.sequence = null;
    },
    /** Stops sending the edits of a document and returns them. They stay on this computer until `drop`. */
    take(documentId: string): readonly UnsentEdit[] {
      const taken = followed.filter((edit) => edit.documentId === documentId);
      followed = followed.filter((edit) => edit.documentId !== documentId);
      fresh = fresh.filter((edit) => edit.documentId !== documentId);
      reportUnsaved();
      return taken;
    },
    drop: (edits: readonly UnsentEdit[]) => unsent.confirm(edits.map(({ operationId }) => operationId)),
    /** Call it after the edits were saved elsewhere. Otherwise, the next document would apply them again. */
    async forget(): Promise<void> {
      fresh = [];
      followed = [];
      reportUnsaved();
      const kept = await unsent.pending();
      await unsent.confirm(kept.map(({ operationId }) => operationId));
    },
    savedLocally: localSaves.next,
    savedRemotely: remoteSaves.next,
  };
}

/** Merges the edits of each document into one. */
function merged(edits: readonly UnsentEdit[]): FollowedEdit[] {
  return [...Map.groupBy(edits, ({ documentId }) => documentId)].map(([documentId, list]) => {
    const changes = list.map((edit) => edit.update);
    const operationId = crypto.randomUUID();
    return { operationId, documentId, update: Y.mergeUpdates(changes), changes, isSavedLocally: false, sequence: null };
  });
}

type Receipt = Extract<BoardCollaborationUpdateResult, { success: true }>;

function isUpdateReceipt(answer: { success: boolean }): answer is Receipt {
  const { success, acceptedSequence, durableSequence, pendingChanges } = answer as Receipt;
  const isCounted = [acceptedSequence, durableSequence, pendingChanges].every(
    (count) => Number.isSafeInteger(count) && count >= 0,
  );
  return success && isCounted && durableSequence <= acceptedSequence;
}
