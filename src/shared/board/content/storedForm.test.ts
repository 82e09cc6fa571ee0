/*
 * These tests check that board content is cleaned, repaired and compared correctly on its way to
 * storage. Raw canvas values go through the normalizers and the repair step, and the results are
 * compared with the exact stored form. The same save form then decides whether an autosave is
 * needed, so canvas state and key order must not count as changes. The last cases cover the checks
 * for plain and frozen data on which the copies rely.
 */
import { expect, it, vi } from 'vitest';
import { edge, node } from '../testBoards.ts';
import { hasBoardBodyChanged, textFingerprint } from './fingerprint.ts';
import { cloneBoardValue, isDeepFrozenPlainValue, isFrozenExactRecord, isPlainDataValue } from './plainValues.ts';
import {
  hasBoardContent,
  normalizeBoardNode,
  stripNodeCanvasState,
  toBoardBodySaveForm,
  toBoardContent,
} from './storedForm.ts';

/**
 * The invalid values take different paths: the NaN coordinate becomes 0, the function and the
 * infinite size disappear from the record, and the undefined list item becomes null so that later
 * items keep their index.
 */
const live = {
  id: 'n',
  type: 'textNode',
  position: { x: 1, y: Number.NaN },
  selected: true,
  measured: { width: 9, height: 9 },
  style: { width: 9 },
  data: { label: 'a', isFocused: true, onChange: () => {}, size: Number.POSITIVE_INFINITY, list: [undefined, -0] },
};

it('removes the canvas state from a node before it is stored', () => {
  const stored = normalizeBoardNode(live);
  expect(stored).toEqual({
    id: 'n',
    type: 'textNode',
    position: { x: 1, y: 0 },
    style: { width: 9 },
    data: { label: 'a', list: [null, 0] },
  });
  // The check is for identity, not equality, because comparing unchanged nodes is only fast if
  // they stay the same objects.
  expect(normalizeBoardNode(stored)).toBe(stored);
  expect(stripNodeCanvasState({ id: 'n', selected: true })).toEqual({ id: 'n' });
});

it('repairs content that would be invalid in a shared document', () => {
  const content = toBoardContent({
    nodes: [
      node('a', { parentId: 'gone' }),
      node('a', { type: 'shapeNode' }),
      node('ring1', { parentId: 'ring2' }),
      node('ring2', { parentId: 'ring1' }),
      null,
    ],
    edges: [edge('e', 'a', 'gone'), edge('f', 'a', 'ring1')],
    planning: 'none',
  });
  // The first "a" wins over the later shapeNode and loses its missing parent. The cycle is cut at
  // ring1 only, so ring2 keeps its parent. The null entry has no id and is dropped.
  expect(content.nodes).toEqual([node('a'), node('ring1'), node('ring2', { parentId: 'ring1' })]);
  expect(content.edges).toEqual([edge('f', 'a', 'ring1')]);
  expect(content.planning).toEqual({});
});

it('removes records that would throw an error when they are converted to text', () => {
  // JSON.parse is needed here: it creates "__proto__" as an ordinary key, whereas an object
  // literal would set the prototype.
  const { data } = normalizeBoardNode(
    JSON.parse('{"data": {"url": {"toString": 1, "valueOf": 1, "__proto__": null}}}'),
  );
  expect(String(data.url)).toBe('[object Object]');
});

it('detects changes of the content only', () => {
  const storedBoard = { id: 'b', nodes: [{ data: { b: 1, a: 2 }, id: 'n', type: 't', position: { x: 0, y: 0 } }] };
  const changed = (nodes: unknown, stored: object = storedBoard) =>
    hasBoardBodyChanged({ boardId: 'b', storedBoard: stored as never, nodes });
  expect(changed([{ id: 'n', type: 't', position: { x: 0, y: 0 }, data: { a: 2, b: 1 }, selected: true }])).toBe(false);
  expect(changed([{ id: 'n', type: 't', position: { x: 1, y: 0 }, data: { a: 2, b: 1 } }])).toBe(true);
  expect(changed([node('x')], { ...storedBoard, bodyLoaded: false })).toBe(false);
  expect(changed([node('x')], { id: 'b', name: 'metadata' })).toBe(false);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The getter must be enumerable, otherwise Object.entries would skip it and nothing would throw.
  const unreadable = Object.defineProperty({ id: 'n' }, 'data', {
    enumerable: true,
    get: () => {
      throw new Error('gone');
    },
  });
  expect(changed([unreadable])).toBe(true);
  expect(warn).toHaveBeenCalledWith('[board:autosave] change fingerprint failed; saving defensively:', 'gone');
  warn.mockRestore();
});

it('adds default values for missing fields', () => {
  expect(toBoardBodySaveForm({ flowStrokes: null })).toEqual({
    nodes: [],
    edges: [],
    drawStrokesMap: {},
    flowStrokes: [],
    globalReferences: [],
    objectAnalysis: {},
  });
  expect(textFingerprint('')).toMatch(/^[0-9a-f]{28}$/);
  expect([{}, { planning: { ganttTasks: [] } }, { planning: { ganttTasks: [{}] } }].map(hasBoardContent)).toEqual([
    false,
    false,
    true,
  ]);
});

it('distinguishes plain data from other objects', () => {
  const shared = { a: 1 };
  const ring: unknown[] = [];
  ring.push(ring);
  expect([{ x: shared, y: shared, z: undefined }, [1, 'a', null]].every(isPlainDataValue)).toBe(true);
  expect(
    [
      {
        get a() {
          return 1;
        },
      },
      new Date(),
      ring,
      { f: () => {} },
      { n: 1n },
    ].some(isPlainDataValue),
  ).toBe(false);
  expect(isDeepFrozenPlainValue(cloneBoardValue({ a: [shared] }))).toBe(true);
  // Freezing is shallow, so the inner list is still changeable and the check must fail.
  expect(isDeepFrozenPlainValue(Object.freeze({ a: [] }))).toBe(false);
  expect(isFrozenExactRecord(Object.freeze({ a: 1, b: 2 }), ['b', 'a'])).toBe(true);
  expect(isFrozenExactRecord(Object.freeze({ a: 1, b: 2 }), ['a'])).toBe(false);
  expect(isFrozenExactRecord({ a: 1 }, ['a'])).toBe(false);
});
