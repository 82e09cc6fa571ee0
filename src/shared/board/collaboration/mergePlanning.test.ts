/*
 * Runs a table of cases through mergePlanningLists, each with a base, two changed lists and the
 * expected result. Every result is then merged again in place of the other person's list, which
 * must leave it unchanged. Clients that receive a merged list can thus repeat the merge without
 * adding or moving entries.
 */
import { expect, test } from 'vitest';
import type { PlainRecord } from '../model.ts';
import { mergePlanningLists } from './mergePlanning.ts';

const item = (id: string, more: PlainRecord = {}) => ({ id, text: id, ...more });
const [a, b, c, d] = [item('a'), item('b'), item('c'), item('d')];

// In the row with a changed order, `mine` moved c to the front, so its order leads. The new d
// follows b in `theirs` and is inserted after b, which gives c, a, b, d.
test.each([
  [
    'edits of different tasks',
    [a, b],
    [item('a', { text: 'mine' }), b],
    [a, item('b', { text: 'theirs' })],
    [item('a', { text: 'mine' }), item('b', { text: 'theirs' })],
  ],
  [
    'edits of different fields of a task',
    [a],
    [item('a', { color: 'red' })],
    [item('a', { text: 'theirs' })],
    [item('a', { text: 'theirs', color: 'red' })],
  ],
  [
    'edits of the same field',
    [a],
    [item('a', { text: 'mine' })],
    [item('a', { text: 'theirs' })],
    [item('a', { text: 'theirs' })],
  ],
  ['new tasks of both people', [a, b], [a, c, b], [a, b, d], [a, c, b, d]],
  ['a deleted task', [a, b], [a], [item('a', { text: 'theirs' }), b], [item('a', { text: 'theirs' })]],
  [
    'a task that one person deleted and the other changed',
    [a, b],
    [a],
    [a, item('b', { text: 'theirs' })],
    [a, item('b', { text: 'theirs' })],
  ],
  ['a changed order and a new task', [a, b, c], [c, a, b], [a, b, d, c], [c, a, b, d]],
  ['a first list', [], [a], [b], [a, b]],
  [
    'an older list with numbers as ids',
    [{ id: 1 }, { id: 2 }, { id: 3 }],
    [item('1'), { id: 2 }, { id: 3 }],
    [{ id: 1 }, item('2'), { id: 3 }],
    [item('1'), item('2'), { id: 3 }],
  ],
])('merges %s', (_case, base, mine, theirs, expected) => {
  const merged = mergePlanningLists(base, mine, theirs);
  expect(merged).toEqual(expected);
  // Merging the result again must change nothing.
  expect(mergePlanningLists(base, mine, merged)).toEqual(merged);
});
