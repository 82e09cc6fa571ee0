/** Detects the floor in the 3D points of a photo: the lowest large plane that faces upwards. */
import type { Size } from '../../../../shared/board/model.ts';
import {
  buildFloorPlaneDiagnostics,
  FLOOR_GATE,
  type FloorGate,
  type FloorPlaneDiagnostics,
  type GateReason,
  type PlaneCandidate,
  selectFloorPlane,
} from './floorGate.ts';
import {
  add,
  centroidOf,
  createRandom,
  cross,
  degrees,
  dot,
  normalize,
  radians,
  solveLinear3,
  type Vector,
  vectorAt,
} from './vectors.ts';

/**
 * Every point p of the plane satisfies dot(n, p) = signedD. Because n points upwards, a floor
 * below the camera has a negative signedD: -1.5 for a camera at 1.5 m, with d = 1.5.
 */
export type FloorPlaneEstimate =
  | {
      ok: true;
      n: Vector;
      d: number;
      signedD: number;
      /** A point on the floor, in the middle of its visible part. */
      X0Seed: Vector;
      inliers: readonly Vector[];
      selectionMode: 'gated' | 'fallback';
      fallbackReason: GateReason | null;
      candidatePlanes: FloorPlaneDiagnostics;
    }
  | { ok: false; reason: string; candidatePlanes?: FloorPlaneDiagnostics };

export interface FloorOptions extends Partial<FloorGate> {
  /** The lower part of the picture in which the floor is searched, as a share of its height. */
  bottomFraction?: number;
}

/**
 * The y axis of the camera points down, so upwards is negative.
 */
const UP: Vector = [0, -1, 0];
const BOTTOM_FRACTION = 0.6;
/**
 * Applies to single pixels. The fitted plane has to pass the stricter angle of the gate
 * afterwards.
 */
const NORMAL_MAX_ANGLE_DEG = 25;
const THRESHOLD_RATIO = 0.01;
/**
 * The search goes by size, so a floor that would only come fourth never reaches the gate.
 */
const MAX_PLANES = 3;
const PLANE_MIN_INLIER_RATIO = 0.06;
const ITERATIONS = 300;

export function estimateFloorPlane(
  metricPoints: Float64Array,
  normals: ArrayLike<number>,
  validMask: Uint8Array,
  { width, height }: Size,
  { bottomFraction, ...limits }: FloorOptions = {},
): FloorPlaneEstimate {
  const candidates: Vector[] = [];
  const normalMinDot = Math.cos(radians(NORMAL_MAX_ANGLE_DEG));
  // A fraction of 0 also selects the default. For a height of 120 and a fraction of 0.6, the
  // search starts at row 48.
  const firstRow = Math.floor(height * (1 - (bottomFraction || BOTTOM_FRACTION)));
  for (let pixel = firstRow * width; pixel < width * height; pixel += 1) {
    // The negated y is the dot product with UP, compared with the cosine of 25 degrees, about
    // 0.906. The condition is written as a negation so that NaN is rejected too.
    if (!validMask[pixel] || !(-(normals[pixel * 3 + 1] ?? 0) > normalMinDot)) continue;
    const point = vectorAt(metricPoints, pixel);
    if (point.every(Number.isFinite)) candidates.push(point);
  }
  if (candidates.length < 3) return { ok: false, reason: 'not enough floor candidates' };

  const depths = candidates.map(([, , z]) => z).toSorted((one, other) => one - other);
  // The tolerance is 1% of the median depth: 3 cm if half of the points are closer than 3 m. The
  // lower limit keeps it positive.
  const threshold = Math.max((depths[Math.floor(depths.length / 2)] ?? 0) * THRESHOLD_RATIO, 1e-6);
  const { planes, ...search } = findPlanes(candidates, threshold);
  const gate = { ...FLOOR_GATE, ...limits };
  // The area is judged against the whole picture, not just the part that was searched.
  const selection = selectFloorPlane(planes, gate, width * height);
  const candidatePlanes = buildFloorPlaneDiagnostics(planes, selection, gate, search);
  const { selected, selectionMode, fallbackReason } = selection;
  // Both conditions mean the same; the second one removes 'none' from the type for the result
  // below.
  if (!selected || selectionMode === 'none') {
    const reason = planes.length ? 'no floor plane passed distance and angle filters' : 'RANSAC did not find a plane';
    return { ok: false, reason, candidatePlanes };
  }
  const { n, d, signedD, inliers } = selected;
  const floor = { n, d, signedD, X0Seed: centroidOf(inliers), inliers };
  return { ok: true, ...floor, selectionMode, fallbackReason, candidatePlanes };
}

