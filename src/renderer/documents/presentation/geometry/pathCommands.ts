import { toRadians } from './guides.ts';

export interface Point {
  x: number;
  y: number;
}

/** With numbers or names of guides, as a drawing writes them. */
export type RawPathCommand =
  | { op: 'M' | 'L' | 'Q' | 'C'; points: { x: string; y: string }[] }
  | { op: 'arc'; wR: string; hR: string; stAng: string; swAng: string }
  | { op: 'Z' };

/** The letters of SVG path data, with absolute points. */
export interface PathCommand {
  op: 'M' | 'L' | 'Q' | 'C' | 'Z';
  points: Point[];
}

/** How many points each letter takes. */
export const PATH_POINTS: Readonly<Record<PathCommand['op'], number>> = { M: 1, L: 1, Q: 2, C: 3, Z: 0 };

const QUARTER = Math.PI / 2;
const TURN = Math.PI * 2;

/** Turns arcs into curves. */
export function resolvePathCommands(
  commands: readonly RawPathCommand[],
  resolve: (argument: string) => number,
): PathCommand[] {
  let start: Point = { x: 0, y: 0 };
  let current = start;
  return commands.flatMap((command): PathCommand[] => {
    if (command.op === 'Z') {
      current = start;
      return [{ op: 'Z', points: [] }];
    }
    if (command.op === 'arc') {
      const radii = { x: resolve(command.wR), y: resolve(command.hR) };
      const angles = { start: toRadians(resolve(command.stAng)), sweep: toRadians(resolve(command.swAng)) };
      const curves = arcCurves(current, radii, angles);
      current = curves.at(-1)?.points.at(-1) ?? current;
      return curves;
    }
    const points = command.points.map(({ x, y }) => ({ x: resolve(x), y: resolve(y) }));
    current = points.at(-1) ?? current;
    if (command.op === 'M') start = current;
    return [{ op: command.op, points }];
  });
}

/** The arc begins at `from`, which lies at the start angle of its ellipse. */
function arcCurves(from: Point, radii: Point, { start, sweep }: { start: number; sweep: number }): PathCommand[] {
  if (sweep === 0) return [];
  const first = ellipseParameter(start, radii);
  const turn = parametricSweep(ellipseParameter(start + sweep, radii) - first, sweep);
  const center = { x: from.x - radii.x * Math.cos(first), y: from.y - radii.y * Math.sin(first) };
  const count = Math.max(1, Math.ceil(Math.abs(turn) / QUARTER));
  const step = turn / count;
  const handle = (4 / 3) * Math.tan(step / 4);
  const pointAt = (angle: number, reach: number) => ({
    x: center.x + radii.x * (Math.cos(angle) - reach * Math.sin(angle)),
    y: center.y + radii.y * (Math.sin(angle) + reach * Math.cos(angle)),
  });
  return Array.from({ length: count }, (_, index) => {
    const begin = first + index * step;
    const end = begin + step;
    return { op: 'C', points: [pointAt(begin, handle), pointAt(end, -handle), pointAt(end, 0)] };
  });
}

/** Angles are directions from the center, which on a flat ellipse are not the angles of its formula. */
function ellipseParameter(angle: number, radii: Point): number {
  return Math.atan2(radii.x * Math.sin(angle), radii.y * Math.cos(angle));
}

/** The difference of two parameters loses whole turns; the sweep that was asked for gives them back. */
function parametricSweep(difference: number, sweep: number): number {
  const turn = difference + TURN * Math.round((sweep - difference) / TURN);
  return Math.abs(turn) > TURN ? Math.sign(turn) * (TURN + (Math.abs(turn) % TURN)) : turn;
}

/** Path data with every letter and number set apart, each point as a share of the frame. */
export function pathData(commands: readonly PathCommand[], frame: { w: number; h: number }): string {
  const share = (value: number, length: number) => String(Number((value / length).toFixed(6)));
  return commands
    .flatMap(({ op, points }) => [op, ...points.flatMap(({ x, y }) => [share(x, frame.w), share(y, frame.h)])])
    .join(' ');
}
