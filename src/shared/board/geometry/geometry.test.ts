/*
 * Checks the geometry functions on plain node objects, without rendering a board. Where a
 * calculation has a preparing step, the test passes its real result on: selection bounds go into
 * aligning, and the states for reflowing and snapping are built once and then queried with several
 * drags. Expectations use `toBe` where callers get the same object back for unchanged nodes, and
 * `toEqual` where only the values count.
 */
import { expect, it } from 'vitest';
import type { Point } from '../model.ts';
import {
  alignNodeToBounds,
  applyNodeLayoutPatches,
  diffNodePositions,
  distributeNodes,
  orderNodePair,
  positionChanges,
  quarterTurnBounds,
} from './arranging.ts';
import { resizeScaleLimits } from './groupResize.ts';
import { buildLiveDragState, mergeRemoteDrags } from './liveDrags.ts';
import { type CanvasNode, measureSelectionBounds } from './measures.ts';
import { readingOrderIds } from './readingOrder.ts';
import { beginReflowLayout, computeReflowPositions } from './reflow.ts';
import { applySnapToDragDelta, beginSnap } from './snapping.ts';

/**
 * The size is in `style`, and `more` is spread last, so a test can add a parent or an absolute
 * position.
 */
const at = (
  id: string,
  x: number,
  y: number,
  width = 100,
  height = 50,
  more: Partial<CanvasNode> = {},
): CanvasNode => ({
  id,
  position: { x, y },
  style: { width, height },
  ...more,
});

it('measures the nodes whose size is known', () => {
  // If this node without a size was counted, the left edge would be -900 instead of 0.
  const unknown = { id: 'u', position: { x: -900, y: 0 } };
  expect(measureSelectionBounds([at('a', 0, 0), unknown, at('b', 200, 50)])).toMatchObject({
    x: 0,
    width: 300,
    height: 100,
    centerX: 150,
    nodeIds: ['a', 'b'],
  });
  expect(measureSelectionBounds([unknown])).toBeNull();
});

// The bounds reach from 450 to 650 and from 0 to 400, so a node of 100 × 50 is centered at 550 -
// 50 = 500. Every object inherits `constructor`, so a lookup that includes inherited keys would
// accept it as an edge.
it.each<[string, Point | undefined]>([
  ['left', { x: 450, y: 10 }],
  ['center', { x: 500, y: 10 }],
  ['right', { x: 550, y: 10 }],
  ['bottom', { x: 0, y: 350 }],
  ['diagonal', undefined],
  ['constructor', undefined],
])('aligns nodes to "%s"', (edge, position) => {
  const bounds = measureSelectionBounds([at('a', 450, 0, 200, 400)])!;
  expect(alignNodeToBounds(at('n', 0, 10), bounds, edge)?.position).toEqual(position);
  // An absolute position of (30, 30) with a relative one of (0, 10) puts the frame's origin at
  // (30, 20). That's why x is reduced by 30, but the bottom position only by 20, from 350 to 330.
  const inFrame = at('n', 0, 10, 100, 50, { positionAbsolute: { x: 30, y: 30 } });
  const expected = position && { x: edge === 'bottom' ? 0 : position.x - 30, y: edge === 'bottom' ? 330 : 10 };
  expect(alignNodeToBounds(inFrame, bounds, edge)?.position).toEqual(expected);
});

it('distributes three or more nodes between the outer two', () => {
  // The nodes span 500 and fill 300 of it, which leaves two gaps of 100, so `b` starts at 200. The
  // list is deliberately unsorted, as the result follows the centers.
  const nodes = [at('a', 0, 0), at('c', 400, 0), at('b', 110, 5)];
  expect([...distributeNodes(nodes, 'x')]).toEqual([
    ['a', { x: 0, y: 0 }],
    ['b', { x: 200, y: 5 }],
    ['c', { x: 400, y: 0 }],
  ]);
  expect(distributeNodes(nodes.slice(1), 'x').size).toBe(0);
});

