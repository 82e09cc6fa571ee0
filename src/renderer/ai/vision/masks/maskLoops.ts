/** Traces the outlines of a mask. */
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { AlphaMask } from '../../../../shared/vision/masks.ts';

export interface MaskPolygonResult {
  /** The points are corners of the mask's pixels. */
  coordinateSpace: 'source-alpha';
  /** Closed outlines. Holes are separate outlines that run in the opposite direction. */
  loops: readonly (readonly Point[])[];
  metrics: PolygonOptions & {
    durationMs: number;
    inputLoopCount: number;
    inputPointCount: number;
    loopCount: number;
    outputPointCount: number;
  };
  size: Size;
}

export interface PolygonOptions {
  /** Pixels with a higher value are inside. */
  threshold: number;
  /** In square pixels. */
  minArea: number;
  /** In pixels. */
  simplifyTolerance: number;
  smoothingIterations: number;
  maxPointsPerLoop: number;
}

type Loop = readonly Point[];

const DEFAULTS = {
  threshold: 127,
  minArea: 64,
  cornerDegrees: 135,
  simplifyTolerance: 1,
  smoothingIterations: 1,
  maxPointsPerLoop: 512,
};
/**
 * The direction of the outline is measured over this distance before and after a point. At the scale of single pixels,
 * every point would be a corner.
 */
const CORNER_REACH = 4;

export function maskAlphaToLoops(
  { alpha, width, height }: AlphaMask,
  given: Partial<PolygonOptions & { cornerDegrees: number }> = {},
): MaskPolygonResult {
  const startedAt = performance.now();
  const { cornerDegrees, ...options } = normalizeOptions(given);
  const traced = alpha.length === width * height ? traceLoops(alpha, width, height, options.threshold) : [];
  const loops = traced
    .filter((loop) => Math.abs(areaOf(loop)) >= options.minArea)
    .map((loop) => {
      let smooth: Loop = loop;
      for (let pass = 0; pass < options.smoothingIterations; pass += 1) smooth = cutCorners(smooth, cornerDegrees);
      return simplify(smooth, options);
    })
    .filter((loop) => loop.length >= 3);
  const count = (all: readonly Loop[]) => all.reduce((sum, loop) => sum + loop.length, 0);
  return {
    coordinateSpace: 'source-alpha',
    loops,
    metrics: {
      durationMs: performance.now() - startedAt,
      inputLoopCount: traced.length,
      inputPointCount: count(traced),
      loopCount: loops.length,
      outputPointCount: count(loops),
      ...options,
    },
    size: { width, height },
  };
}

/** Zero and missing values are replaced by the defaults. */
function normalizeOptions(given: Partial<typeof DEFAULTS>): typeof DEFAULTS {
  const read = (name: keyof typeof DEFAULTS, least: number, most = Number.POSITIVE_INFINITY) =>
    Math.min(most, Math.max(least, Number(given[name]) || DEFAULTS[name]));
  return {
    threshold: Math.round(read('threshold', 0, 254)),
    minArea: read('minArea', 0),
    cornerDegrees: read('cornerDegrees', 0, 180),
    simplifyTolerance: read('simplifyTolerance', 0),
    smoothingIterations: Math.round(read('smoothingIterations', 0)),
    maxPointsPerLoop: Math.round(read('maxPointsPerLoop', 12)),
  };
}

/** Follows the border of the area with the inside on the right. So outer outlines run clockwise on the screen. */
function traceLoops(alpha: Uint8Array, width: number, height: number, threshold: number): Point[][] {
  const isInside = (x: number, y: number) =>
    x >= 0 && y >= 0 && x < width && y < height && (alpha[y * width + x] ?? 0) > threshold;
  const stride = width + 1;
  /**
   * Maps each corner to the ends of the edges that start there. If pixels only touch diagonally, two edges start at the
   * same corner.
   */
  const edges = new Map<number, number[]>();
  const addEdge = (from: number, to: number) => {
    const ends = edges.get(from);
    if (ends) ends.push(to);
    else edges.set(from, [to]);
  };
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      if (!isInside(x, y)) continue;
      const corner = y * stride + x;
      if (!isInside(x, y - 1)) addEdge(corner, corner + 1);
      if (!isInside(x + 1, y)) addEdge(corner + 1, corner + 1 + stride);
      if (!isInside(x, y + 1)) addEdge(corner + 1 + stride, corner + stride);
      if (!isInside(x - 1, y)) addEdge(corner + stride, corner);
    }
  }
  const loops: Point[][] = [];
  for (const [start, ends] of edges) {
    while (ends.length) {
      const loop: Point[] = [];
      let corner = start;
      do {
        loop.push({ x: corner % stride, y: Math.floor(corner / stride) });
        corner = edges.get(corner)?.pop() ?? start;
      } while (corner !== start);
      loops.push(loop);
    }
  }
  return loops;
}

