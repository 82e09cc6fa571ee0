/**
 * Additions that the user has started but that are not on the board yet, such as photos that are still being saved. Undo
 * cancels them. Otherwise it would revert the edit before, and the photos would still appear. The same applies to other
 * edits that take a while, such as a cut that has not removed its items yet.
 */
import type { OpenBoard } from '../store/openBoard.ts';

export interface PendingAddition {
  /** The merge key for the undo step of the addition, if it arrives in several parts. */
  readonly merge: string;
  isCanceled(): boolean;
  /** Call it when everything is on the board, or has failed. */
  finish(): void;
}

interface Entry extends PendingAddition {
  /** The latest undo step when the addition was started. */
  before: ReturnType<OpenBoard['latestStep']>;
  isPending: () => boolean;
  cancel: () => void;
}

const additions = new WeakMap<OpenBoard, Entry[]>();

/** `isPending` is for additions that are followed elsewhere. They don't have to call `finish`. */
export function startAddition(
  board: OpenBoard,
  { isPending = () => true, onCancel }: { isPending?: () => boolean; onCancel?: () => void } = {},
): PendingAddition {
  let state: 'pending' | 'canceled' | 'finished' = 'pending';
  const addition: Entry = {
    merge: `addition ${crypto.randomUUID()}`,
    before: board.latestStep(),
    isPending: () => state === 'pending' && isPending(),
    isCanceled: () => state === 'canceled',
    finish() {
      if (state === 'pending') state = 'finished';
    },
    cancel() {
      state = 'canceled';
      onCancel?.();
    },
  };
  additions.set(board, [...pendingOn(board), addition]);
  return addition;
}

export const canCancelAddition = (board: OpenBoard): boolean => latestAddition(board) !== undefined;

/**
 * Cancels the addition that undo has to revert. Returns false if there is none, or if a part of it is already on the
 * board and has to be undone as well.
 */
export function cancelAddition(board: OpenBoard): boolean {
  const addition = latestAddition(board);
  addition?.cancel();
  return addition !== undefined && board.latestStep() === addition.before;
}

/** Returns undefined if the user has made another edit since. */
function latestAddition(board: OpenBoard): Entry | undefined {
  const step = board.latestStep();
  return pendingOn(board).findLast(({ before, merge }) => step === before || step?.mergeKey === merge);
}

const pendingOn = (board: OpenBoard) => (additions.get(board) ?? []).filter(({ isPending }) => isPending());
