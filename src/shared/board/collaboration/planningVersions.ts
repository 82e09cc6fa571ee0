/**
 * Merges the lists of the schedule. A project and each of its boards store a copy, and a copy can arrive late, twice or
 * after a newer one. Comparing values can't tell an old value from a new edit. Therefore every field of an entry has a
 * version, and the newest one wins. The result is the same in whatever order the copies arrive.
 */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { changedItemFields, itemsOf, type PlanningItem, START_FIELDS, withCalculatedEnd } from './mergePlanning.ts';

/** Versions are ordered as text. Entries from before the first edit have the version "". */
type Version = string;

interface LiveEntry {
  /** Entries are sorted by this number. */
  place: number;
  moved: Version;
  /** The versions of the fields. "" stands for all fields that aren't listed. */
  fields: Readonly<Record<string, Version>>;
}

interface DeletedEntry {
  /** The newest version that was deleted. A newer edit by somebody else restores the entry. */
  deleted: Version;
}

export type EntryVersions = Readonly<Record<string, LiveEntry | DeletedEntry>>;

export interface VersionedList {
  entries: PlainValue;
  /** Null if nobody has edited the list since versions exist. */
  versions: EntryVersions | null;
}

interface Entry {
  item: PlanningItem;
  live: LiveEntry;
}

const COUNT_LENGTH = 4;

/** Where neither version is newer, the first list wins. */
export function joinPlanningLists(first: VersionedList, second: VersionedList): VersionedList {
  if (isSameValue(first, second) || !(first.versions || second.versions)) return first;
  const [a, b] = [readEntries(first), readEntries(second)];
  const versions: Record<string, LiveEntry | DeletedEntry> = {};
  const joined: Entry[] = [];
  for (const id of new Set([...a.live.keys(), ...b.live.keys(), ...a.deleted.keys(), ...b.deleted.keys()])) {
    const [own, other] = [a.live.get(id), b.live.get(id)];
    const entry = own && other ? joinEntries(own, other) : (own ?? other);
    const deleted = latestOf([a.deleted.get(id), b.deleted.get(id)]);
    const newest = entry ? latestOf(Object.values(entry.live.fields)) : undefined;
    if (entry && (newest ?? '') > (deleted ?? '')) joined.push(entry);
    else if (deleted !== undefined) versions[id] = { deleted };
    // An entry without versions is from an older program. It exists if the first list has it.
    else if (own && entry) joined.push(entry);
  }
  joined.sort(comparePlaces);
  for (const { item, live } of joined) versions[String(item.id)] = live;
  return { entries: joined.map(({ item }) => item), versions };
}

/**
 * Returns the edited list. `writer` must be unique among the people who are editing. `followers` are the ids of the tasks
 * that the schedule has moved after another task.
 */
export function editPlanningList(
  before: VersionedList,
  entries: PlainValue,
  writer: number,
  followers: ReadonlySet<string> = new Set(),
): VersionedList {
  const { live, deleted } = readEntries(before);
  const version = nextVersion([...live.values()], [...deleted.values()], writer);
  const next = new Map(itemsOf(entries).map((item) => [String(item.id), item]));
  const versions: Record<string, LiveEntry | DeletedEntry> = {};
  for (const [id, removed] of deleted) versions[id] = { deleted: removed };
  for (const [id, entry] of live) versions[id] = { deleted: latestOf(Object.values(entry.live.fields)) ?? '' };
  const places = newPlaces([...next.keys()], live);
  for (const [id, item] of next) {
    // An older version of the program has added an entry without a version.
    const isUnknown = before.versions !== null && !Object.hasOwn(before.versions, id);
    const known = isUnknown ? undefined : live.get(id);
    const place = places.get(id) ?? 0;
    const moved = known?.live.place === place ? known.live.moved : version;
    const changed = known ? changedItemFields(known.item, item) : [''];
    const fields = { ...known?.live.fields, ...Object.fromEntries(changed.map((field) => [field, version])) };
    if (known && followers.has(id) && changed.includes('start') && !changed.includes('duration')) {
      const followed = followingVersion(versionOf(known.live, 'start'), String(item.start));
      for (const field of START_FIELDS) if (changed.includes(field)) fields[field] = followed;
    }
    versions[id] = { place, moved, fields };
  }
  return { entries, versions };
}

function joinEntries(own: Entry, other: Entry): Entry {
  const [mine, theirs] = [own.live, other.live];
  const all = latestOf([mine.fields[''], theirs.fields['']]);
  const item: PlainRecord = { ...own.item };
  const fields: Record<string, Version> = all === undefined ? {} : { '': all };
  const names = Object.keys({ ...own.item, ...other.item, ...mine.fields, ...theirs.fields }).filter(Boolean);
  for (const name of names) {
    const [before, after] = [versionOf(mine, name), versionOf(theirs, name)];
    const value = other.item[name];
    if (after > before && value === undefined) delete item[name];
    else if (after > before && value !== undefined) item[name] = value;
    const newest = latestOf([before, after]) ?? '';
    if (newest > (all ?? '')) fields[name] = newest;
  }
  const { place, moved } = theirs.moved > mine.moved ? theirs : mine;
  const live = { place, moved, fields };
  const joined = { ...item, id: own.item.id };
  const isSameEdit = versionOf(live, 'start') === versionOf(live, 'duration');
  return { item: isSameEdit ? joined : withCalculatedEnd(joined), live };
}

