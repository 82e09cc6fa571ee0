/** Finds the walls in the 3D points of a photo. Walls along the axes of the room get exactly their direction. */
import type { Size } from '../../../../shared/board/model.ts';
import { add, createRandom, cross, dot, normalize, radians, type Vector, vectorAt } from './vectors.ts';

export interface WallFace {
  /** Horizontal, and points towards the camera. */
  n: Vector;
  /** n · p for all points p of the wall. */
  signedD: number;
  /** The visible part of the wall, from left to right and from bottom to top, in meters from the camera. */
  across: Range;
  upwards: Range;
  /** The share of all wall points in the photo. */
  share: number;
}

export type Range = readonly [from: number, to: number];

export interface PointMaps {
  metricPoints: ArrayLike<number>;
  normals: ArrayLike<number>;
  validMask: Uint8Array;
  size: Size;
}

interface Sample {
  point: Vector;
  normal: Vector;
}

const MOST_SAMPLES = 6000;
const MOST_FACES = 6;
const LEAST_SHARE = 0.04;
const ATTEMPTS = 120;
/** The normals of walls are horizontal, up to this slope. */
const MOST_SLOPE = Math.sin(radians(15));
const SAME_DIRECTION = Math.cos(radians(15));
/** Walls are aligned with the axes of the room up to this angle. */
const SNAP = Math.cos(radians(8));
/** The distance of a point from its wall, as a share of its distance from the camera. */
const THRESHOLD = 0.015;
/** Points beyond a wider gap belong to another part of the wall. Furniture and doors are narrower. */
const WIDEST_GAP_M = 2.5;
const LEAST_SEGMENT = 0.1;

/** `up` is the normal of the floor, and `axes` are the horizontal directions of the room. */
export function findWallFaces(maps: PointMaps, up: Vector, axes: readonly Vector[]): WallFace[] {
  const random = createRandom();
  const samples = wallSamples(maps, up);
  const faces: WallFace[] = [];
  let rest = samples;
  while (faces.length < MOST_FACES) {
    const plane = largestPlane(rest, { up, axes, random });
    if (!plane || plane.inliers.length < Math.max(3, samples.length * LEAST_SHARE)) break;
    const { inliers, ...wall } = plane;
    const right = rightOf(wall.n, up);
    const across = largestSegment(inliers.map(({ point }) => dot(right, point)));
    const upwards = rangeOf(inliers.map(({ point }) => dot(up, point)));
    faces.push({ ...wall, across, upwards, share: inliers.length / samples.length });
    const found = new Set(inliers);
    rest = rest.filter((sample) => !found.has(sample));
  }
  return faces;
}

/** The direction along the wall that points to the right as seen from the camera. */
export function rightOf(n: Vector, up: Vector): Vector {
  return cross(up, n);
}

function wallSamples({ metricPoints, normals, validMask, size }: PointMaps, up: Vector): Sample[] {
  const step = Math.max(1, Math.floor(Math.sqrt((size.width * size.height) / MOST_SAMPLES)));
  const samples: Sample[] = [];
  for (let row = 0; row < size.height; row += step) {
    for (let column = 0; column < size.width; column += step) {
      const pixel = row * size.width + column;
      const normal = normalize(vectorAt(normals, pixel));
      if (!validMask[pixel] || !normal || !(Math.abs(dot(normal, up)) < MOST_SLOPE)) continue;
      samples.push({ point: vectorAt(metricPoints, pixel), normal });
    }
  }
  return samples;
}

interface Search {
  up: Vector;
  axes: readonly Vector[];
  random: () => number;
}

/** Each sample proposes the plane through its point with its normal. The plane with the most points is refined. */
function largestPlane(samples: readonly Sample[], { up, axes, random }: Search) {
  let best: { n: Vector; signedD: number; inliers: readonly Sample[] } | null = null;
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const sample = samples[Math.floor(random() * samples.length)];
    const n = sample && horizontal(sample.normal, up);
    if (!n) continue;
    const plane = { n, signedD: dot(n, sample.point) };
    const inliers = samples.filter((each) => isOnPlane(each, plane));
    if (inliers.length > (best?.inliers.length ?? 0)) best = { ...plane, inliers };
  }
  if (!best) return null;
  const mean = best.inliers.reduce((sum, { normal }) => add(sum, normal), [0, 0, 0] as Vector);
  const n = snapNormalToRoomAxes(horizontal(mean, up) ?? best.n, axes);
  const distances = best.inliers.map(({ point }) => dot(n, point)).toSorted((one, other) => one - other);
  const plane = { n, signedD: distances[Math.floor(distances.length / 2)] ?? best.signedD };
  return { ...plane, inliers: samples.filter((each) => isOnPlane(each, plane)) };
}

function isOnPlane({ point, normal }: Sample, { n, signedD }: { n: Vector; signedD: number }): boolean {
  return Math.abs(dot(n, point) - signedD) < THRESHOLD * Math.hypot(...point) && dot(n, normal) > SAME_DIRECTION;
}

function horizontal(vector: Vector, up: Vector): Vector | null {
  return normalize(add(vector, up, -dot(vector, up)));
}

/** Oblique walls keep their direction. */
export function snapNormalToRoomAxes(normal: Vector, axes: readonly Vector[]): Vector {
  const directions = axes.flatMap((axis) => [axis, add([0, 0, 0], axis, -1)]);
  return directions.find((direction) => dot(direction, normal) > SNAP) ?? normal;
}

/** Ignores small parts far away, for example a wall in another room that is seen through a door. */
function largestSegment(positions: readonly number[]): Range {
  const sorted = positions.toSorted((one, other) => one - other);
  const segments: number[][] = [];
  for (const position of sorted) {
    const last = segments.at(-1);
    if (last && position - (last.at(-1) ?? position) <= WIDEST_GAP_M) last.push(position);
    else segments.push([position]);
  }
  return rangeOf(segments.filter(({ length }) => length >= positions.length * LEAST_SEGMENT).flat());
}

/** Leaves out the outermost points, because they are often wrong. */
function rangeOf(positions: readonly number[]): Range {
  const sorted = positions.toSorted((one, other) => one - other);
  const at = (share: number) => sorted[Math.round((sorted.length - 1) * share)] ?? 0;
  return [at(0.005), at(0.995)];
}
