/**
 * The planning is stored as a few whole lists, of which Yjs keeps one if two people write at the same time. This module
 * remembers what this computer wrote, so that it can be merged into the list that was kept.
 */
import { mergePlanningLists, PLANNING_LISTS } from '../../../../../shared/board/collaboration/mergePlanning.ts';
import { cloneBoardValue, isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import type { PlainValue } from '../../../../../shared/board/model.ts';

interface PlanningEdit {
  base: PlainValue;
  mine: PlainValue;
  writtenAt: number;
}

/** Edits of others that were made before they saw ours arrive within this time. */
const RECENT_MS = 5_000;

export type PlanningEdits = ReturnType<typeof createPlanningEdits>;

export function createPlanningEdits(now: () => number = Date.now) {
  /** What the project's document held when the window made its first unsent change. */
  const bases = new Map<string, PlainValue>();
  let written: (PlanningEdit & { key: string })[] = [];

  return {
    begin(key: string, stored: unknown): void {
      if (isMerged(key) && !bases.has(key)) bases.set(key, storedValue(stored));
    },

    /** Merges an edit of the window into what others have stored since it began, and remembers it as written. */
    finish(key: string, edited: unknown, stored: unknown): unknown {
      const [base, theirs] = [bases.get(key), storedValue(stored)];
      bases.delete(key);
      if (base === undefined) return edited;
      const mine = mergePlanningLists(base, storedValue(edited), theirs);
      written = [...written.filter(isRecent), { key, base: theirs, mine, writtenAt: now() }];
      return mine;
    },

    /** Adds to a list that has just arrived what this computer wrote at the same time. */
    restore(key: string, arrived: unknown): unknown {
      const edits = written.filter((edit) => edit.key === key && isRecent(edit));
      if (!edits.length) return arrived;
      const value = storedValue(arrived);
      const restored = edits.reduce((list, { base, mine }) => mergePlanningLists(base, mine, list), value);
      return isSameValue(restored, value) ? arrived : restored;
    },
  };

  function isRecent({ writtenAt }: PlanningEdit): boolean {
    return now() - writtenAt < RECENT_MS;
  }
}

function isMerged(key: string): boolean {
  return PLANNING_LISTS.some((known) => known === key);
}

function storedValue(stored: unknown): PlainValue {
  return cloneBoardValue(stored ?? []);
}
