/**
 * The way of an edit from the window to the server. It stands on this computer before it travels, goes to the main
 * process in the order in which it was made, and is followed until the server has it.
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

const PUSH_TIMES = { delayMs: 30, longestMs: 100 };
/** What a server has acknowledged may not have reached its disk yet. An edit that is sent again changes nothing. */
const STORED_WITHIN_MS = 15_000;

interface FollowedEdit extends UnsentEdit {
  /** On this computer's disk. */
  isKept: boolean;
  /** Under which the main process took it; null until then. */
  sequence: number | null;
}

/** Where edits go now. */
export interface EditLink {
  identity: CollaborationIdentity;
  documentId: string;
}

export interface EditDeliveryOptions {
  unsent: UnsentEdits;
  invoke: InvokeMain;
  /** Null while nothing can be handed over. */
  link: () => EditLink | null;
  onChange: (state: { isUnsaved?: boolean; isUnsafe?: boolean }) => void;
  /** The main process did not take what it was given. */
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
  /** To go with the first edits of a connection. */
  let unknownThere: Uint8Array | null = null;
  let turn: Promise<void> = Promise.resolve();
  const localSaves = createSaveWaiters<void>();
  const remoteSaves = createSaveWaiters<StoredMark>();
  const pushing = createDebouncedRun(() => void push(), PUSH_TIMES);

  const isPending = () => fresh.length + followed.length > 0;
  const tell = () => onChange({ isUnsaved: isPending() });

  function add(documentId: string, update: Uint8Array): void {
    fresh.push({ operationId: crypto.randomUUID(), documentId, update });
    tell();
    pushing.schedule();
  }

  /** Resolves when all that was edited until now stands here and has been offered. */
  function push(): Promise<void> {
    pushing.cancel();
    turn = turn
      .then(stage)
      .then(handOver)
      .catch((error) => console.error('[board-collaboration] edits could not be sent:', messageOf(error)));
    return turn;
  }

  async function stage(): Promise<void> {
    followed.push(...merged(fresh));
    fresh = [];
    const unkept = followed.filter(({ isKept }) => !isKept);
    if (!unkept.length) return;
    const waiting = localSaves.take();
    try {
      await Promise.all(unkept.map(keep));
      onChange({ isUnsafe: false });
      waiting.resolve();
    } catch (error) {
      console.error('[board-collaboration] an edit could not be kept on this computer:', messageOf(error));
      onChange({ isUnsafe: true });
      waiting.requeue();
    }
  }

  async function keep(edit: FollowedEdit): Promise<void> {
    const { operationId, documentId, update } = edit;
    await unsent.stage({ operationId, documentId, update });
    edit.isKept = true;
  }

  async function handOver(): Promise<void> {
    const to = link();
    const waiting = followed.filter(({ sequence, documentId }) => sequence === null && documentId === to?.documentId);
    const unknown = unknownThere;
    if (!to || !(unknown || waiting.length)) return;
    const refusal = await offer(to, waiting, unknown);
    if (refusal && refusal.status !== 'invalid') return onRefused(refusal);
    if (unknownThere === unknown) unknownThere = null;
    if (!refusal) return;
    // Taken away and put back elsewhere in one step is a move, which no document takes; in two steps it is none.
    for (const edit of waiting) {
      const own = await offer(to, [edit]);
      if (own) return onRefused(own);
    }
  }

  /** Answers why the main process did not take them. */
  async function offer(
    { identity, documentId }: EditLink,
    offered: readonly FollowedEdit[],
    unknown: Uint8Array | null = null,
  ): Promise<Refusal | null> {
    const update = Y.mergeUpdates([...(unknown ? [unknown] : []), ...offered.map((edit) => edit.update)]);
    const answer = await invoke('board-collaboration:apply-update', { ...identity, update });
    const now = link();
    if (identity !== now?.identity || documentId !== now.documentId) return null;
    if (!isUpdateReceipt(answer)) {
      const { status = 'unconfirmed', error } = answer as { status?: string; error?: string | null };
      return { status, code: error ?? 'board_collaboration_update_unconfirmed' };
    }
    for (const edit of offered) edit.sequence = answer.acceptedSequence;
    // What the server knew already is confirmed by no event.
    if (answer.status === 'unchanged' && answer.pendingChanges === 0) confirm(answer.durableSequence, null);
    return null;
  }

  /** The server has all edits up to this one. */
  function confirm(durableSequence: number, revision: number | null): void {
    const isThere = ({ sequence }: FollowedEdit) => sequence !== null && sequence <= durableSequence;
    const arrived = followed.filter(isThere).map(({ operationId }) => operationId);
    if (arrived.length) {
      followed = followed.filter((edit) => !isThere(edit));
      // One that stays kept is only sent once more.
      setTimeout(() => void unsent.confirm(arrived).catch(() => {}), STORED_WITHIN_MS);
    }
    if (isPending()) return;
    tell();
    remoteSaves.take().resolve({ revision, acceptedSequence: durableSequence });
  }

  return {
    add,
    push,
    confirm,
    isPending,
    /** Edits of an earlier window, in their order. */
    restore(edits: readonly UnsentEdit[]): void {
      followed = edits.map((edit) => ({ ...edit, isKept: true, sequence: null }));
      if (followed.length) tell();
    },
    of: (documentId: string): readonly UnsentEdit[] => followed.filter((edit) => edit.documentId === documentId),
    /** A new connection counts from the beginning, and is given all that the server does not know. */
    beginAnew(unknown: Uint8Array | null): void {
      unknownThere = unknown;
      for (const edit of followed) edit.sequence = null;
    },
    /** Gives up those of a document. They stay on this computer until they are dropped. */
    take(documentId: string): readonly UnsentEdit[] {
      const taken = followed.filter((edit) => edit.documentId === documentId);
      followed = followed.filter((edit) => edit.documentId !== documentId);
      fresh = fresh.filter((edit) => edit.documentId !== documentId);
      tell();
      return taken;
    },
    drop: (edits: readonly UnsentEdit[]) => unsent.confirm(edits.map(({ operationId }) => operationId)),
    /** They are kept in another way by now, and must not come back with the next document. */
    async forget(): Promise<void> {
      [fresh, followed] = [[], []];
      tell();
      const kept = await unsent.pending();
      await unsent.confirm(kept.map(({ operationId }) => operationId));
    },
    savedLocally: localSaves.next,
    savedRemotely: remoteSaves.next,
    stop: pushing.cancel,
  };
}

/** One edit for each document, with all that these do. */
function merged(edits: readonly UnsentEdit[]): FollowedEdit[] {
  return [...Map.groupBy(edits, ({ documentId }) => documentId)].map(([documentId, list]) => {
    const update = Y.mergeUpdates(list.map((edit) => edit.update));
    return { operationId: crypto.randomUUID(), documentId, update, isKept: false, sequence: null };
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