/** Finds the largest plane first, removes its points, and repeats the search. */
function findPlanes(candidates: readonly Vector[], threshold: number) {
  const random = createRandom();
  const planes: PlaneCandidate[] = [];
  // Relates to all candidates, not to what is left, so later planes must be just as large: 60
  // points out of 1000.
  const minInlierCount = Math.max(3, Math.ceil(candidates.length * PLANE_MIN_INLIER_RATIO));
  let rest = candidates;
  while (planes.length < MAX_PLANES && rest.length >= 3) {
    const normal = ransacPlane(rest, threshold, random);
    const rough = normal && inliersOf(rest, normal, threshold);
    if (!rough || rough.length < 3) break;
    // The three random points give only a rough plane. It is fitted to all of its points, which
    // moves it slightly, so the inliers have to be collected again. If the fit fails, the rough
    // normal stays.
    const n = fitNormal(rough) ?? normal.n;
    const fitted = { n, signedD: dot(n, centroidOf(rough)) };
    const inliers = inliersOf(rest, fitted, threshold);
    // Ends the whole search, and the small plane is not reported.
    if (inliers.length < minInlierCount) break;
    // The dot product is clamped before the arccosine, because rounding can push it just above 1,
    // which would give NaN.
    planes.push({
      ...fitted,
      index: planes.length,
      d: Math.abs(fitted.signedD),
      inliers,
      inlierCount: inliers.length,
      sourcePointCount: rest.length,
      inlierRatio: inliers.length / rest.length,
      totalInlierRatio: inliers.length / candidates.length,
      angleToNegativeYDeg: degrees(Math.acos(Math.min(1, Math.max(-1, dot(n, UP))))),
    });
    // The exact opposite of the test in inliersOf, so no point can belong to two planes.
    rest = rest.filter((point) => Math.abs(dot(n, point) - fitted.signedD) > threshold);
  }
  return { planes, minInlierCount, remainingCount: rest.length, totalPointCount: candidates.length };
}

/** Tries planes through three random points (RANSAC), and returns the one that contains the most points. */
function ransacPlane(points: readonly Vector[], threshold: number, random: () => number) {
  let best: { n: Vector; signedD: number; count: number } | null = null;
  const pick = () => points[Math.floor(random() * points.length)] ?? [0, 0, 0];
  for (let attempt = 0; attempt < ITERATIONS; attempt += 1) {
    const [a, b, c] = [pick(), pick(), pick()];
    // A factor of -1 makes add subtract, so these are two edges of the triangle. Attempts that
    // yield no normal are skipped, but still count.
    const n = upwards(normalize(cross(add(b, a, -1), add(c, a, -1))));
    if (!n) continue;
    const signedD = dot(n, a);
    let count = 0;
    for (const point of points) if (Math.abs(dot(n, point) - signedD) <= threshold) count += 1;
    if (count > (best?.count ?? 0)) best = { n, signedD, count };
  }
  return best;
}

function inliersOf(points: readonly Vector[], { n, signedD }: { n: Vector; signedD: number }, threshold: number) {
  return points.filter((point) => Math.abs(dot(n, point) - signedD) <= threshold);
}

/**
 * Fits a plane with the least squares method, using errors in height. This always works, because floors are never
 * vertical.
 */
function fitNormal(points: readonly Vector[]): Vector | null {
  const center = centroidOf(points);
  let [xx, xz, zz, xy, zy] = [0, 0, 0, 0, 0];
  for (const point of points) {
    // Positions relative to the center remove the constant part of the plane, so only two slopes
    // remain unknown.
    const [x, y, z] = add(point, center, -1);
    xx += x * x;
    xz += x * z;
    zz += z * z;
    xy += x * y;
    zy += z * y;
  }
  // Solves y = s0 * x + s1 * z. The last row only fills the solver's third dimension and yields 0.
  const slopes = solveLinear3(
    [
      [xx, xz, 0],
      [xz, zz, 0],
      [0, 0, 1],
    ],
    [xy, zy, 0],
  );
  // A level floor has slopes of 0, which gives 0, -1, 0, the same as UP.
  return slopes && upwards(normalize([slopes[0], -1, slopes[1]]));
}

/**
 * Gives both possible normals of a plane the same sign. signedD must be calculated from the
 * result, not before.
 */
function upwards(normal: Vector | null): Vector | null {
  return normal && normal[1] > 0 ? [-normal[0], -normal[1], -normal[2]] : normal;
}
