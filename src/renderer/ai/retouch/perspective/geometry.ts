/** Calculates the perspective correction: the new positions of the corners, and the part of the result that is kept. */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Point, Size } from '../../../../shared/board/model.ts';

/** The corners in this order: top left, top right, bottom right, bottom left. */
export type Quad = readonly [Point, Point, Point, Point];

export interface PerspectiveSettings {
  /** From -100 to 100. Positive values widen the top, for pictures that were taken looking up. */
  vertical: number;
  /** From -100 to 100. Positive values enlarge the left side. */
  horizontal: number;
  /** In degrees, clockwise. */
  rotation: number;
}

export const MOST_ROTATION = 15;
/** The maximum factor by which one side is enlarged. */
const STRONGEST = 0.45;

export function readPerspectiveSettings(saved: PlainRecord): PerspectiveSettings {
  const within = (value: unknown, most: number) =>
    typeof value === 'number' && Number.isFinite(value) ? Math.min(most, Math.max(-most, value)) : 0;
  return {
    vertical: within(saved.vertical, 100),
    horizontal: within(saved.horizontal, 100),
    rotation: within(saved.rotation, MOST_ROTATION),
  };
}

/** Returns the `vertical` value that makes lines parallel if they diverge by `convergence` towards the bottom. */
export function verticalFor(convergence: number): number {
  return (convergence / STRONGEST) * 100;
}

export function cornersOf({ width, height }: Size): Quad {
  return [
    { x: 0, y: 0 },
    { x: width, y: 0 },
    { x: width, y: height },
    { x: 0, y: height },
  ];
}

/** Returns the new positions of the corners, in pixels of the picture. The center stays in place. */
export function destinationQuad(size: Size, { vertical, horizontal, rotation }: PerspectiveSettings): Quad {
  const unit = Math.max(size.width, size.height) / 2;
  const angle = (rotation * Math.PI) / 180;
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)];
  const move = (corner: Point): Point => {
    const [x, y] = [(corner.x - size.width / 2) / unit, (corner.y - size.height / 2) / unit];
    const [turnedX, turnedY] = [x * cos - y * sin, x * sin + y * cos];
    const depth = 1 + ((vertical * turnedY + horizontal * turnedX) / 100) * STRONGEST;
    return { x: size.width / 2 + (turnedX / depth) * unit, y: size.height / 2 + (turnedY / depth) * unit };
  };
  const [a, b, c, d] = cornersOf(size);
  return [move(a), move(b), move(c), move(d)];
}

const STEPS = 40;

/** Returns the largest rectangle with the aspect ratio of the picture that contains no empty corners. */
export function cropWithin(quad: Quad, { width, height }: Size): Rect {
  const edges = quad.map((from, index) => {
    const to = quad[(index + 1) % 4] as Point;
    const [x, y] = [from.y - to.y, to.x - from.x];
    return { x, y, start: x * from.x + y * from.y, reach: (Math.abs(x) * width + Math.abs(y) * height) / 2 };
  });
  const scaleAt = (middle: Point) =>
    Math.min(...edges.map(({ x, y, start, reach }) => (x * middle.x + y * middle.y - start) / reach));
  let best = { x: width / 2, y: height / 2 };
  let step = Math.max(width, height) / 4;
  for (let round = 0; round < STEPS; round += 1) {
    const { x, y } = best;
    const near = [-1, 0, 1].flatMap((dx) => [-1, 0, 1].map((dy) => ({ x: x + dx * step, y: y + dy * step })));
    const next = near.reduce((a, b) => (scaleAt(b) > scaleAt(a) ? b : a), best);
    if (next === best) step /= 2;
    best = next;
  }
  const scale = Math.max(0, scaleAt(best));
  return {
    x: best.x - (width * scale) / 2,
    y: best.y - (height * scale) / 2,
    width: width * scale,
    height: height * scale,
  };
}

/**
 * Returns the nine numbers, row by row, of the matrix that maps the first quad to the second one. Returns null if one
 * of them is flat.
 */
export function homographyOf(from: Quad, to: Quad): number[] | null {
  const rows = from.flatMap(({ x, y }, index) => {
    const { x: u, y: v } = to[index] as Point;
    return [
      [x, y, 1, 0, 0, 0, -u * x, -u * y],
      [0, 0, 0, x, y, 1, -v * x, -v * y],
    ];
  });
  const solution = solveLinearSystem(
    rows,
    to.flatMap(({ x, y }) => [x, y]),
  );
  return solution && [...solution, 1];
}

const SINGULAR = 1e-10;

/** Returns null if there is no unique solution. */
export function solveLinearSystem(matrix: readonly (readonly number[])[], right: readonly number[]): number[] | null {
  const rows = matrix.map((row, index) => [...row, right[index] as number]);
  for (let column = 0; column < rows.length; column += 1) {
    const size = (row: number[] | undefined) => Math.abs(row?.[column] ?? 0);
    let pivot = column;
    for (let row = column + 1; row < rows.length; row += 1) if (size(rows[row]) > size(rows[pivot])) pivot = row;
    const chosen = rows[pivot];
    if (!chosen || size(chosen) < SINGULAR) return null;
    [rows[column], rows[pivot]] = [chosen, rows[column] as number[]];
    const first = chosen[column] as number;
    for (let at = column; at < chosen.length; at += 1) chosen[at] = (chosen[at] as number) / first;
    for (const row of rows) {
      const factor = row[column] as number;
      if (row === chosen || factor === 0) continue;
      for (let at = column; at < row.length; at += 1) row[at] = (row[at] as number) - factor * (chosen[at] as number);
    }
  }
  return rows.map((row) => row.at(-1) as number);
}
