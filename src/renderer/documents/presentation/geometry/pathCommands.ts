import { toRadians } from './guides.ts';

export interface Point {
  x: number;
  y: number;
}

/** As in the file: coordinates are numbers or names of guides. */
export type RawPathCommand =
  | { op: 'M' | 'L' | 'Q' | 'C'; points: { x: string; y: string }[] }
  | { op: 'arc'; wR: string; hR: string; stAng: string; swAng: string }
  | { op: 'Z' };

/** An SVG path command with absolute coordinates. */
export interface PathCommand {
  op: 'M' | 'L' | 'Q' | 'C' | 'Z';
  points: Point[];
}

/** The number of points of each command. */
export const PATH_POINTS: Readonly<Record<PathCommand['op'], number>> = { M: 1, L: 1, Q: 2, C: 3, Z: 0 };

const QUARTER = Math.PI / 2;
const TURN = Math.PI * 2;

/** Resolves guides and converts arcs to Bézier curves. */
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

/** `from` is the start of the arc: the point of the ellipse at the start angle. */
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

/** Converts the direction from the center into the parameter of the ellipse. They only match for a circle. */
function ellipseParameter(angle: number, radii: Point): number {
  return Math.atan2(radii.x * Math.sin(angle), radii.y * Math.cos(angle));
}

/** Restores full rotations, which the difference of two parameters loses. */
function parametricSweep(difference: number, sweep: number): number {
  const turn = difference + TURN * Math.round((sweep - difference) / TURN);
  return Math.abs(turn) > TURN ? Math.sign(turn) * (TURN + (Math.abs(turn) % TURN)) : turn;
}

/** Writes path data separated by spaces, with each coordinate as a fraction of the frame. */
export function pathData(commands: readonly PathCommand[], frame: { w: number; h: number }): string {
  const share = (value: number, length: number) => String(Number((value / length).toFixed(6)));
  return commands
    .flatMap(({ op, points }) => [op, ...points.flatMap(({ x, y }) => [share(x, frame.w), share(y, frame.h)])])
    .join(' ');
}