it('keeps unchanged nodes as the same objects when patching', () => {
  const nodes = [at('a', 0, 0), { ...at('b', 1, 1), data: { label: 'b', color: 'red' } }];
  // The patch has an equal position in a new object, so comparing by reference would replace the
  // node.
  const same = applyNodeLayoutPatches(nodes, new Map([['a', { position: { x: 0, y: 0 } }]]));
  expect(same[0]).toBe(nodes[0]);
  expect(applyNodeLayoutPatches(nodes, new Map())).toBe(nodes);
  const patched = applyNodeLayoutPatches(nodes, new Map([['b', { data: { color: 'blue' } }]]));
  expect(patched[1]).toEqual({ ...nodes[1], data: { label: 'b', color: 'blue' } });
  // `new` has no previous position and `b` has no finite one, so neither counts as moved.
  expect(diffNodePositions(nodes, [at('new', 1, 1), at('b', 1, Number.NaN), at('a', 9, 0)])).toEqual([
    { nodeId: 'a', position: { x: 9, y: 0 } },
  ]);
  expect(positionChanges(nodes, new Map([['b', { position: { x: 1, y: 1 } }]]))).toEqual([]);
});

it('rotates around the center and orders pairs from left to right', () => {
  // The center stays at (100, 50): half the difference between the sides is added to x and
  // subtracted from y.
  expect(quarterTurnBounds(at('a', 0, 0, 200, 100))).toEqual({
    nodeId: 'a',
    position: { x: 50, y: -50 },
    size: { width: 100, height: 200 },
  });
  expect(orderNodePair([at('low', 5, 9), at('high', 5, 1)])?.map(({ id }) => id)).toEqual(['high', 'low']);
  expect(orderNodePair([at('a', 0, 0)])).toBeNull();
});

it('orders cards row by row', () => {
  const card = (id: string, x: number, y: number) => ({ id, x, y, height: 100 });
  // A card that starts 40 lower still shares the row of `right`, but one that starts 60 lower
  // doesn't.
  expect(readingOrderIds([card('right', 300, 0), card('left', 0, 40), card('below', 0, 60)])).toEqual([
    'left',
    'right',
    'below',
  ]);
});

it('arranges nodes in rows of the dragged width', () => {
  // The gaps between the three rows are 20 and 60, which gives a row gap of 40.
  const nodes = [at('a', 0, 0), at('b', 120, 0), at('c', 0, 70), at('d', 0, 180)];
  const state = beginReflowLayout(nodes, { minColumnGap: 20 })!;
  expect(state).toMatchObject({ rowGap: 40, minLayoutWidth: 100, baseColumnGap: 20 });
  const flow = (deltaBoardX: number) => [...computeReflowPositions(state, { deltaBoardX }).values()];
  expect(flow(-9999).map(({ x }) => x)).toEqual([0, 0, 0, 0]);
  // The nodes span 220, and 120 more makes 340, exactly three nodes of 100 with two gaps of 20.
  // The fourth one wraps to y = 50 + 40.
  expect(flow(120)).toEqual([
    { x: 0, y: 0 },
    { x: 120, y: 0 },
    { x: 240, y: 0 },
    { x: 0, y: 90 },
  ]);
  expect(beginReflowLayout(nodes.slice(0, 1))).toBeNull();
});

it('limits the resizing of a group to the limits of each node', () => {
  const limits = { minWidth: 50, maxWidth: 300, maxHeight: 400 };
  // The width could grow by a factor of 3, but the height only by 2, so the stricter limit
  // applies.
  expect(resizeScaleLimits({ bounds: { width: 100, height: 200 }, resizeLimits: limits }, 0.1, 40)).toEqual({
    minScale: 0.5,
    maxScale: 2,
  });
  // No scale can be derived from a width of 0, so the passed minimum remains.
  expect(resizeScaleLimits({ bounds: { width: 0, height: 200 } }, 0.1, 0)).toEqual({
    minScale: 0.1,
    maxScale: Number.POSITIVE_INFINITY,
  });
});

