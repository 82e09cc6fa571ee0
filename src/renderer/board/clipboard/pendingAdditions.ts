/**
 * Additions that the user has started but that are not on the board yet, such as photos that are still being saved. Undo
 * cancels them. Otherwise it would revert the edit before, and the photos would still appear.
 */
import { changesCanvas, type UndoEntry } from '../../../shared/board/editing/history.ts';
import type { BoardEnvelope } from '../../../shared/board/model.ts';
import type { OpenBoard } from '../store/openBoard.ts';

export interface PendingAddition {
  /** The merge key for the undo step of the addition, if it arrives in several parts. */
  readonly merge: string;
  /** For the edits that put the parts on the board. */
  readonly undo: Extract<BoardEnvelope['undo'], object>;
  isCanceled(): boolean;
  /** Call it if a part was put on the board after the addition was canceled. */
  undoLatePart(): void;
  /** Call it when everything is on the board, or has failed. */
  finish(): void;
}

interface Entry extends PendingAddition {
  /** The merge keys of the additions that were already pending. Their steps may arrive later, but are older. */
  older: ReadonlySet<string>;
  /** The latest undo step when the addition was started, without those of `older`. */
  before: UndoEntry | undefined;
  isPending: () => boolean;
  cancel: () => void;
}

const additions = new WeakMap<OpenBoard, Entry[]>();

export interface AdditionOptions {
  /** The merge key of another addition, if this is a part of it. Undo cancels them together. */
  merge?: string | undefined;
  /** For additions that are followed elsewhere. They don't have to call `finish`. */
  isPending?: () => boolean;
  onCancel?: () => void;
}

export function startAddition(
  board: OpenBoard,
  { merge = `addition ${crypto.randomUUID()}`, isPending = () => true, onCancel }: AdditionOptions = {},
): PendingAddition {
  let isCanceled = false;
  let isFinished = false;
  const pending = pendingOn(board);
  // The user may have made an edit since the first part was started. Undo must revert that edit first.
  const first = pending.find((other) => other.merge === merge);
  const older = first?.older ?? new Set(pending.map((other) => other.merge));
  const undoParts = () => void board.undo(({ mergeKey }) => mergeKey === merge);
  const addition: Entry = {
    merge,
    undo: { merge, keepsRedo: true },
    older,
    before: first ? first.before : latestStep(board, older),
    isPending: () => !isCanceled && !isFinished && isPending(),
    isCanceled: () => isCanceled,
    undoLatePart: undoParts,
    finish() {
      isFinished = true;
    },
    cancel() {
      isCanceled = true;
      onCancel?.();
    },
  };
  additions.set(board, [...pending, addition]);
  return addition;
}

export const canCancelAddition = (board: OpenBoard): boolean => latestAddition(board) !== undefined;

/** Cancels the latest addition and undoes what is already on the board. Returns false if there is none. */
export function cancelAddition(board: OpenBoard): boolean {
  const latest = latestAddition(board);
  for (const part of pendingOn(board)) if (part.merge === latest?.merge) part.cancel();
  latest?.undoLatePart();
  return latest !== undefined;
}

/** Returns undefined if the user has made another edit since. */
function latestAddition(board: OpenBoard): Entry | undefined {
  return pendingOn(board).findLast(({ before, older, merge }) => {
    const step = latestStep(board, older);
    return step === before || step?.mergeKey === merge;
  });
}

function latestStep(board: OpenBoard, ignored: ReadonlySet<string>): UndoEntry | undefined {
  return board.history().undoEntries.findLast((entry) => !ignored.has(entry.mergeKey ?? '') && changesCanvas(entry));
}

const pendingOn = (board: OpenBoard) => (additions.get(board) ?? []).filter(({ isPending }) => isPending());
