/** Decides which of the planes in a photo is the floor. */
import type { Vector } from './vectors.ts';

export interface PlaneCandidate {
  index: number;
  /** Points upwards. */
  n: Vector;
  signedD: number;
  /** The distance between the camera and the plane, in meters. */
  d: number;
  inliers: readonly Vector[];
  inlierCount: number;
  /** The number of points that belonged to no plane when this one was found. */
  sourcePointCount: number;
  inlierRatio: number;
  /** The share of all possible floor points that lie on the plane. */
  totalInlierRatio: number;
  angleToNegativeYDeg: number;
}

export interface FloorGate {
  maxAngleDeg: number;
  minDistanceMeters: number;
  maxDistanceMeters: number;
  minImageAreaRatio: number;
  minTotalInlierRatio: number;
}

export const FLOOR_GATE: FloorGate = {
  maxAngleDeg: 20,
  minDistanceMeters: 0.5,
  maxDistanceMeters: 3.5,
  minImageAreaRatio: 0.02,
  minTotalInlierRatio: 0.15,
};

export type GateTest = 'angle' | 'distanceMin' | 'distanceMax' | 'imageArea' | 'floorShare';

const REASONS = {
  angle: 'floor_plane_angle_out_of_range',
  distanceMin: 'floor_plane_distance_out_of_range',
  distanceMax: 'floor_plane_distance_out_of_range',
  imageArea: 'floor_area_too_small',
  floorShare: 'floor_share_too_low',
} as const satisfies Record<GateTest, string>;

export type GateReason = (typeof REASONS)[GateTest];

export interface GateEvaluation {
  ok: boolean;
  failures: readonly GateTest[];
  /** Of the first failed test. */
  reason: GateReason | null;
  imageAreaRatio: number;
  /** How close the worst value is to its limit, from 0 to 1. */
  closestScore: number;
  /** True if the plane can be the floor when no plane passes all tests. */
  fallbackEligible: boolean;
}

export type GatedPlane = Pick<PlaneCandidate, 'd' | 'inlierCount' | 'totalInlierRatio' | 'angleToNegativeYDeg'>;

export function evaluateFloorGate(plane: GatedPlane, gate: FloorGate, imagePixelCount: number): GateEvaluation {
  const imageAreaRatio = plane.inlierCount / imagePixelCount;
  const atMost = (value: number, limit: number) => (value <= limit ? 1 : limit / value);
  const atLeast = (value: number, limit: number) => (value >= limit ? 1 : value / limit);
  const scores: Readonly<Record<GateTest, number>> = {
    angle: atMost(plane.angleToNegativeYDeg, gate.maxAngleDeg),
    distanceMin: atLeast(plane.d, gate.minDistanceMeters),
    distanceMax: atMost(plane.d, gate.maxDistanceMeters),
    imageArea: atLeast(imageAreaRatio, gate.minImageAreaRatio),
    floorShare: atLeast(plane.totalInlierRatio, gate.minTotalInlierRatio),
  };
  // Values that are not finite have no score of 1 and fail as well.
  const failures = (Object.keys(scores) as GateTest[]).filter((test) => scores[test] !== 1);
  const [first] = failures;
  return {
    ok: first === undefined,
    failures,
    reason: first ? REASONS[first] : null,
    imageAreaRatio,
    closestScore: Math.min(...Object.values(scores)),
    fallbackEligible: !failures.includes('angle') && !failures.includes('distanceMin'),
  };
}

export interface FloorPlaneSelection {
  selected: PlaneCandidate | null;
  /** By the index of the plane. */
  evaluations: readonly GateEvaluation[];
  selectionMode: 'gated' | 'fallback' | 'none';
  /** The reason why no plane passed all tests; null if one did. */
  fallbackReason: GateReason | null;
}

/** Both a floor and a table top can pass all tests. The floor is the lower one. */
export function selectFloorPlane(
  planes: readonly PlaneCandidate[],
  gate: FloorGate,
  imagePixelCount: number,
): FloorPlaneSelection {
  const evaluations = planes.map((plane) => evaluateFloorGate(plane, gate, imagePixelCount));
  const found = planes.flatMap((plane, index) => {
    const evaluation = evaluations[index];
    return evaluation ? [{ plane, ...evaluation }] : [];
  });
  const [lowest] = found.filter(({ ok }) => ok).toSorted((one, other) => other.plane.d - one.plane.d);
  if (lowest) return { selected: lowest.plane, evaluations, selectionMode: 'gated', fallbackReason: null };
  const [closest] = found
    .filter(({ fallbackEligible }) => fallbackEligible)
    .toSorted((a, b) => a.failures.length - b.failures.length || b.closestScore - a.closestScore);
  if (!closest) return { selected: null, evaluations, selectionMode: 'none', fallbackReason: null };
  return { selected: closest.plane, evaluations, selectionMode: 'fallback', fallbackReason: closest.reason };
}

/** Describes every plane that was found, to explain why a floor was or wasn't detected. */
export function buildFloorPlaneDiagnostics(
  planes: readonly PlaneCandidate[],
  { selected, evaluations, selectionMode, fallbackReason }: FloorPlaneSelection,
  gate: FloorGate,
  search: { minInlierCount: number; remainingCount: number; totalPointCount: number },
) {
  return {
    ...gate,
    ...search,
    selectionMode,
    fallbackReason,
    acceptedCount: evaluations.filter(({ ok }) => ok).length,
    count: planes.length,
    selectedIndex: selected?.index ?? null,
    planes: planes.map(({ n: _, inliers: __, ...plane }, index) => {
      const { ok = false, failures = [], reason = null, imageAreaRatio = 0 } = evaluations[index] ?? {};
      return { ...plane, imageAreaRatio, gatePass: ok, gateFailures: failures, gateReason: reason };
    }),
  };
}

export type FloorPlaneDiagnostics = ReturnType<typeof buildFloorPlaneDiagnostics>;
