/**
 * Finds out what each edit of the window has changed in the planning. The board's document, in which the window writes, can
 * be ahead of the project's document or behind it. Copying its whole lists would therefore undo edits of others.
 */
import * as Y from 'yjs';
import { idOf, latestOf } from '../../../../../shared/board/collaboration/concurrentTexts.ts';
import {
  mergePlanningLists,
  PLANNING_LISTS,
  withTakenOver,
} from '../../../../../shared/board/collaboration/mergePlanning.ts';
import { isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import type { PlainValue } from '../../../../../shared/board/model.ts';

interface Version {
  value: PlainValue;
  number: number;
  /** The number of the newest version from others that the window had received. */
  seen: number;
  isFromWindow: boolean;
}

interface PlanningEdit {
  key: string;
  before: PlainValue;
  after: PlainValue | undefined;
}

/** Windows base their next edit on one of the most recent values. */
const MOST_VALUES = 50;

export type PlanningEdits = ReturnType<typeof createPlanningEdits>;

export function createPlanningEdits(planning: Y.Map<unknown>) {
  /** The recent versions of each field. The keys are the ids that Yjs assigned to them. */
  const known = new Map<string, Map<string, Version>>();
  const versionsOf = (key: string): ReadonlyMap<string, Version> => known.get(key) ?? new Map();
  let lastNumber = 0;
  let waiting: PlanningEdit[] = [];
  for (const key of planning.keys()) noteValue(key);

  function noteValue(key: string): void {
    const item = planning._map.get(key);
    if (!item || item.deleted || versionsOf(key).has(idOf(item.lastId))) return;
    lastNumber += 1;
    remember(key, item, { value: contentOf(item), number: lastNumber, seen: lastNumber, isFromWindow: false });
  }

  function remember(key: string, item: Y.Item, version: Version): void {
    const versions = [...versionsOf(key)].slice(1 - MOST_VALUES);
    known.set(key, new Map(versions).set(idOf(item.lastId), version));
  }

  return {
    /** Call this for every changed field, whoever has changed it. */
    noteValue,

    /** Adds what the window has written in the transaction. Returns false if it didn't change this field. */
    add(key: string, transaction: Y.Transaction): boolean {
      const versions = versionsOf(key);
      const latest = [...versions.values()].at(-1);
      if (planning._map.get(key)?.deleted) {
        waiting.push({ key, before: latest?.value ?? [], after: undefined });
        return true;
      }
      const item = writtenItem(planning, key, transaction);
      if (!item) return false;
      const baseId = latestOf(planning.doc, item, new Set(versions.keys()));
      // Without the base, this would also undo what others have changed since. The window merges such an edit itself.
      if (baseId === null && item !== planning._map.get(key)) return false;
      const base = (baseId === null ? null : versions.get(baseId)) ?? latest;
      const after = contentOf(item);
      const missed = [...versions.values()].filter((one) => !one.isFromWindow && one.number > (base?.seen ?? 0));
      // The window merges its edits with those of others. What it takes over from them is not an edit.
      const own = base?.value ?? [];
      const merged = missed.findLast(({ value }) => withTakenOver(own, after, value) !== own);
      const before = merged ? withTakenOver(own, after, merged.value) : own;
      waiting.push({ key, before, after });
      lastNumber += 1;
      const seen = merged?.number ?? base?.seen ?? 0;
      remember(key, item, { value: after, number: lastNumber, seen, isFromWindow: true });
      return true;
    },

    /** Removes the edits of a field and returns the project's value with these edits. */
    applyTo(key: string, stored: unknown): unknown {
      const edits = waiting.filter((edit) => edit.key === key);
      waiting = waiting.filter((edit) => edit.key !== key);
      return edits.reduce(applyEdit, stored as PlainValue | undefined);
    },
  };
}

/** Yjs may have kept a simultaneous value of somebody else. Then the window's value is to the left of it. */
function writtenItem(planning: Y.Map<unknown>, key: string, { beforeState }: Y.Transaction): Y.Item | null {
  let item = planning._map.get(key) ?? null;
  while (item && item.id.clock < (beforeState.get(item.id.client) ?? 0)) item = item.left;
  return item && !(item.content instanceof Y.ContentDeleted) ? item : null;
}

function applyEdit(stored: PlainValue | undefined, { key, before, after }: PlanningEdit): PlainValue | undefined {
  const isList = PLANNING_LISTS.some((list) => list === key);
  if (!isList && isSameValue(before, after ?? null)) return stored;
  // If both changed the same field of an entry, the last argument wins. The edit is newer than what is stored.
  return isList ? mergePlanningLists(before, stored ?? [], after ?? []) : after;
}

function contentOf(item: Y.Item): PlainValue {
  return (item.content.getContent().at(-1) as PlainValue | undefined) ?? null;
}
