/**
 * Additions that the user has started but that are not on the board yet, such as photos that are still being saved. Undo
 * cancels them. Otherwise it would revert the edit before, and the photos would still appear. The same applies to other
 * edits that take a while, such as a cut that has not removed its items yet.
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

type StepId = UndoEntry['id'] | undefined;

interface Entry extends PendingAddition {
  /** The merge keys of the additions that were already pending. Their steps may arrive later, but are older. */
  older: ReadonlySet<string>;
  /** The latest undo step when the addition was started, without those of `older`. */
  before: StepId;
  isPending: () => boolean;
  cancel: () => void;
  /** Undefined if redo can't continue the addition. */
  resume: (() => void) | undefined;
}

/** The addition that was canceled last. Redo can continue it until the user makes another edit. */
interface Canceled {
  resumable: readonly Entry[];
  /** The next steps of undo and redo after the cancellation. */
  next: readonly [undo: StepId, redo: StepId];
  /** The number of steps that redo has to bring back. */
  steps: number;
  /** The merge keys of additions whose parts may still arrive. They don't count as edits of the user. */
  late: ReadonlySet<string>;
  /** The addition that was canceled right before this one. The next redo continues it. */
  previous: Canceled | null;
}

const additions = new WeakMap<OpenBoard, Entry[]>();
const canceledAdditions = new WeakMap<OpenBoard, Canceled>();

export interface AdditionOptions {
  /** The merge key of another addition, if this is a part of it. Undo cancels them together. */
  merge?: string | undefined;
  /**
   * For additions that redo continues, and for those that the user has started earlier. All others clear redo: it would bring
   * back what was undone before.
   */
  keepsRedo?: boolean | undefined;
  /** For additions that are followed elsewhere. They don't have to call `finish`. */
  isPending?: () => boolean;
  onCancel?: () => void;
  /** Continues an addition that has stopped after it was canceled. */
  onRedo?: () => void;
}

export function startAddition(
  board: OpenBoard,
  {
    merge = `addition ${crypto.randomUUID()}`,
    keepsRedo = false,
    isPending = () => true,
    onCancel,
    onRedo,
  }: AdditionOptions = {},
): PendingAddition {
  let isCanceled = false;
  let isFinished = false;
  const pending = pendingOn(board);
  // The user may have made an edit since the first part was started. Undo must revert that edit first.
  const first = pending.find((other) => other.merge === merge);
  if (!first && !keepsRedo && board.history().redoEntries.length > 0) board.clearRedo();
  const older = first?.older ?? new Set(mergeKeysOf(pending));
  const addition: Entry = {
    merge,
    undo: { merge, keepsRedo: true },
    older,
    before: first ? first.before : latestStep(board, older)?.id,
    isPending: () => !isCanceled && !isFinished && isPending(),
    isCanceled: () => isCanceled,
    undoLatePart() {
      const canceled = canceledAdditions.get(board);
      const resumable = canceled?.late.has(merge) && isUnchanged(board, canceled) ? canceled : null;
      const steps = undoParts(board, merge);
      if (resumable) rememberCanceled(board, { ...resumable, steps: resumable.steps + steps });
    },
    finish() {
      isFinished = true;
    },
    cancel() {
      isCanceled = true;
      onCancel?.();
    },
    resume:
      onRedo &&
      (() => {
        if (isFinished) return onRedo();
        isCanceled = false;
        addition.before = latestStep(board, older)?.id;
        additions.set(board, [...pendingOn(board), addition]);
      }),
  };
  additions.set(board, [...pending, addition]);
  return addition;
}

export const canCancelAddition = (board: OpenBoard): boolean => latestAddition(board) !== undefined;

/** Cancels the latest addition and undoes what is already on the board. Returns false if there is none. */
export function cancelAddition(board: OpenBoard): boolean {
  const addition = latestAddition(board);
  if (!addition) return false;
  const { merge } = addition;
  const previous = resumableOn(board);
  const parts = pendingOn(board).filter((part) => part.merge === merge);
  for (const part of parts) part.cancel();
  const steps = undoParts(board, merge);
  const resumable = parts.filter(({ resume }) => resume);
  rememberCanceled(board, { resumable, steps, late: new Set([merge, ...(previous?.late ?? [])]), previous });
  return true;
}

function rememberCanceled(board: OpenBoard, canceled: Omit<Canceled, 'next'>): void {
  const { undoEntries } = board.history();
  const waiting = mergeKeysOf(pendingOn(board)).filter((key) => !undoEntries.some(({ mergeKey }) => mergeKey === key));
  const late = new Set([...canceled.late, ...waiting]);
  canceledAdditions.set(board, { ...canceled, late, next: nextSteps(board, late) });
}

/** Returns the number of steps that redo can bring back. */
function undoParts(board: OpenBoard, merge: string): number {
  const { redoEntries } = board.history();
  const before = redoEntries.length;
  board.undo(({ mergeKey }) => mergeKey === merge);
  return redoEntries.length - before;
}

export const canResumeAddition = (board: OpenBoard): boolean => resumableOn(board) !== null;

/** Continues the addition that was canceled last. Returns false if there is none, or if the user has edited since. */
export function resumeAddition(board: OpenBoard): boolean {
  const canceled = resumableOn(board);
  if (!canceled) return false;
  canceledAdditions.delete(board);
  for (let count = 0; count < canceled.steps; count++) board.redo(changesCanvas);
  for (const { resume } of canceled.resumable) resume?.();
  if (canceled.previous) rememberCanceled(board, canceled.previous);
  return true;
}

function resumableOn(board: OpenBoard): Canceled | null {
  const canceled = canceledAdditions.get(board);
  return canceled && canceled.resumable.length > 0 && isUnchanged(board, canceled) ? canceled : null;
}

function isUnchanged(board: OpenBoard, { late, next }: Canceled): boolean {
  return nextSteps(board, late).every((step, index) => step === next[index]);
}

function nextSteps(board: OpenBoard, late: ReadonlySet<string>): Canceled['next'] {
  return [latestStep(board, late)?.id, board.history().redoEntries.findLast(changesCanvas)?.id];
}

/** Returns undefined if the user has made another edit since. */
function latestAddition(board: OpenBoard): Entry | undefined {
  return pendingOn(board).findLast(({ before, older, merge }) => {
    const step = latestStep(board, older);
    return step?.id === before || step?.mergeKey === merge;
  });
}

function latestStep(board: OpenBoard, ignored: ReadonlySet<string>): UndoEntry | undefined {
  return board.history().undoEntries.findLast((entry) => !ignored.has(entry.mergeKey ?? '') && changesCanvas(entry));
}

const pendingOn = (board: OpenBoard) => (additions.get(board) ?? []).filter(({ isPending }) => isPending());

const mergeKeysOf = (entries: readonly Entry[]) => entries.map(({ merge }) => merge);
