/*
 * These tests check how the difference between two record lists becomes a small set of writes. A
 * diff yields upserts, patches and deletions, which are then reduced against the stored records
 * and turned into paths. The selection is tested separately, because it isn't part of the stored
 * data.
 */
import { expect, it } from 'vitest';
import { node } from '../testBoards.ts';
import {
  type ChangeSet,
  carryNodeSelection,
  collectChangePaths,
  diffCollectionList,
  reduceCollectionChange,
} from './changes.ts';

const current = [node('a', { data: { label: 'A', color: 'red' } }), node('b'), node('c')];

it('writes only changed fields, and whole records if a field was removed', () => {
  const next = [
    node('new'),
    node('a', { data: { label: 'A', color: 'blue' }, zIndex: 1 }),
    node('c', { data: {}, type: 'shapeNode' }),
    node('last'),
  ];
  // The last existing record in the new list is "c" at index 2. Only "new" at index 0 comes before
  // it and needs a place; "last" is simply added at the end.
  expect(diffCollectionList(current, next, 'node')).toEqual({
    ok: true,
    change: {
      upsert: [node('new'), node('last')],
      patches: [
        { id: 'a', patch: { data: { color: 'blue' }, zIndex: 1 } },
        { id: 'c', patch: { type: 'shapeNode' } },
      ],
      deleteIds: ['b'],
      placeAfter: new Map([['new', null]]),
    },
  });
  // The color is missing inside data, which a patch can't express, so the whole record is written.
  const shorter = [node('a', { data: { label: 'A' } }), ...current.slice(1)];
  expect(diffCollectionList(current, shorter, 'node')).toMatchObject({ change: { upsert: [shorter[0]], patches: [] } });
  const [a, b, c] = current;
  expect(diffCollectionList(current, [b!, a!, c!], 'node')).toEqual({ ok: false, reason: 'unsupported-node-reorder' });
});

it('omits values that the document already contains', () => {
  const stored = { label: 'node' as const, read: (id: string) => current.find((record) => record.id === id) ?? null };
  const change: ChangeSet = {
    upsert: [node('b'), node('x')],
    patches: [
      { id: 'a', patch: { data: { label: 'A', color: 'blue' }, type: 'textNode' } },
      { id: 'c', patch: { data: {} } },
    ],
    deleteIds: ['c', 'gone'],
  };
  const reduced = reduceCollectionChange(stored, change);
  // "b" is dropped although it is a different object, because its values are equal.
  expect(reduced).toEqual({
    upsert: [node('x')],
    patches: [{ id: 'a', patch: { data: { color: 'blue' } } }],
    deleteIds: ['c'],
  });
  expect(collectChangePaths({ nodes: reduced })).toEqual([
    ['nodes', 'x'],
    ['nodes', 'c'],
    ['nodes', 'a', 'data', 'color'],
  ]);
  // Deleting a missing record is ignored, but patching one throws, even with an empty patch.
  expect(() => reduceCollectionChange(stored, { ...change, patches: [{ id: 'gone', patch: {} }] })).toThrow(
    'missing-node-patch-target',
  );
});

it('transfers the selection and returns the same list if there is none', () => {
  expect(carryNodeSelection(current, [node('gone', { selected: true })])).toBe(current);
  // The previous list alone decides: "b" loses the field entirely instead of getting false.
  const carried = carryNodeSelection([node('a'), node('b', { selected: true })], [node('a', { selected: true })]);
  expect(carried).toEqual([node('a', { selected: true }), node('b')]);
});