it('snaps to the nearest line and draws the guide to the closest node', () => {
  const nodes = [at('a', 0, 0), at('far', 300, 5000), at('near', 300, 200, 60)];
  // At a zoom of 2, 10 pixels are 5 board units: 297 snaps to 300, but 290 is too far away.
  const state = beginSnap(nodes, { zoom: 2, draggedNodeIds: ['a'], thresholdPx: 10 });
  // `far` and `near` share the left edge at 300. The guide extends 12 units beyond the dragged
  // node and `near`, from 100 - 12 to 250 + 12.
  expect(applySnapToDragDelta({ x: 297, y: 100 }, state)).toEqual({
    delta: { x: 300, y: 100 },
    guides: [{ id: 'x:300:near:left:left', axis: 'x', value: 300, from: 88, to: 262 }],
  });
  const free = { x: 290, y: 100 };
  expect(applySnapToDragDelta(free, state)).toEqual({ delta: free, guides: [] });
  expect(beginSnap(nodes, { zoom: 1, draggedNodeIds: ['gone'] })).toBeNull();
});

it('snaps to the middle between two neighbors, but not to nodes that are dragged along', () => {
  const frame = at('frame', 0, 500, 900, 300);
  // At x = 157, the center of `a` is only 2 units from the left edge of this node, closer than the
  // 3 units to the middle. It would win if children of dragged frames weren't ignored.
  const inner = at('inner', 5, 5, 100, 50, { parentId: 'frame', positionAbsolute: { x: 205, y: 30 } });
  const nodes = [at('left', 0, 0, 90, 200), at('right', 330, 0, 90, 220), at('a', 0, 900), frame, inner];
  const state = beginSnap(nodes, { zoom: 1, draggedNodeIds: ['a', 'frame'], forceSubjectOnly: true, dragNodeId: 'a' });
  // Between 90 and 330, a node of 100 has 70 on both sides at x = 160. The guide is at the node's
  // vertical center, 900 - 863 + 25 = 62.
  expect(applySnapToDragDelta({ x: 157, y: -863 }, state)).toEqual({
    delta: { x: 160, y: -863 },
    guides: [{ id: 'spacing:x:left:right:62', axis: 'y', kind: 'spacing', value: 62, from: 90, to: 330 }],
  });
});

it('sends the first 200 moved nodes of a drag', () => {
  const sources = Array.from({ length: 250 }, (_, index) => at(`n${index}`, 0, 0));
  // The first node is moved too far to be sent, so the list starts with `n1` and is still filled
  // up to 200.
  const drafts = sources.map(({ id }, index) => at(id, index ? 5 : 2_000_000_000, 0));
  const drag = buildLiveDragState(sources, drafts, 1, false);
  expect(drag?.nodes).toHaveLength(200);
  expect(drag?.nodes[0]).toEqual({ nodeId: 'n1', x: 5, y: 0, baseX: 0, baseY: 0 });
  expect(buildLiveDragState(sources, sources, 2, true)).toBeNull();
});

it("shows one participant's drag until the node itself has moved", () => {
  const drag = (x: number) => ({ sequence: 1, released: false, nodes: [{ nodeId: 'a', x, y: 0, baseX: 0, baseY: 0 }] });
  // Both drags move the same node. The one of session `a` applies, although `b` is listed first.
  const participants = [{ sessionId: 'b', drag: drag(2) }, { sessionId: 'a', drag: drag(1) }, { sessionId: 'c' }];
  expect(mergeRemoteDrags([at('a', 0, 0)], participants)[0]?.position.x).toBe(1);
  // The node is no longer at the drag's base position of 0, so the drag is outdated and must not
  // move it back.
  const moved = at('a', 7, 0);
  expect(mergeRemoteDrags([moved], participants)[0]).toBe(moved);
});
