/** Arrowheads and other ends of lines, each as a filled path. */
import type { PathCommand, Point } from '../geometry/pathCommands.ts';
import type { LineEnd, LineEndSize, LineStyle } from '../model/appearance.ts';

/** In multiples of the line width. */
const SIZES: Readonly<Record<LineEndSize, number>> = { sm: 2, med: 3, lg: 5 };
/** In points. Thinner lines get arrowheads as if they were this wide, or they would be invisible. */
const THINNEST = 2;
const POINT = 12_700;

/** Only open lines have ends. */
export function lineEndPaths(
  line: readonly PathCommand[],
  style: LineStyle | undefined,
  { strokeWidth, scale }: { strokeWidth: number; scale: number },
): PathCommand[][] {
  const points = line.flatMap((command) => command.points);
  const [first, second] = points;
  const [beforeLast, last] = points.slice(-2);
  if (!first || !second || !beforeLast || !last || line.some(({ op }) => op === 'Z')) return [];
  const width = Math.max(THINNEST * POINT * scale, strokeWidth);
  return [
    ...(style?.headEnd ? [drawEnd(style.headEnd, { tip: first, from: second, width })] : []),
    ...(style?.tailEnd ? [drawEnd(style.tailEnd, { tip: last, from: beforeLast, width })] : []),
  ];
}

function drawEnd(end: LineEnd, { tip, from, width }: { tip: Point; from: Point; width: number }): PathCommand[] {
  const length = width * SIZES[end.len ?? 'med'];
  const half = (width * SIZES[end.w ?? 'med']) / 2;
  const distance = Math.hypot(tip.x - from.x, tip.y - from.y) || 1;
  const along = { x: (tip.x - from.x) / distance, y: (tip.y - from.y) / distance };
  const at = (back: number, aside: number): Point => ({
    x: tip.x - along.x * back - along.y * aside,
    y: tip.y - along.y * back + along.x * aside,
  });
  const corners: Readonly<Record<string, Point[]>> = {
    stealth: [at(0, 0), at(length, half), at(length * 0.6, 0), at(length, -half)],
    diamond: [at(-length / 2, 0), at(0, half), at(length / 2, 0), at(0, -half)],
  };
  if (end.type === 'oval') return oval(at, length / 2, half);
  const [start = tip, ...others] = corners[end.type] ?? [at(0, 0), at(length, half), at(length, -half)];
  return [
    { op: 'M', points: [start] },
    ...others.map((point): PathCommand => ({ op: 'L', points: [point] })),
    { op: 'Z', points: [] },
  ];
}

/** The distance of the control points that approximates a quarter circle. */
const ROUNDNESS = 0.5523;

function oval(at: (back: number, aside: number) => Point, along: number, aside: number): PathCommand[] {
  const quarter = (from: [number, number], to: [number, number]): PathCommand => {
    const handle = (near: [number, number], far: [number, number]) =>
      at((near[0] + far[0] * ROUNDNESS) * along, (near[1] + far[1] * ROUNDNESS) * aside);
    return { op: 'C', points: [handle(from, to), handle(to, from), at(to[0] * along, to[1] * aside)] };
  };
  return [
    { op: 'M', points: [at(along, 0)] },
    quarter([1, 0], [0, 1]),
    quarter([0, 1], [-1, 0]),
    quarter([-1, 0], [0, -1]),
    quarter([0, -1], [1, 0]),
    { op: 'Z', points: [] },
  ];
}
