/** Detects the floor in the 3D points of a photo: the lowest large plane that faces upwards. */
import type { Size } from '../../../../shared/board/model.ts';
import { add, cross, dot, normalize, solveLinear3, type Vector, vectorAt } from './vectors.ts';

export interface PlaneCandidate {
  index: number;
  /** Points upwards. */
  n: Vector;
  /** The distance between the camera and the plane, in meters. */
  d: number;
  inliers: readonly Vector[];
  /** The share of all possible floor points that lie on the plane. */
  totalInlierRatio: number;
  angleToNegativeYDeg: number;
}

export type FloorPlaneEstimate =
  | {
      ok: true;
      n: Vector;
      d: number;
      /** A point on the floor, in the middle of its visible part. */
      X0Seed: Vector;
      inliers: readonly Vector[];
      selectionMode: 'gated' | 'fallback';
      /** The reason why no plane passed all tests; null if one did. */
      fallbackReason: GateReason | null;
    }
  | { ok: false; reason: string };

export type GateReason =
  | 'floor_plane_angle_out_of_range'
  | 'floor_plane_distance_out_of_range'
  | 'floor_area_too_small'
  | 'floor_share_too_low';

export interface FloorOptions {
  /** The lower part of the picture in which the floor is searched, as a share of its height. */
  bottomFraction?: number;
}

const UP: Vector = [0, -1, 0];
const NORMAL_MAX_ANGLE_DEG = 25;
const THRESHOLD_RATIO = 0.01;
const MAX_PLANES = 3;
const PLANE_MIN_INLIER_RATIO = 0.06;
const ITERATIONS = 300;
const GATE = {
  maxAngleDeg: 20,
  minDistanceMeters: 0.5,
  maxDistanceMeters: 3.5,
  minImageAreaRatio: 0.02,
  minTotalInlierRatio: 0.15,
};

export function estimateFloorPlane(
  metricPoints: Float64Array,
  normals: ArrayLike<number>,
  validMask: Uint8Array,
  { width, height }: Size,
  { bottomFraction = 0.6 }: FloorOptions = {},
): FloorPlaneEstimate {
  const candidates: Vector[] = [];
  const normalMinDot = Math.cos(radians(NORMAL_MAX_ANGLE_DEG));
  for (let pixel = Math.floor(height * (1 - bottomFraction)) * width; pixel < width * height; pixel += 1) {
    if (!validMask[pixel] || !(-(normals[pixel * 3 + 1] ?? 0) > normalMinDot)) continue;
    const point = vectorAt(metricPoints, pixel);
    if (point.every(Number.isFinite)) candidates.push(point);
  }
  if (candidates.length < 3) return { ok: false, reason: 'not enough floor candidates' };

  const depths = candidates.map(([, , z]) => z).toSorted((one, other) => one - other);
  const threshold = Math.max((depths[Math.floor(depths.length / 2)] ?? 0) * THRESHOLD_RATIO, 1e-6);
  const planes = findPlanes(candidates, threshold);
  const selection = selectFloorPlane(planes, width * height);
  if (!selection) {
    const reason = planes.length ? 'no floor plane passed distance and angle filters' : 'RANSAC did not find a plane';
    return { ok: false, reason };
  }
  const { plane, ...outcome } = selection;
  const { n, d, inliers } = plane;
  return { ok: true, n, d, X0Seed: centroidOf(inliers), inliers, ...outcome };
}

/** Finds the largest plane first, removes its points, and repeats the search. */
function findPlanes(candidates: readonly Vector[], threshold: number): PlaneCandidate[] {
  const random = createRandom();
  const planes: PlaneCandidate[] = [];
  let rest = candidates;
  while (planes.length < MAX_PLANES && rest.length >= 3) {
    const normal = ransacPlane(rest, threshold, random);
    const rough = normal && inliersOf(rest, normal, threshold);
    if (!rough || rough.length < 3) break;
    const n = fitNormal(rough) ?? normal.n;
    const plane = { n, signedD: dot(n, centroidOf(rough)) };
    const inliers = inliersOf(rest, plane, threshold);
    if (inliers.length < Math.max(3, candidates.length * PLANE_MIN_INLIER_RATIO)) break;
    planes.push({
      index: planes.length,
      n,
      d: Math.abs(plane.signedD),
      inliers,
      totalInlierRatio: inliers.length / candidates.length,
      angleToNegativeYDeg: degrees(Math.acos(Math.min(1, Math.max(-1, dot(n, UP))))),
    });
    rest = rest.filter((point) => Math.abs(dot(n, point) - plane.signedD) > threshold);
  }
  return planes;
}

