/** Calculates the directions of a room, and the part of its floor that is visible in a photo. */
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { FloorPlaneEstimate } from './floorPlane.ts';
import type { Intrinsics } from './metricPoints.ts';
import type { FloorExtent } from './moge2CageAdapter.ts';
import { add, cross, dot, normalize, type Vector } from './vectors.ts';

export interface FloorBasis {
  /** The direction along the floor into the room. */
  depth: Vector;
  /** The direction along the floor to the right. */
  lateral: Vector;
}

export type Floor = Extract<FloorPlaneEstimate, { ok: true }>;

const FORWARD: Vector = [0, 0, 1];
const WALL_MAX_SLOPE = 0.3;

/**
 * Returns the main direction of the walls, as an angle around the vertical axis. Returns null if no walls are visible.
 */
export function findRoomAxis(normals: ArrayLike<number>, validMask: Uint8Array): number | null {
  let [x, y] = [0, 0];
  for (let pixel = 0; pixel < validMask.length; pixel += 1) {
    const [nx = 0, ny = 0, nz = 0] = [normals[pixel * 3], normals[pixel * 3 + 1], normals[pixel * 3 + 2]];
    if (!validMask[pixel] || !(Math.abs(ny) < WALL_MAX_SLOPE)) continue;
    // The angle is multiplied by four, which gives the same value for all four walls.
    const angle = 4 * Math.atan2(nx, nz);
    x += Math.cos(angle);
    y += Math.sin(angle);
  }
  return x || y ? Math.atan2(y, x) / 4 : null;
}

/** If no walls are visible, the directions of the camera are used. */
export function floorBasisFromRoomAxis(n: Vector, thetaDom: number | null): FloorBasis | null {
  const angles = thetaDom === null ? [0] : [thetaDom, thetaDom + Math.PI / 2];
  const directions = angles
    .map((angle): Vector => [Math.sin(angle), 0, Math.cos(angle)])
    .map((horizontal) => normalize(add(horizontal, n, -dot(horizontal, n))))
    .filter((direction) => direction !== null);
  const [direction] = directions.toSorted((one, other) => Math.abs(dot(other, FORWARD)) - Math.abs(dot(one, FORWARD)));
  if (!direction) return null;
  const depth: Vector = dot(direction, FORWARD) < 0 ? add([0, 0, 0], direction, -1) : direction;
  const lateral = normalize(cross(depth, n));
  return lateral && { depth, lateral: lateral[0] < 0 ? add([0, 0, 0], lateral, -1) : lateral };
}

/** Leaves out the outermost points, because they are often wrong. */
export function measureFloorExtent({ inliers }: Pick<Floor, 'inliers'>, { depth, lateral }: FloorBasis): FloorExtent {
  const along = (axis: Vector) => inliers.map((point) => dot(point, axis)).toSorted((one, other) => one - other);
  const [u, v] = [along(lateral), along(depth)];
  const percentile = (values: readonly number[], share: number) => values[Math.round((values.length - 1) * share)] ?? 0;
  return {
    u05: percentile(u, 0.05),
    u95: percentile(u, 0.95),
    v05: percentile(v, 0.05),
    v50: percentile(v, 0.5),
    v95: percentile(v, 0.95),
  };
}

/** Returns the vanishing point of lines in this direction, or null if they are parallel to the picture. */
export function vanishingPointOf(direction: Vector, intrinsics: Intrinsics, size: Size): Point | null {
  return Math.abs(direction[2]) > 1e-6 ? projected(direction, intrinsics, size) : null;
}

/** Returns the line a·x + b·y + c = 0 on which all horizontal lines vanish, in pixels. `up` is the normal of the floor. */
export function horizonLineOf(up: Vector, { fx, fy, cx, cy }: Intrinsics): Vector {
  const [a, b] = [up[0] / fx, up[1] / fy];
  return [a, b, up[2] - a * cx - b * cy];
}

/** Returns the position as shares of the picture. */
export function projected([x, y, z]: Vector, { fx, fy, cx, cy }: Intrinsics, { width, height }: Size): Point {
  return { x: ((fx * x) / z + cx) / width, y: ((fy * y) / z + cy) / height };
}