export function areaOf(loop: Loop): number {
  let double = 0;
  for (const [index, { x, y }] of loop.entries()) {
    const next = loop[(index + 1) % loop.length];
    if (next) double += x * next.y - next.x * y;
  }
  return double / 2;
}

/**
 * Rounds the outline by replacing every point with two points on its edges. Sharp corners are kept, because they belong
 * to the shape.
 */
function cutCorners(loop: Loop, cornerDegrees: number): Loop {
  if (loop.length < 3) return loop;
  return loop.flatMap((point, index) => {
    const next = loop[(index + 1) % loop.length] ?? point;
    const between = (share: number) => ({
      x: point.x + (next.x - point.x) * share,
      y: point.y + (next.y - point.y) * share,
    });
    const cuts = [between(0.25), between(0.75)];
    return isCorner(loop, index, cornerDegrees) ? [point, ...cuts] : cuts;
  });
}

function isCorner(loop: Loop, index: number, cornerDegrees: number): boolean {
  const reach = Math.min(CORNER_REACH, Math.floor(loop.length / 4) || 1);
  const point = loop[index];
  const before = loop[(index - reach + loop.length) % loop.length];
  const after = loop[(index + reach) % loop.length];
  if (!point || !before || !after) return false;
  const [x1, y1, x2, y2] = [before.x - point.x, before.y - point.y, after.x - point.x, after.y - point.y];
  const cosine = (x1 * x2 + y1 * y2) / (Math.hypot(x1, y1) * Math.hypot(x2, y2) || 1);
  return Math.acos(Math.min(1, Math.max(-1, cosine))) * (180 / Math.PI) < cornerDegrees;
}

/** Removes points that lie on the line between others. The tolerance increases until few enough points are left. */
function simplify(loop: Loop, { simplifyTolerance, maxPointsPerLoop }: PolygonOptions): Loop {
  let tolerance = simplifyTolerance;
  let simple = dropPoints(loop, tolerance);
  while (simple.length > maxPointsPerLoop) {
    tolerance = Math.max(tolerance, 0.5) * 1.5;
    simple = dropPoints(loop, tolerance);
  }
  return simple;
}

/** Applies the Douglas–Peucker algorithm to both halves of the closed outline. */
function dropPoints(loop: Loop, tolerance: number): Loop {
  const half = Math.floor(loop.length / 2);
  const kept = new Set([0, half]);
  const waiting: [number, number][] = [
    [0, half],
    [half, loop.length],
  ];
  for (let span = waiting.pop(); span; span = waiting.pop()) {
    const [first, last] = span;
    const [start, end] = [loop[first], loop[last % loop.length]];
    if (!start || !end) continue;
    let [farthest, distance] = [-1, tolerance];
    for (let index = first + 1; index < last; index += 1) {
      const found = distanceTo(loop[index] ?? start, start, end);
      if (found > distance) [farthest, distance] = [index, found];
    }
    if (farthest < 0) continue;
    kept.add(farthest);
    waiting.push([first, farthest], [farthest, last]);
  }
  return loop.filter((_, index) => kept.has(index));
}

function distanceTo(point: Point, start: Point, end: Point): number {
  const [x, y] = [end.x - start.x, end.y - start.y];
  const length = Math.hypot(x, y);
  if (!length) return Math.hypot(point.x - start.x, point.y - start.y);
  return Math.abs(x * (start.y - point.y) - (start.x - point.x) * y) / length;
}
