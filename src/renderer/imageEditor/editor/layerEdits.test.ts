/*
 * Checks the pure edits of the layer list against one small nested document, whose active layer
 * `c` sits inside a group. The tests can share that document because each edit returns a new one
 * instead of changing it. Structural results are flattened to a short string by `order` and
 * compared as text, while positions and the active layer are checked directly.
 */
import { expect, test } from 'vitest';
import type { ImageDocument, ImageLayer } from '../../../shared/imageEditor/imageDocument.ts';
import {
  addResultAbove,
  groupLayers,
  layerBelowResult,
  moveLayers,
  removeLayers,
  resizeCanvas,
  shiftLayers,
  ungroupLayer,
} from './layerEdits.ts';

const common = { name: '', visible: true, opacity: 1, blend: 'normal' } as const;
/**
 * Every raster starts at (10, 20), so the expected coordinates in the shift and resize tests are
 * offsets from that point.
 */
const raster = (id: string): ImageLayer => ({
  ...common,
  id,
  type: 'raster',
  x: 10,
  y: 20,
  width: 5,
  height: 5,
  pixels: null,
});
const group = (id: string, ...children: ImageLayer[]): ImageLayer => ({
  ...common,
  id,
  type: 'group',
  children,
  collapsed: false,
});

/** From bottom to top: a, a group with b and c, and d. */
const doc: ImageDocument = {
  docId: 'doc',
  width: 100,
  height: 50,
  activeLayerId: 'c',
  foreground: '#000000',
  background: '#ffffff',
  layers: [raster('a'), group('g', raster('b'), raster('c')), raster('d')],
};

/**
 * Writes siblings from bottom to top, with the children of a group in parentheses after its id.
 */
const order = (layers: readonly ImageLayer[]): string =>
  layers.map((layer) => (layer.type === 'group' ? `${layer.id}(${order(layer.children)})` : layer.id)).join(' ');

// An index counts the siblings before the move. Moving `a` to index 2 passes `a` itself, so the
// target becomes 1, between `g` and `d`. The ids `d`, `a` still arrive as `a d`, because the order
// comes from the document and not from the set.
test.each([
  ['down, past its neighbors', ['d'], { parentId: null, index: 0 }, 'd a g(b c)'],
  ['up, where its own place no longer counts', ['a'], { parentId: null, index: 2 }, 'g(b c) a d'],
  ['into a group', ['d', 'a'], { parentId: 'g', index: 1 }, 'g(b a d c)'],
  ['out of a group', ['b'], { parentId: null, index: 3 }, 'a g(c) d b'],
  ['within a group', ['b'], { parentId: 'g', index: 2 }, 'a g(c b) d'],
  ['a group into itself, which is impossible', ['g'], { parentId: 'g', index: 0 }, 'a g(b c) d'],
])('moves layers %s', (_, ids, place, expected) => {
  expect(order(moveLayers(doc, new Set(ids), place).layers)).toBe(expected);
});

test('puts a new group in the place of its topmost layer, and restores the layers after ungrouping', () => {
  const grouped = groupLayers(doc, new Set(['a', 'd']), { id: 'n', name: 'New' });
  // The place of `d` is index 2, but `a` below it leaves as well, so the group lands at index 1.
  expect(order(grouped.layers)).toBe('g(b c) n(a d)');
  // Ungrouping puts the children where the group was, so `a` does not return to the bottom.
  expect(order(ungroupLayer(grouped, 'n').layers)).toBe('g(b c) a d');
});

test('activates an AI result unless the user has continued on another layer', () => {
  expect(addResultAbove(doc, 'c', raster('result'), 'a').activeLayerId).toBe('result');
  // The result of the whole picture is above all layers, and would hide the next brush stroke on the old one.
  expect(addResultAbove(doc, 'd', raster('result'), 'c').activeLayerId).toBe('result');
  // The active layer `c` is neither the layer below the result nor the one active at the start, so
  // it stays active.
  const elsewhere = addResultAbove(doc, 'd', raster('result'), 'a');
  expect([order(elsewhere.layers), elsewhere.activeLayerId]).toEqual(['a g(b c) d result', 'c']);
});

test.each([
  ['above its source', 'photo', 'photo'],
  ['below a text that was added while waiting, and above an earlier result', null, 'earlier'],
  ['below that text if its source was deleted', 'deleted', 'earlier'],
])('adds an AI result %s', (_, sourceId, expected) => {
  // A raster layer with an `origin` counts as an earlier result.
  const earlier = { ...raster('earlier'), origin: { tool: 'enhance', jobId: 'job' } } as ImageLayer;
  const layers = [raster('photo'), raster('logo'), earlier, raster('text')];
  expect(layerBelowResult({ ...doc, layers }, { sourceId, sentIds: ['photo', 'logo'] })).toBe(expected);
  // Merged layers would hide the result.
  expect(layerBelowResult({ ...doc, layers }, { sourceId: null, sentIds: ['photo', 'merged'] })).toBeNull();
});

test('activates the next layer below after a deletion', () => {
  expect(removeLayers(doc, new Set(['c'])).activeLayerId).toBe('b');
  // The active `c` is deleted along with its group, though its own id is not in the set.
  expect(removeLayers(doc, new Set(['g', 'd'])).activeLayerId).toBe('a');
  expect(removeLayers(doc, new Set(['a', 'g', 'd'])).activeLayerId).toBeNull();
});

test('moves a layer inside a selected group only once', () => {
  const moved = shiftLayers(doc, new Set(['g', 'b']), { x: 1, y: 2 });
  expect(moved.layers[1]).toMatchObject({
    children: [
      { id: 'b', x: 11, y: 22 },
      { x: 11, y: 22 },
    ],
  });
  // Layers that are not moved keep their identity, not just equal values.
  expect(moved.layers[0]).toBe(doc.layers[0]);
});

test('enlarges the canvas on the sides opposite to the anchor', () => {
  // The height grows by 20 with the bottom edge fixed, so y goes from 20 to 40. The left edge is
  // fixed, so x stays 10.
  const grown = resizeCanvas(doc, { width: 120, height: 70 }, { x: 0, y: 1 });
  expect(grown).toMatchObject({ width: 120, height: 70, layers: [{ x: 10, y: 40 }, {}, {}] });
});