/** Older versions of the program change the entries, but not their versions, so both are compared here. */
function readEntries({ entries, versions: stored }: VersionedList) {
  // Somebody else has written the versions. Comparing invalid ones can throw an error, which would block all updates.
  const versions = Object.fromEntries(Object.entries(stored ?? {}).filter(([, entry]) => isValid(entry)));
  const live = new Map<string, Entry>();
  const deleted = new Map<string, Version>();
  let last = -1;
  for (const item of itemsOf(entries)) {
    const id = String(item.id);
    const known = Object.hasOwn(versions, id) ? versions[id] : undefined;
    // An older version of the program can have restored a deleted entry.
    const fields: Record<string, Version> = known && !isLive(known) ? { '': `${known.deleted}+` } : {};
    const entry = isLive(known) ? known : { place: last + 1, moved: '', fields };
    last = entry.place;
    live.set(id, { item, live: entry });
  }
  for (const [id, entry] of Object.entries(versions)) {
    if (live.has(id)) continue;
    deleted.set(id, isLive(entry) ? (latestOf(Object.values(entry.fields)) ?? '') : entry.deleted);
  }
  return { live, deleted };
}

/** Keeps the places of entries that haven't been moved. */
function newPlaces(ids: readonly string[], live: ReadonlyMap<string, Entry>): Map<string, number> {
  const places = new Map<string, number>();
  let [last, lastId] = [Number.NEGATIVE_INFINITY, ''];
  const placeOf = (id: string) => live.get(id)?.live.place ?? Number.NaN;
  const isInOrder = (id: string) => placeOf(id) > last || (placeOf(id) === last && id > lastId);
  for (const [index, id] of ids.entries()) {
    const following = ids.slice(index).find(isInOrder);
    const end = following === undefined ? undefined : placeOf(following);
    last = following === id && end !== undefined ? end : placeBetween(last, end);
    lastId = id;
    places.set(id, last);
  }
  return places;
}

function placeBetween(last: number, next: number | undefined): number {
  if (!Number.isFinite(last)) return next === undefined ? 0 : next - 1;
  const middle = (last + (next ?? last + 2)) / 2;
  // Two neighbors can be too close for a number between them. Then the following entries move, too.
  return middle > last && middle !== next ? middle : last + 1;
}

function comparePlaces(first: Entry, second: Entry): number {
  const order = first.live.place - second.live.place;
  return order || (String(first.item.id) < String(second.item.id) ? -1 : 1);
}

/** Newer than all known versions, even if the clock of this computer is slow. */
function nextVersion(live: readonly Entry[], deleted: readonly Version[], writer: number): Version {
  const known = [...live.flatMap((entry) => [entry.live.moved, ...Object.values(entry.live.fields)]), ...deleted];
  const [newest = ''] = (latestOf(known) ?? '').split('-');
  const time = Math.max(Date.now(), (Number.parseInt(newest, 36) || 0) + 1);
  return `${time.toString(36).padStart(9, '0')}-${writer.toString(36)}`;
}

/**
 * Returns the version of a start that nobody has chosen. It is newer than the known version, but older than any start that
 * somebody else chooses at the same time. If two people move the task like this, the later day wins, because it suits both.
 */
function followingVersion(known: Version, day: string): Version {
  const [chosen = '', followed = ''] = known.split('+');
  const withCount = (count: number) => `${chosen}+${count.toString(36).padStart(COUNT_LENGTH, '0')}${day}`;
  const count = Number.parseInt(followed.slice(0, COUNT_LENGTH), 36) || 0;
  // An earlier day needs a higher count. Otherwise, an older copy of the list would bring the later day back.
  return withCount(count) > known ? withCount(count) : withCount(count + 1);
}

function versionOf({ fields }: LiveEntry, name: string): Version {
  return (Object.hasOwn(fields, name) ? fields[name] : fields['']) ?? '';
}

function latestOf(versions: readonly (Version | undefined)[]): Version | undefined {
  return versions.reduce(
    (latest, version) => ((version ?? '') > (latest ?? '') ? version : (latest ?? version)),
    undefined,
  );
}

function isValid(entry: LiveEntry | DeletedEntry): boolean {
  if (!isLive(entry)) return isPlainRecord(entry) && typeof entry.deleted === 'string';
  const { place, moved, fields } = entry;
  if (!Number.isFinite(place) || !isPlainRecord(fields)) return false;
  return [moved, ...Object.values(fields)].every((version) => typeof version === 'string');
}

function isLive(entry: LiveEntry | DeletedEntry | undefined): entry is LiveEntry {
  return isPlainRecord(entry) && 'fields' in entry;
}
