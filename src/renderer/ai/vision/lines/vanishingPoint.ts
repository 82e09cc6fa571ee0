/** Finds the vanishing point of the lines along the depth of a room. */
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { DetectedLine } from './findLines.ts';

interface Segment {
  middle: Point;
  /** A unit vector. */
  direction: Point;
  length: number;
}

/**
 * Lines closer to horizontal or vertical than this are ignored. They belong to the back wall or to furniture parallel
 * to it, and say nothing about the depth.
 */
const AXIS_DEGREES = 6;
/** The maximum angle between a line and the direction to the point. */
const TOLERANCE_DEGREES = 2.5;
const MOST_SEGMENTS = 80;
/** How far the point can lie outside the picture, as a share of the picture's side. */
const REACH = 0.6;
const LEAST_LINES = 4;
/** The minimum total length of the lines that lead to the point, as a share of the picture's side. */
const LEAST_SUPPORT = 0.6;

/** Returns the point as shares of the picture's sides, or null if too few lines agree. */
export function findVanishingPoint(lines: readonly DetectedLine[], { width, height }: Size): Point | null {
  const side = Math.max(width, height);
  const scale = { x: width / side, y: height / side };
  const segments = lines
    .map((line) => segmentOf(line, scale))
    .filter(({ direction }) => Math.min(Math.abs(direction.x), Math.abs(direction.y)) > sine(AXIS_DEGREES))
    .sort((one, other) => other.length - one.length)
    .slice(0, MOST_SEGMENTS);

  let best: { point: Point; support: number } | null = null;
  for (const [index, one] of segments.entries()) {
    for (const other of segments.slice(index + 1)) {
      const point = crossingOf(one, other);
      if (!point || !isInReach(point, scale)) continue;
      const support = supportOf(point, segments).reduce((sum, { length }) => sum + length, 0);
      if (support > (best?.support ?? 0)) best = { point, support };
    }
  }
  if (!best) return null;
  const supporters = supportOf(best.point, segments);
  if (supporters.length < LEAST_LINES || best.support < LEAST_SUPPORT) return null;
  const { x, y } = nearestPointOf(supporters) ?? best.point;
  return { x: x / scale.x, y: y / scale.y };
}

function segmentOf({ start, end }: DetectedLine, scale: Point): Segment {
  const [x, y] = [(end.x - start.x) * scale.x, (end.y - start.y) * scale.y];
  const length = Math.hypot(x, y) || 1;
  return {
    middle: { x: ((start.x + end.x) / 2) * scale.x, y: ((start.y + end.y) / 2) * scale.y },
    direction: { x: x / length, y: y / length },
    length,
  };
}

function crossingOf(one: Segment, other: Segment): Point | null {
  const cross = one.direction.x * other.direction.y - one.direction.y * other.direction.x;
  if (Math.abs(cross) < sine(TOLERANCE_DEGREES)) return null;
  const [x, y] = [other.middle.x - one.middle.x, other.middle.y - one.middle.y];
  const distance = (x * other.direction.y - y * other.direction.x) / cross;
  return { x: one.middle.x + one.direction.x * distance, y: one.middle.y + one.direction.y * distance };
}

function isInReach({ x, y }: Point, scale: Point): boolean {
  return x > -REACH && x < scale.x + REACH && y > -REACH && y < scale.y + REACH;
}

function supportOf(point: Point, segments: readonly Segment[]): Segment[] {
  return segments.filter(({ middle, direction, length }) => {
    const [x, y] = [point.x - middle.x, point.y - middle.y];
    const distance = Math.hypot(x, y);
    // A line that passes through the point does not lead to it.
    if (distance < length / 2) return false;
    return Math.abs(x * direction.y - y * direction.x) / distance < sine(TOLERANCE_DEGREES);
  });
}

/** Returns the point with the smallest distance to all lines. Long lines have more weight. */
function nearestPointOf(segments: readonly Segment[]): Point | null {
  let [xx, xy, yy, bx, by] = [0, 0, 0, 0, 0];
  for (const { middle, direction, length } of segments) {
    const [nx, ny] = [-direction.y, direction.x];
    const offset = nx * middle.x + ny * middle.y;
    xx += length * nx * nx;
    xy += length * nx * ny;
    yy += length * ny * ny;
    bx += length * nx * offset;
    by += length * ny * offset;
  }
  const determinant = xx * yy - xy * xy;
  if (Math.abs(determinant) < 1e-9) return null;
  return { x: (yy * bx - xy * by) / determinant, y: (xx * by - xy * bx) / determinant };
}

function sine(degrees: number): number {
  return Math.sin((degrees * Math.PI) / 180);
}
