/** Reads and writes the lists of the schedule in a shared document, together with the versions of their entries. */
import * as Y from 'yjs';
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { PLANNING_LISTS, type PlanningListKey, versionsKeyOf } from '../content/planningFields.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { itemsOf, type PlanningItem } from './mergePlanning.ts';
import { type EntryVersions, editPlanningList, joinPlanningLists, type VersionedList } from './planningVersions.ts';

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
  const stored = readPlanningLists(planning);
  const lists = stored.filter(([key]) => keys.includes(key));
  const followers = followersOf(Object.fromEntries(stored.map(([key, { entries }]) => [key, entries])), edited);
  writePlanningLists(
    planning,
    lists.map(([key, before]) => [key, editPlanningList(before, edited[key] ?? [], writer, followers)]),
  );
  for (const key of keys) {
    if (lists.some(([list]) => list === key)) continue;
    if (edited[key] === undefined) planning.delete(key);
    else planning.set(key, edited[key]);
  }
}

/** Returns the tasks that follow another one because the edit has moved that one or linked the two. */
function followersOf(before: PlainRecord, after: PlainRecord): ReadonlySet<string> {
  const [tasks = [], links = []] = [after.ganttTasks, after.ganttLinks].map((list) => itemsOf(list ?? []));
  const [tasksBefore, linksBefore] = [before.ganttTasks, before.ganttLinks].map(
    (list) => new Map(itemsOf(list ?? []).map((item) => [String(item.id), item])),
  );
  const isMoved = ({ id, start, duration }: PlanningItem) => {
    const task = tasksBefore?.get(String(id));
    return start !== task?.start || duration !== task?.duration;
  };
  const moved = new Set(tasks.filter(isMoved).map(({ id }) => String(id)));
  const groupOf = movedGroups(tasks, tasksBefore);
  const isActive = ({ id, source, target }: PlanningItem) => {
    if (!linksBefore?.has(String(id))) return true;
    const group = groupOf.get(String(source));
    return moved.has(String(source)) && (!group || group !== groupOf.get(String(target)));
  };
  const active = links.filter(isActive);
  const followers = new Set(active.map(({ target }) => String(target)));
  // A group moves together with its tasks, which come after it in the list.
  for (const { id, parent } of tasks) if (followers.has(String(parent))) followers.add(String(id));
  return followers;
}

/**
 * Returns the outermost group with which each task was moved. The own start of a group only changes if the whole group is
 * moved. Its tasks don't follow each other then: otherwise, one that a colleague has moved before would stay behind.
 */
function movedGroups(tasks: readonly PlanningItem[], before: ReadonlyMap<string, PlanningItem> | undefined) {
  const groups = new Map<string, string>();
  for (const { id, parent, ownStart } of tasks) {
    const known = before?.get(String(id))?.ownStart;
    const group = groups.get(String(parent)) ?? (known && ownStart && known !== ownStart ? String(id) : undefined);
    if (group) groups.set(String(id), group);
  }
  return groups;
}

/** Assigns versions to unsynced edits of an older version of the program. Otherwise, the server's entries would win. */
export function versionUnsyncedLists(planning: Planning, stored: PlainRecord): void {
  const lists = readPlanningLists(planning).filter(([, { versions }]) => !versions);
  const edited = lists.filter(([key, { entries }]) => !isSameValue(entries, stored[key] ?? []));
  const writer = planning.doc?.clientID ?? 0;
  writePlanningLists(
    planning,
    edited.map(([key, { entries }]) => [
      key,
      editPlanningList({ entries: stored[key] ?? [], versions: null }, entries, writer),
    ]),
  );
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
    versions: isPlainRecord(versions) ? (versions as EntryVersions) : null,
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
