/** Tone curves. A curve consists of straight lines between points that map an input level to an output level. */
import { recordOf } from '../../../shared/records/looseValues.ts';

export interface CurvePoint {
  /** From 0 to 255, like `y`. */
  x: number;
  y: number;
}

export interface Histogram {
  /** The number of pixels for each of the 256 levels. */
  hist: ArrayLike<number>;
  sampleCount: number;
}

const TOP = 255;
const MOST_POINTS = 16;

const clampLevel = (level: number) => Math.min(TOP, Math.max(0, Math.round(level)));

export function readCurve(saved: readonly unknown[]): CurvePoint[] {
  const points = saved.slice(0, MOST_POINTS).flatMap((each) => {
    const { x, y } = recordOf(each);
    const isPoint = typeof x === 'number' && typeof y === 'number' && Number.isFinite(x) && Number.isFinite(y);
    return isPoint ? [{ x: clampLevel(x), y: clampLevel(y) }] : [];
  });
  return points.toSorted((a, b) => a.x - b.x);
}

/** Returns the output level for each of the 256 input levels, or null if there are no points. */
export function buildCurveTable(given: readonly CurvePoint[]): Uint8Array<ArrayBuffer> | null {
  if (!given.length) return null;
  const points = given.toSorted((a, b) => a.x - b.x);
  if ((points[0]?.x ?? 0) > 0) points.unshift({ x: 0, y: 0 });
  if ((points.at(-1)?.x ?? TOP) < TOP) points.push({ x: TOP, y: TOP });
  const table = new Uint8Array(TOP + 1);
  let end = Math.min(1, points.length - 1);
  for (let level = 0; level <= TOP; level += 1) {
    while (end < points.length - 1 && (points[end]?.x ?? TOP) < level) end += 1;
    const [from, to] = [points[Math.max(0, end - 1)], points[end]];
    if (!from || !to) continue;
    const share = to.x === from.x ? 0 : (level - from.x) / (to.x - from.x);
    table[level] = clampLevel(from.y + (to.y - from.y) * share);
  }
  return table;
}

const STEEPEST = 2.4;

/** A steeper curve would make noise and color steps visible, and would turn a dark room gray. */
function isGentle(points: readonly CurvePoint[]): boolean {
  return points.every(({ x, y }, index) => {
    const next = points[index + 1];
    return !next || (next.x > x && next.y > y && (next.y - y) / (next.x - x) <= STEEPEST);
  });
}

const FULL_RANGE = 250;
const DARKEST_WHITE = 176;
const BRIGHTEST_BLACK = 64;
const MIDDLE_LEVEL = 122;
const MIDDLE_DISTANCE = 16;

/**
 * Stretches the levels of a low-contrast picture to the full range. Returns an empty curve if the picture already uses
 * the full range.
 */
export function autoLevelsCurve(histogram: Histogram): CurvePoint[] {
  if (!histogram.sampleCount) return [];
  const [low, median, high] = [0.01, 0.5, 0.99].map((share) => percentile(histogram, share)) as [
    number,
    number,
    number,
  ];
  if (high <= low || high - low >= FULL_RANGE) return [];
  const [black, white] = [Math.min(low, BRIGHTEST_BLACK), Math.max(high, DARKEST_WHITE)];
  if (white <= black) return [];
  const [start, end] = [
    { x: black, y: 0 },
    { x: white, y: TOP },
  ];
  if (median - black <= MIDDLE_DISTANCE || white - median <= MIDDLE_DISTANCE) return [start, end];
  const curve = [start, { x: median, y: MIDDLE_LEVEL }, end];
  const stretched = ((median - black) / (white - black)) * TOP;
  // Bright rooms must not get darker.
  return stretched < MIDDLE_LEVEL && isGentle(curve) ? curve : [start, end];
}

function percentile({ hist, sampleCount }: Histogram, share: number): number {
  let seen = 0;
  for (let level = 0; level <= TOP; level += 1) {
    seen += hist[level] ?? 0;
    if (seen >= sampleCount * share) return level;
  }
  return TOP;
}
