/*
 * Checks `buildGroutGraph` from end to end on a canvas of 100 by 100. One case merges touching,
 * overlapping, reversed and zero-length segments, one asks which end points count as junctions,
 * and one clips lines that cross or miss the canvas.
 */
import { expect, it } from 'vitest';
import { buildGroutGraph } from './groutGraph.ts';

const line = (ax: number, ay: number, bx: number, by: number) => ({ a: { x: ax, y: ay }, b: { x: bx, y: by } });

it('joins segments on the same line and finds intersections', () => {
  const graph = buildGroutGraph(
    [
      line(10, 50, 40, 50),
      line(90, 50, 40.0004, 50),
      line(90, 50, 60, 50),
      line(40, 50, 40, 80),
      line(40, 50, 10, 50),
      line(20, 20, 20, 20),
    ],
    100,
    100,
  );
  expect(graph.edges).toEqual([line(10, 50, 90, 50), line(40, 50, 40, 80)]);
  expect(graph.junctions).toContainEqual({ x: 40, y: 50 });
  expect(graph.junctions).not.toContainEqual({ x: 20, y: 20 });
});

it('does not treat a continued line as an intersection', () => {
  const { junctions } = buildGroutGraph([line(0, 0, 50, 50), line(50, 50, 100, 100)], 100, 100);
  expect(junctions).toEqual([
    { x: 0, y: 0 },
    { x: 100, y: 100 },
  ]);
});

it('clips lines to the canvas and keeps those on its edge', () => {
  // The first line enters at share 0.5, where x is 0, and leaves at 0.8, where y is 100.
  const { edges } = buildGroutGraph([line(-50, 20, 50, 120), line(-10, 0, 200, 0), line(-5, 0, -5, 100)], 100, 100);
  expect(edges).toEqual([line(0, 70, 30, 100), line(0, 0, 100, 0)]);
});
