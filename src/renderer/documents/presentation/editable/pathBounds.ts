import type { PathCommand, Point } from '../geometry/pathCommands.ts';

/** The bounding box of the path itself. Control points of curves may be far outside of it. */
export function pathBounds(commands: readonly PathCommand[]): { x: number; y: number; w: number; h: number } {
  const xs: number[] = [];
  const ys: number[] = [];
  let current: Point = { x: 0, y: 0 };
  let start = current;
  for (const { op, points } of commands) {
    const end = op === 'Z' ? start : (points.at(-1) ?? current);
    if (op === 'M') start = end;
    xs.push(end.x);
    ys.push(end.y);
    if (op === 'Q' || op === 'C') {
      xs.push(...turningPoints([current, ...points].map(({ x }) => x)));
      ys.push(...turningPoints([current, ...points].map(({ y }) => y)));
    }
    current = end;
  }
  const [x, y] = [least(xs), least(ys)];
  return { x, y, w: -least(xs.map((value) => -value)) - x, h: -least(ys.map((value) => -value)) - y };
}

function least(values: readonly number[]): number {
  return values.reduce((smallest, value) => Math.min(smallest, value), values[0] ?? 0);
}

/** The extrema of a curve along one axis. */
function turningPoints(values: readonly number[]): number[] {
  const [a = 0, b = 0, c = 0, d] = values;
  if (d === undefined)
    return insideCurve([(a - b) / (a - 2 * b + c)], (t) => bend([bend([a, b], t), bend([b, c], t)], t));
  const at = (t: number) => {
    const [first, second, third] = [bend([a, b], t), bend([b, c], t), bend([c, d], t)];
    return bend([bend([first, second], t), bend([second, third], t)], t);
  };
  const quadratic = -a + 3 * b - 3 * c + d;
  const linear = 2 * (a - 2 * b + c);
  const constant = b - a;
  if (Math.abs(quadratic) < 1e-9) return insideCurve([-constant / linear], at);
  const root = Math.sqrt(linear ** 2 - 4 * quadratic * constant);
  return insideCurve([(-linear + root) / (2 * quadratic), (-linear - root) / (2 * quadratic)], at);
}

function insideCurve(places: readonly number[], at: (t: number) => number): number[] {
  return places.filter((t) => t > 0 && t < 1).map(at);
}

function bend([from, to]: readonly [number, number], t: number): number {
  return from + (to - from) * t;
}