/** Tries planes through three random points (RANSAC), and returns the one that contains the most points. */
function ransacPlane(points: readonly Vector[], threshold: number, random: () => number) {
  let best: { n: Vector; signedD: number; count: number } | null = null;
  const pick = () => points[Math.floor(random() * points.length)] ?? [0, 0, 0];
  for (let attempt = 0; attempt < ITERATIONS; attempt += 1) {
    const [a, b, c] = [pick(), pick(), pick()];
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
    const [x, y, z] = add(point, center, -1);
    xx += x * x;
    xz += x * z;
    zz += z * z;
    xy += x * y;
    zy += z * y;
  }
  const slopes = solveLinear3(
    [
      [xx, xz, 0],
      [xz, zz, 0],
      [0, 0, 1],
    ],
    [xy, zy, 0],
  );
  return slopes && upwards(normalize([slopes[0], -1, slopes[1]]));
}

/** Both a floor and a table top can pass all tests. The floor is the lower one. */
function selectFloorPlane(planes: readonly PlaneCandidate[], imagePixelCount: number) {
  const evaluated = planes.map((plane) => ({ plane, ...evaluateFloorGate(plane, imagePixelCount) }));
  const accepted = evaluated.filter(({ reasons }) => reasons.length === 0);
  const [lowest] = accepted.toSorted((one, other) => other.plane.d - one.plane.d);
  if (lowest) return { plane: lowest.plane, selectionMode: 'gated' as const, fallbackReason: null };
  const eligible = evaluated.filter(({ isFallback }) => isFallback);
  const [closest] = eligible.toSorted((one, other) => one.reasons.length - other.reasons.length);
  if (!closest) return null;
  const [fallbackReason = null] = closest.reasons;
  return { plane: closest.plane, selectionMode: 'fallback' as const, fallbackReason };
}

export function evaluateFloorGate(plane: Omit<PlaneCandidate, 'index' | 'n'>, imagePixelCount: number) {
  const isUpright = plane.angleToNegativeYDeg <= GATE.maxAngleDeg;
  const isFarEnough = plane.d >= GATE.minDistanceMeters;
  const tests: [boolean, GateReason][] = [
    [isUpright, 'floor_plane_angle_out_of_range'],
    [isFarEnough && plane.d <= GATE.maxDistanceMeters, 'floor_plane_distance_out_of_range'],
    [plane.inliers.length / imagePixelCount >= GATE.minImageAreaRatio, 'floor_area_too_small'],
    [plane.totalInlierRatio >= GATE.minTotalInlierRatio, 'floor_share_too_low'],
  ];
  const reasons = tests.flatMap(([passes, reason]) => (passes ? [] : [reason]));
  return { reasons, isFallback: isUpright && isFarEnough };
}

function centroidOf(points: readonly Vector[]): Vector {
  const [x, y, z] = points.reduce((sum, point) => add(sum, point), [0, 0, 0] as Vector);
  return [x / points.length, y / points.length, z / points.length];
}

function upwards(normal: Vector | null): Vector | null {
  return normal && normal[1] > 0 ? [-normal[0], -normal[1], -normal[2]] : normal;
}

/** A random number generator with a fixed seed, so that the same picture always gives the same result. */
function createRandom(): () => number {
  let state = 1;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

function radians(angle: number): number {
  return (angle * Math.PI) / 180;
}

function degrees(angle: number): number {
  return (angle * 180) / Math.PI;
}
