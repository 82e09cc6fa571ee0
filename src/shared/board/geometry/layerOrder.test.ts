/*
 * Runs `changeLayerOrder` on small boards of 10 by 10 squares and turns the returned layers back
 * into a drawing order, written as a string of ids from bottom to top. Fixed cases compare that
 * string or the returned map with an expected value. A property test then builds random boards and
 * compares the order of overlapping pairs before and after a single step.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { changeLayerOrder, type LayeredNode, type LayerMove } from './layerOrder.ts';

const square = (id: string, x: number, layer = 0): LayeredNode => ({
  id,
  layer,
  rect: { x, y: 0, width: 10, height: 10 },
});

/**
 * Nodes missing from the returned map keep their old layer. The sort is stable, so equal layers
 * stay in stored order, as when drawn. The ids are joined without a separator, so each must be a
 * single character.
 */
function orderAfter(nodes: readonly LayeredNode[], moved: readonly string[], move: LayerMove): string {
  const layers = changeLayerOrder(nodes, new Set(moved), move);
  return nodes
    .map((node) => ({ ...node, layer: layers.get(node.id) ?? node.layer }))
    .toSorted((first, second) => first.layer - second.layer)
    .map(({ id }) => id)
    .join('');
}

/**
 * All four overlap and share layer 0, so a single step passes exactly one neighbour.
 */
const pile = [square('a', 0), square('b', 1), square('c', 2), square('d', 3)];

it.each<[string, readonly string[], LayerMove, string]>([
  ['to the front', ['a'], 'front', 'bcda'],
  ['to the back', ['c'], 'back', 'cabd'],
  ['two to the front, in their order', ['c', 'a'], 'front', 'bdac'],
  ['one step up', ['a'], 'forward', 'bacd'],
  ['one step down', ['d'], 'backward', 'abdc'],
  ['two neighbours one step up', ['a', 'b'], 'forward', 'cabd'],
  ['the topmost node further up', ['d'], 'forward', 'abcd'],
])('moves %s', (_case, moved, move, order) => {
  expect(orderAfter(pile, moved, move)).toBe(order);
});

it('moves past an overlapping node only and keeps the layers of others', () => {
  // `x` is stored between `a` and `b` but touches neither, so `a` passes only `b`.
  const board = [square('a', 0), square('x', 100), square('b', 5), square('y', 200)];
  expect(changeLayerOrder(board, new Set(['a']), 'forward')).toEqual(new Map([['a', 1]]));
  expect(changeLayerOrder(board, new Set(['x']), 'forward').size).toBe(0);
});

it('keeps the order of all other overlapping nodes', async () => {
  const nodes = fc.array(fc.tuple(fc.integer({ min: 0, max: 30 }), fc.integer({ min: -1, max: 2 })), {
    minLength: 2,
    maxLength: 8,
  });
  await fc.assert(
    fc.property(nodes, fc.nat(), fc.constantFrom<LayerMove[]>('forward', 'backward'), (places, pick, move) => {
      const board = places.map(([x, layer], index) => square(String(index), x, layer));
      const moved = String(pick % board.length);
      // With nothing moved, no layer changes, so this is the initial order.
      const before = orderAfter(board, [], move);
      const after = orderAfter(board, [moved], move);
      for (const first of board) {
        for (const second of board) {
          if (first === second || [first.id, second.id].includes(moved)) continue;
          // Squares exactly 10 apart only touch, which does not count as overlapping, so their
          // order may change.
          if (Math.abs(first.rect.x - second.rect.x) >= 10) continue;
          const isBelow = (order: string) => order.indexOf(first.id) < order.indexOf(second.id);
          expect(isBelow(after)).toBe(isBelow(before));
        }
      }
    }),
    { numRuns: 500 },
  );
});
