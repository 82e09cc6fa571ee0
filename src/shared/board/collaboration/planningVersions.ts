/**
 * Merges the lists of the schedule. A project and each of its boards store a copy, and a copy can arrive late, twice or
 * after a newer one. Therefore every entry has a version, and the newest one wins. The result is the same in whatever order
 * the copies arrive.
 */
import { recordOf, textOf } from '../../records/looseValues.ts';
import { isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { itemsOf, type PlanningItem } from './mergePlanning.ts';

export interface VersionedList {
  entries: PlainValue;
  /**
   * By the ids of the entries: `place`, its version `moved`, and `fields` with the version of the entry. For a deleted entry,
   * the version that was `deleted`. Null if nobody has edited the list yet.
   */
  versions: PlainRecord | null;
}

interface Entry {
  item: PlanningItem;
  /** Versions are ordered as text. Entries from before the first edit have the version "". */
  version: string;
  /** Entries are sorted by this number. */
  place: number;
  moved: string;
}

/** Where neither version is newer, the first list wins. */
export function joinPlanningLists(first: VersionedList, second: VersionedList): VersionedList {
  if (isSameValue(first, second) || !(first.versions || second.versions)) return first;
  const [own, other] = [readList(first), readList(second)];
  const deleted = new Map(own.deleted);
  for (const [id, version] of other.deleted) if (version >= (deleted.get(id) ?? '')) deleted.set(id, version);
  const joined = [...new Set([...own.live.keys(), ...other.live.keys()])].flatMap((id): Entry[] => {
    const [mine, theirs] = [own.live.get(id) ?? other.live.get(id), other.live.get(id) ?? own.live.get(id)];
    if (!mine || !theirs) return [];
    const newest = theirs.version > mine.version ? theirs : mine;
    const { place, moved } = theirs.moved > mine.moved ? theirs : mine;
    // An edit that is newer than the deletion restores the entry.
    if (newest.version <= (deleted.get(id) ?? '') && deleted.has(id)) return [];
    deleted.delete(id);
    return [{ ...newest, place, moved }];
  });
  joined.sort((a, b) => a.place - b.place || (String(a.item.id) < String(b.item.id) ? -1 : 1));
  return { entries: joined.map(({ item }) => item), versions: versionsOf(joined, deleted) };
}

/** Returns the edited list. `writer` must be unique among the people who are editing. */
export function editPlanningList(before: VersionedList, entries: PlainValue, writer: number): VersionedList {
  const { live, deleted } = readList(before);
  const known = [...live.values()].flatMap(({ version, moved }) => [version, moved]);
  const version = nextVersion([...known, ...deleted.values()], writer);
  const edited = itemsOf(entries).map((item, place): Entry => {
    const entry = live.get(String(item.id));
    return {
      item,
      version: entry && isSameValue(entry.item, item) ? entry.version : version,
      place,
      moved: entry?.place === place ? entry.moved : version,
    };
  });
  for (const [id, entry] of live) deleted.set(id, entry.version);
  for (const { item } of edited) deleted.delete(String(item.id));
  return { entries, versions: versionsOf(edited, deleted) };
}

/** Somebody else may have written invalid versions. An error would block all updates. */
function readList({ entries, versions }: VersionedList) {
  const stored = new Map(Object.entries(versions ?? {}).map(([id, value]) => [id, recordOf(value)]));
  const versionOf = (id: string) => {
    const { fields, deleted } = stored.get(id) ?? {};
    // Earlier versions of the program store one for each field.
    return [deleted, ...Object.values(recordOf(fields))].map(textOf).toSorted().at(-1) ?? '';
  };
  const live = new Map(
    itemsOf(entries).map((item, index): [string, Entry] => {
      const id = String(item.id);
      const { place, moved } = stored.get(id) ?? {};
      const isPlaced = typeof place === 'number' && Number.isFinite(place);
      return [id, { item, version: versionOf(id), place: isPlaced ? place : index, moved: textOf(moved) }];
    }),
  );
  const deletedIds = [...stored.keys()].filter((id) => !live.has(id));
  return { live, deleted: new Map(deletedIds.map((id) => [id, versionOf(id)])) };
}

function versionsOf(live: readonly Entry[], deleted: ReadonlyMap<string, string>): PlainRecord {
  return Object.fromEntries([
    ...[...deleted].map(([id, version]) => [id, { deleted: version }]),
    ...live.map(({ item, version, place, moved }) => [String(item.id), { place, moved, fields: { '': version } }]),
  ]);
}

/** Newer than all known versions, even if the clock of this computer is slow. */
function nextVersion(known: readonly string[], writer: number): string {
  const newest = Number.parseInt(known.toSorted().at(-1) ?? '', 36) || 0;
  return `${Math.max(Date.now(), newest + 1)
    .toString(36)
    .padStart(9, '0')}-${writer.toString(36)}`;
}
