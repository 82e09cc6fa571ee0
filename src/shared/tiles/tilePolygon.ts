import type { Box, GroutEdge, Point } from './tileLayout.ts';

/** Tolerance for rounding errors, so that a tile that ends at the canvas edge leaves no tiny remainder. */
const ON_THE_LINE = 1e-6;

/** Clips a convex polygon to a box. The order of the points stays the same. */
export function clipPolygon(points: readonly Point[], { x0, y0, x1, y1 }: Box): Point[] {
  const distancesInside: readonly ((point: Point) => number)[] = [
    ({ x }) => x - x0,
    ({ x }) => x1 - x,
    ({ y }) => y - y0,
    ({ y }) => y1 - y,
  ];
  return distancesInside.reduce<readonly Point[]>(cutBySide, points).slice();
}

/** Moves every side of a convex polygon inward. Returns fewer than 3 points if nothing is left. */
export function insetPolygon(points: readonly Point[], distance: number): readonly Point[] {
  const turn = Math.sign(sidesOf(points).reduce((area, { a, b }) => area + a.x * b.y - b.x * a.y, 0));
  return sidesOf(points).reduce<readonly Point[]>((rest, { a, b }) => {
    const length = Math.hypot(b.x - a.x, b.y - a.y);
    if (length < ON_THE_LINE) return rest;
    const distanceInside = ({ x, y }: Point) =>
      (turn * ((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x))) / length - distance;
    return cutBySide(rest, distanceInside);
  }, points);
}

function cutBySide(points: readonly Point[], distanceInside: (point: Point) => number): Point[] {
  const distance = (point: Point) => {
    const exact = distanceInside(point);
    return Math.abs(exact) < ON_THE_LINE ? 0 : exact;
  };
  return sidesOf(points).flatMap(({ a, b }) => {
    const from = distance(a);
    const to = distance(b);
    const kept = from >= 0 ? [a] : [];
    if (from >= 0 === to >= 0 || from === 0 || to === 0) return kept;
    const share = from / (from - to);
    return [...kept, { x: a.x + (b.x - a.x) * share, y: a.y + (b.y - a.y) * share }];
  });
}

export function sidesOf(points: readonly Point[]): GroutEdge[] {
  return points.map((a, index) => ({ a, b: points[(index + 1) % points.length] ?? a }));
}
