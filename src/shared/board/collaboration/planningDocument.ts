/** Reads and writes the lists of the schedule in a shared document, together with the versions of their entries. */
import * as Y from 'yjs';
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { PLANNING_LISTS, type PlanningListKey, versionsKeyOf } from '../content/planningFields.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { editPlanningList, joinPlanningLists, type VersionedList } from './planningVersions.ts';

type Planning = Y.Map<unknown>;
export type PlanningLists = readonly (readonly [key: PlanningListKey, list: VersionedList])[];

export function readPlanningLists(planning: Planning): PlanningLists {
  return PLANNING_LISTS.map((key) => [key, listOf(planning.get(key), planning.get(versionsKeyOf(key)))]);
}

/** Writes the lists that have changed, and returns their names. Must be called inside a transaction. */
export function writePlanningLists(planning: Planning, lists: PlanningLists): string[] {
  const stored = new Map(readPlanningLists(planning));
  const changed = lists.filter(([key, list]) => !isSameValue(list, stored.get(key)));
  for (const [key, { entries, versions }] of changed) {
    // Always write both: of two simultaneous changes, Yjs must keep the list and the versions of the same one.
    planning.set(versionsKeyOf(key), versions);
    planning.set(key, entries);
  }
  return changed.map(([key]) => key);
}

/** Writes the planning fields that the user has changed. Must be called inside a transaction. */
export function writePlanningEdit(planning: Planning, keys: readonly string[], edited: PlainRecord): void {
  const writer = planning.doc?.clientID ?? 0;
  const lists = readPlanningLists(planning).filter(([key]) => keys.includes(key));
  writePlanningLists(
    planning,
    lists.map(([key, before]) => [key, editPlanningList(before, edited[key] ?? [], writer)]),
  );
  for (const key of keys) {
    if (lists.some(([list]) => list === key)) continue;
    if (edited[key] === undefined) planning.delete(key);
    else planning.set(key, edited[key]);
  }
}

/**
 * Returns the lists with everything that the transaction has replaced. Yjs keeps only one of two simultaneous lists. Call
 * this before the transaction ends, because Yjs then deletes the replaced ones.
 */
export function joinReplacedLists(planning: Planning, before: PlanningLists, { beforeState }: Y.Transaction) {
  const known = new Map(before);
  return readPlanningLists(planning).map(([key, current]) => {
    const replaced: VersionedList[] = [];
    let item = planning._map.get(key) ?? null;
    const isNew = ({ id }: Y.Item) => id.clock >= (beforeState.get(id.client) ?? 0);
    if (!item || !isNew(item)) return [key, current] as const;
    for (item = item.left; item && isNew(item); item = item.left) {
      // The versions were written immediately before the list.
      const versions = item.id.clock > 0 ? itemAt(planning, item.id.client, item.id.clock - 1) : null;
      if (versions?.parentSub === versionsKeyOf(key)) replaced.push(listOf(contentOf(item), contentOf(versions)));
    }
    return [key, [known.get(key) ?? current, ...replaced].reduce(joinPlanningLists, current)] as const;
  });
}

function listOf(entries: unknown, versions: unknown): VersionedList {
  return {
    entries: Array.isArray(entries) ? (entries as PlainValue) : [],
    versions: isPlainRecord(versions) ? (versions as PlainRecord) : null,
  };
}

function itemAt({ doc }: Planning, client: number, clock: number): Y.Item | null {
  const item: unknown = doc && Y.getItem(doc.store, Y.createID(client, clock));
  return item instanceof Y.Item ? item : null;
}

/** The content of an item that the server has already deleted is missing. */
function contentOf({ content }: Y.Item): unknown {
  return content instanceof Y.ContentAny ? content.arr.at(-1) : null;
}
