/** The undo and redo lists of one open board. They contain only changes of this window. */

import { isSameValue } from '../content/plainValues.ts';
import type { BoardContent, BoardNode } from '../model.ts';
import type { ChangePath } from './changes.ts';
import {
  type BoardStep,
  describeStep,
  joinSteps,
  keepPlacesInResizedFrames,
  revertStep,
  withLaterChange,
  withoutDeletedEntries,
  withReplacedPlaceholders,
} from './steps.ts';

export interface UndoEntry {
  /** Stays the same when the step is undone and redone. */
  id: symbol;
  /** What the step has changed. */
  paths: readonly ChangePath[];
  /** True if a part couldn't be undone because somebody else had changed it. */
  conflicted: boolean;
  step: BoardStep;
  mergeKey?: string | undefined;
  /** Whether the parts of the step can arrive one after the other, such as the photos of a paste. */
  arrivesInParts: boolean;
  /** The time at which the user made the change, or started what has arrived later. */
  startedAt: number;
  /** The time at which the change was made, undone or redone last. */
  movedAt: number;
}

interface RecordOptions {
  merge?: string;
  keepsRedo?: boolean;
  startedAt?: number | undefined;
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
  function move(
    [from, to]: [UndoEntry[], UndoEntry[]],
    content: BoardContent,
    write: (content: BoardContent) => void,
    isMeant: EntryFilter = () => true,
  ) {
    const index = from.findLastIndex(isMeant);
    const entry = from[index];
    if (!entry) return null;
    const current = withReplacedPlaceholders(entry.step, content);
    const { content: restored, skipped } = revertStep(content, withoutDeletedEntries(current, content));
    const reverted = keepPlacesInResizedFrames(current, content, restored);
    const step = describeStep(content, reverted);
    const next = step.length ? reverted : content;
    write(next);
    from.splice(index, 1);
    // An image was added at the place to which the user had moved its placeholder, and undo has now moved it back.
    const knownIds = new Set(entry.step.map((change) => change.id));
    const replaced = step.filter((change) => !knownIds.has(change.id));
    if (replaced.length) for (const each of from) each.step = withLaterChange(each.step, replaced);
    if (step.length) addMoved(to, entry, { step, conflicted: skipped.length > 0 });
    return { content: next, skipped };
  }

  /**
   * What the user types after redo is a step of its own. But the remaining parts of an addition belong to those that redo
   * brings back.
   */
  function addMoved(
    to: UndoEntry[],
    { id, paths, startedAt, arrivesInParts, mergeKey }: UndoEntry,
    { step, conflicted }: Pick<UndoEntry, 'step' | 'conflicted'>,
  ): void {
    const movedAt = Date.now();
    const last = to.at(-1);
    const joined = arrivesInParts && last && last.mergeKey === mergeKey ? joinSteps(last.step, step) : null;
    if (last && joined?.length) {
      Object.assign(last, { step: joined, paths: [...last.paths, ...paths], movedAt });
    } else {
      const key = arrivesInParts && { mergeKey };
      to.push({ id, paths, startedAt, arrivesInParts, movedAt, conflicted, step, ...key });
    }
  }

