/** Geometry of pictures that are warped to four corners or to a grid of 4 × 4 points. */
import type { Point } from '../../../../shared/board/model.ts';

/** Clockwise from the top left. */
export type Quad = readonly [Point, Point, Point, Point];
/** `grid` contains four rows of four points, from the top. */
export type Warp = { corners: Quad } | { grid: readonly Point[] };
export type WarpOperation = 'rotate180' | 'rotateCw' | 'rotateCcw' | 'flipH' | 'flipV';

const ROW = 4;
/** Keeps rounding errors from adding a pixel. */
const TOLERANCE = 1e-6;

/** Returns the whole pixels that the border of a rectangle covers after it was mapped. */
export function mappedBorderBounds(
  map: (u: number, v: number) => Point,
  { u0, u1, v0, v1 }: { u0: number; u1: number; v0: number; v1: number },
  steps = 16,
) {
  const points: Point[] = [];
  for (let row = 0; row <= steps; row += 1) {
    for (let column = 0; column <= steps; column += 1) {
      if (row % steps && column % steps) continue;
      points.push(map(u0 + ((u1 - u0) * column) / steps, v0 + ((v1 - v0) * row) / steps));
    }
  }
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  const x = Math.floor(Math.min(...xs) + TOLERANCE);
  const y = Math.floor(Math.min(...ys) + TOLERANCE);
  const sizeFrom = (start: number, values: number[]) => Math.max(1, Math.ceil(Math.max(...values) - TOLERANCE) - start);
  return { x, y, width: sizeFrom(x, xs), height: sizeFrom(y, ys) };
}

/** Scales the picture along its own sides. Handles 0 to 3 are the corners, and 4 to 7 the sides from the top. */
export function scaleQuadByHandle(
  corners: Quad,
  handle: number,
  start: Point,
  end: Point,
  { keepRatio = false, fromCenter = false }: { keepRatio?: boolean; fromCenter?: boolean } = {},
): Quad {
  const cornerAt = (index: number) => corners[index % 4] as Point;
  const [topLeft, topRight, bottomRight, bottomLeft] = corners;
  const isCorner = handle < 4;
  const opposite = isCorner ? cornerAt(handle + 2) : middleOf([cornerAt(handle - 2), cornerAt(handle - 1)]);
  const fixed = fromCenter ? middleOf(corners) : opposite;
  const across = subtract(middleOf([topRight, bottomRight]), middleOf([topLeft, bottomLeft]));
  const down = subtract(middleOf([bottomLeft, bottomRight]), middleOf([topLeft, topRight]));
  const area = across.x * down.y - across.y * down.x;
  if (Math.abs(area) < TOLERANCE) return corners;
  const sharesOf = (point: Point): [number, number] => {
    const { x, y } = subtract(point, fixed);
    return [(x * down.y - y * down.x) / area, (across.x * y - across.y * x) / area];
  };

  const from = sharesOf(start);
  let factors = sharesOf(end).map((share, axis) => {
    const before = from[axis] as number;
    return Math.abs(before) < TOLERANCE ? 1 : share / before;
  }) as [number, number];
  if (!isCorner) factors = handle % 2 ? [factors[0], 1] : [1, factors[1]];
  else if (keepRatio) {
    const larger = Math.abs(factors[0]) > Math.abs(factors[1]) ? factors[0] : factors[1];
    factors = [larger, larger];
  }
  return corners.map((corner) => {
    const [u, v] = sharesOf(corner).map((share, axis) => share * (factors[axis] as number)) as [number, number];
    return { x: fixed.x + u * across.x + v * down.x, y: fixed.y + u * across.y + v * down.y };
  }) as unknown as Quad;
}

const TURNS = { rotate180: Math.PI, rotateCw: Math.PI / 2, rotateCcw: -Math.PI / 2 };

export function rotateOrFlipWarp(warp: Warp, operation: WarpOperation): Warp {
  if (operation in TURNS) {
    const angle = TURNS[operation as keyof typeof TURNS];
    if ('grid' in warp) return { grid: rotate(warp.grid, angle) };
    return { corners: rotate(warp.corners, angle) as unknown as Quad };
  }
  if ('corners' in warp) {
    const [a, b, c, d] = warp.corners;
    return { corners: operation === 'flipH' ? [b, a, d, c] : [d, c, b, a] };
  }
  const rows = Array.from({ length: ROW }, (_, row) => warp.grid.slice(row * ROW, (row + 1) * ROW));
  return { grid: (operation === 'flipH' ? rows.map((row) => row.toReversed()) : rows.toReversed()).flat() };
}

function rotate(points: readonly Point[], angle: number): Point[] {
  const middle = middleOf(points);
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return points.map((point) => {
    const { x, y } = subtract(point, middle);
    return { x: middle.x + x * cos - y * sin, y: middle.y + x * sin + y * cos };
  });
}

function middleOf(points: readonly Point[]): Point {
  const sum = points.reduce((total, { x, y }) => ({ x: total.x + x, y: total.y + y }), { x: 0, y: 0 });
  return { x: sum.x / points.length, y: sum.y / points.length };
}

function subtract(one: Point, other: Point): Point {
  return { x: one.x - other.x, y: one.y - other.y };
}
