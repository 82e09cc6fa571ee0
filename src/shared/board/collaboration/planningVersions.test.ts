import { expect, it, test } from 'vitest';
import type { PlainRecord, PlainValue } from '../model.ts';
import { editPlanningList, joinPlanningLists, type VersionedList } from './planningVersions.ts';

const [a, b, c] = [
  { id: 'a', days: 1 },
  { id: 'b', days: 1 },
  { id: 'c', days: 1 },
] as const;
const stored: VersionedList = { entries: [a, b], versions: null };
const edited = (before: VersionedList, entries: PlainValue) => editPlanningList(before, entries, 1);

test.each<[string, PlainRecord[], PlainRecord[], PlainRecord[]]>([
  [
    'different tasks',
    [{ ...a, days: 2 }, b],
    [a, { ...b, days: 3 }],
    [
      { ...a, days: 2 },
      { ...b, days: 3 },
    ],
  ],
  [
    'the same task, of which the newer version wins',
    [{ ...a, color: 'red' }, b],
    [{ ...a, days: 2 }, b],
    [{ ...a, days: 2 }, b],
  ],
  ['two new tasks', [a, b, c], [a, b, { id: 'd' }], [a, b, c, { id: 'd' }]],
  ['a new task and a new order', [a, c, b], [b, a], [b, a, c]],
  ['a deleted and a new task', [b], [a, b, c], [b, c]],
  ['a deleted task that somebody else has edited', [b], [{ ...a, days: 2 }, b], [{ ...a, days: 2 }, b]],
])('joins simultaneous edits: %s', (_case, mine, theirs, expected) => {
  const [own, other] = [edited(stored, mine), editPlanningList(stored, theirs, 2)];
  const joined = joinPlanningLists(own, other);
  expect(joined.entries).toEqual(expected);
  expect(joinPlanningLists(other, own)).toEqual(joined);
  // Older copies that arrive again change nothing.
  for (const copy of [own, other, stored]) expect(joinPlanningLists(joined, copy)).toEqual(joined);
});

it('reads the versions of earlier releases, which had one for each field', () => {
  const versions = { a: { place: 0, moved: '', fields: { days: '2', color: '4' } }, b: { deleted: '1' } };
  const earlier: VersionedList = { entries: [{ ...a, days: 5 }], versions };
  const older = {
    entries: [a, b],
    versions: { a: { place: 0, moved: '', fields: { '': '3' } }, b: { place: 1, moved: '', fields: { '': '1' } } },
  };
  expect(joinPlanningLists(older, earlier).entries).toEqual(earlier.entries);
});

it('keeps the order when many tasks are added at the same place', () => {
  let list = stored;
  for (let count = 0; count < 60; count += 1) {
    const entries = (list.entries as PlainRecord[]).toSpliced(1, 0, { id: `task ${count}` });
    const next = edited(list, entries);
    expect(joinPlanningLists(list, next).entries).toEqual(entries);
    list = next;
  }
});

test.each<[string, PlainRecord]>([
  ['a live task', { place: 0, moved: '', fields: { '': { toString: 1, valueOf: 1 } } }],
  ['a task without fields', { place: 0, moved: '', fields: null }],
  ['a deleted task', { deleted: { toString: 1, valueOf: 1 } }],
])('ignores versions that cannot be compared: %s', (_case, version) => {
  const mine = edited(stored, [{ ...a, days: 2 }, b]);
  const theirs = { entries: [a, b], versions: { a: version } } as unknown as VersionedList;
  expect(joinPlanningLists(mine, theirs).entries).toEqual(mine.entries);
});