  return {
    undoEntries: undoEntries as readonly UndoEntry[],
    redoEntries: redoEntries as readonly UndoEntry[],

    /**
     * Records a change. Consecutive changes with the same `merge` key become one undo step. With `keepsRedo`, they need
     * not be consecutive. With `startedAt`, the step is placed below all edits that the user has made since then. Otherwise,
     * undo would remove what has just arrived instead of the user's last edit. It stays above the edits that have added its
     * items: undo can't remove an item that has been changed since.
     */
    record(before: BoardContent, after: BoardContent, options: RecordOptions = {}): void {
      const { merge, keepsRedo = false, startedAt, paths } = options;
      const step = describeStep(before, after);
      if (!step.length || (keepsRedo && extendStep(merge, step))) return;
      const last = redoEntries.length ? undefined : undoEntries.at(-1);
      const joined = last && merge !== undefined && last.mergeKey === merge ? joinSteps(last.step, step) : null;
      if (!keepsRedo) redoEntries.length = 0;
      if (joined) undoEntries.pop();
      const later = startedAt === undefined ? -1 : undoEntries.findIndex((each) => each.startedAt > startedAt);
      const isChanged = ({ list, id }: BoardStep[number]) =>
        step.some((change) => change.before && change.list === list && change.id === id);
      const addsChanged = (each: UndoEntry) => each.step.some((part) => !part.before && isChanged(part));
      const place = later < 0 ? undoEntries.length : Math.max(later, undoEntries.findLastIndex(addsChanged) + 1);
      const movedAt = Date.now();
      const entry: UndoEntry = {
        id: Symbol('step'),
        paths: paths ?? pathsOf(step),
        conflicted: false,
        step: joined ?? step,
        mergeKey: merge,
        arrivesInParts: merge !== undefined && (keepsRedo || (joined !== null && last?.arrivesInParts === true)),
        startedAt: startedAt ?? movedAt,
        movedAt,
      };
      if (joined?.length !== 0) undoEntries.splice(place, 0, entry);
      if (undoEntries.length > limit) undoEntries.shift();
    },
    /** Records a change as a part of the steps that added its records. */
    recordWithAddition(before: BoardContent, after: BoardContent): void {
      const later = describeStep(before, after);
      for (const entry of [...undoEntries, ...redoEntries]) entry.step = withLaterChange(entry.step, later);
    },
    /**
     * Changes the nodes that the user has removed from the board since this time, so that undo or redo restores them with what
     * has arrived too late. Returns false if `change` returned all of them unchanged.
     */
    changeRemovedNodes(since: number, change: (node: BoardNode) => BoardNode): boolean {
      let hasChanged = false;
      for (const entry of [...undoEntries, ...redoEntries].filter(({ movedAt }) => movedAt >= since)) {
        entry.step = entry.step.map((part) => {
          if (part.list !== 'nodes' || !part.before || part.after) return part;
          const before = change(part.before as BoardNode);
          hasChanged ||= before !== part.before;
          return { ...part, before };
        });
      }
      return hasChanged;
    },
    /**
     * Makes the text of a new node a step of its own. Call it when somebody else edits the text: undo keeps a new node that
     * others have edited, so without this step the user's words could not be undone.
     */
    separateText(addition: string, merge: string): void {
      const index = undoEntries.findLastIndex(({ mergeKey }) => mergeKey === addition);
      const entry = undoEntries[index];
      const [added] = entry?.step ?? [];
      if (entry?.step.length !== 1 || !added?.after || added.before) return;
      const written = added.after as BoardNode;
      const before = { ...written, data: { ...written.data, textHtml: '' } };
      if (isSameValue(before, written)) return;
      const words = [{ ...added, before, after: written }];
      undoEntries.splice(
        index,
        1,
        { ...entry, step: [{ ...added, after: before }] },
        { ...entry, id: Symbol('step'), paths: pathsOf(words), conflicted: false, mergeKey: merge, step: words },
      );
    },
    /**
     * Copies the steps of the same board from before it was closed, or before it moved to another storage. They stay
     * valid if the board has changed since, because undo only restores what nobody else has edited.
     */
    continueFrom(earlier: { undoEntries: readonly UndoEntry[]; redoEntries: readonly UndoEntry[] }): void {
      undoEntries.unshift(...earlier.undoEntries);
      redoEntries.unshift(...earlier.redoEntries);
    },
    /** Removes the steps that change the schedule, and returns them for another board of the project. */
    takePlanningSteps(): { undoEntries: readonly UndoEntry[]; redoEntries: readonly UndoEntry[] } {
      const take = (entries: UndoEntry[]) => {
        const taken = entries.filter(changesPlanning);
        entries.splice(0, entries.length, ...entries.filter((entry) => !taken.includes(entry)));
        return taken;
      };
      return { undoEntries: take(undoEntries), redoEntries: take(redoEntries) };
    },
    /** Reverts the latest step, or the latest one for which `isMeant` returns true. */
    undo: (...given: Move): HistoryMove | null => move([undoEntries, redoEntries], ...given),
    redo: (...given: Move): HistoryMove | null => move([redoEntries, undoEntries], ...given),
    clearRedo(): void {
      redoEntries.length = 0;
    },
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
