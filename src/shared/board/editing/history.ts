/** The undo and redo lists of one open board. They contain only changes of this window. */

import { isSameValue } from '../content/plainValues.ts';
import type { BoardContent } from '../model.ts';
import type { ChangePath } from './changes.ts';
import { type BoardStep, describeStep, joinSteps, revertStep, withLaterChange } from './steps.ts';

export interface UndoEntry {
  /** What the step has changed. */
  paths: readonly ChangePath[];
  /** True if a part couldn't be undone because somebody else had changed it. */
  conflicted: boolean;
  step: BoardStep;
  mergeKey?: string | undefined;
}

interface RecordOptions {
  merge?: string;
  keepsRedo?: boolean;
  paths?: readonly ChangePath[];
}

export interface HistoryMove {
  content: BoardContent;
  skipped: readonly ChangePath[];
}

export type EntryFilter = (entry: UndoEntry) => boolean;

type Move = [content: BoardContent, write: (content: BoardContent) => void, isMeant?: EntryFilter];

export type BoardHistory = ReturnType<typeof createBoardHistory>;

export function createBoardHistory({ limit = 200 } = {}) {
  const undoEntries: UndoEntry[] = [];
  const redoEntries: UndoEntry[] = [];

  /** Adds a change to the step with this merge key. Returns false if there is none. */
  function extendStep(merge: string | undefined, change: BoardStep): boolean {
    const entry = merge === undefined ? undefined : undoEntries.find(({ mergeKey }) => mergeKey === merge);
    const joined = entry ? joinSteps(entry.step, change) : null;
    if (!entry || !joined?.length) return false;
    entry.step = joined;
    entry.paths = [...entry.paths, ...pathsOf(change)];
    return true;
  }

  /** `write` stores the content. If it throws, the entry stays in its list. */
  function move(from: UndoEntry[], to: UndoEntry[], ...[content, write, isMeant = () => true]: Move) {
    const index = from.findLastIndex(isMeant);
    const entry = from[index];
    if (!entry) return null;
    const { content: reverted, skipped } = revertStep(content, entry.step);
    const step = describeStep(content, reverted);
    const next = step.length ? reverted : content;
    write(next);
    from.splice(index, 1);
    if (step.length) to.push({ paths: entry.paths, conflicted: skipped.length > 0, step });
    return { content: next, skipped };
  }

  return {
    undoEntries: undoEntries as readonly UndoEntry[],
    redoEntries: redoEntries as readonly UndoEntry[],

    /**
     * Records a change. Consecutive changes with the same `merge` key become one undo step. With `keepsRedo`, they need
     * not be consecutive: otherwise, undo would remove what has just arrived instead of the user's last edit.
     */
    record(before: BoardContent, after: BoardContent, { merge, keepsRedo = false, paths }: RecordOptions = {}): void {
      const step = describeStep(before, after);
      if (!step.length || (keepsRedo && extendStep(merge, step))) return;
      const last = redoEntries.length ? undefined : undoEntries.at(-1);
      const joined = last && merge !== undefined && last.mergeKey === merge ? joinSteps(last.step, step) : null;
      if (!keepsRedo) redoEntries.length = 0;
      if (joined) undoEntries.pop();
      const entry = { paths: paths ?? pathsOf(step), conflicted: false, mergeKey: merge };
      if (joined?.length !== 0) undoEntries.push({ ...entry, step: joined ?? step });
      if (undoEntries.length > limit) undoEntries.shift();
    },
    /** Records a change as a part of the steps that added its records. */
    recordWithAddition(before: BoardContent, after: BoardContent): void {
      const later = describeStep(before, after);
      for (const entry of [...undoEntries, ...redoEntries]) entry.step = withLaterChange(entry.step, later);
    },
    /**
     * Copies the steps of the same board from before it was closed, or before it moved to another storage. They stay
     * valid if the board has changed since, because undo only restores what nobody else has edited.
     */
    continueFrom(earlier: { undoEntries: readonly UndoEntry[]; redoEntries: readonly UndoEntry[] }): void {
      undoEntries.unshift(...earlier.undoEntries);
      redoEntries.unshift(...earlier.redoEntries);
    },
    /** Reverts the latest step, or the latest one for which `isMeant` returns true. */
    undo: (...given: Move): HistoryMove | null => move(undoEntries, redoEntries, ...given),
    redo: (...given: Move): HistoryMove | null => move(redoEntries, undoEntries, ...given),
    destroy(): void {
      undoEntries.length = 0;
      redoEntries.length = 0;
    },
  };
}

/** Returns whether undoing the entry changes the schedule. */
export function changesPlanning({ step }: UndoEntry): boolean {
  return step.some(({ before, after }) => !isSameValue(before?.planning, after?.planning));
}

/**
 * Returns whether undoing the entry changes anything that the board shows. It doesn't show the schedule, which has its own
 * undo but the same history.
 */
export function changesCanvas({ step }: UndoEntry): boolean {
  return step.some(
    ({ list, before, after }) =>
      list !== 'shared' || !isSameValue({ ...before, planning: null }, { ...after, planning: null }),
  );
}

function pathsOf(step: BoardStep): ChangePath[] {
  return step.map(({ list, id }) => [list, id]);
}
