/**
 * Calculates the real size of the walls and the floor of a room. The size can't be determined from a photo alone, so a
 * usual room height sets the scale. All planes share this scale, so that tiles have the same size everywhere.
 */
import type { Point, Size } from '../../../../shared/board/model.ts';
import { PLANE_IDS, type PlaneId, type RoomCage } from '../../../../shared/vision/roomCage.ts';
import { add, solveLinear3, type Vector } from '../../vision/geometry/vectors.ts';
import { planeQuads } from './cage.ts';

export interface WorldSize {
  widthM: number;
  heightM: number;
}

export const ROOM_HEIGHT_M = 2.4;

/**
 * The focal length as a share of the picture's longer side. Photos of rooms are mostly taken with a wide-angle lens.
 */
const FOCAL_SHARE = 0.75;

/** The corner that each plane shares with the back wall: its index in the plane and in the wall. */
const SHARED_CORNERS = { floor: [0, 3], ceiling: [3, 0], left: [1, 0], right: [0, 1] } as const;

/** Leaves out planes whose corners don't form a rectangle in space. */
export function planeWorldSizes(cage: RoomCage, size: Size): ReadonlyMap<PlaneId, WorldSize> {
  const faces = planeQuads(cage);
  const wall = cornersInSpace(faces.front, size);
  const sizes = new Map<PlaneId, WorldSize>();
  if (!wall) return sizes;
  const wallScale = ROOM_HEIGHT_M / distance(wall[0], wall[3]);
  for (const id of PLANE_IDS) {
    const corners = id === 'front' ? wall : cornersInSpace(faces[id], size);
    if (!corners) continue;
    const [own, ofWall] = id === 'front' ? [0, 0] : SHARED_CORNERS[id];
    const scale = (wallScale * (wall[ofWall] as Vector)[2]) / (corners[own] as Vector)[2];
    sizes.set(id, {
      widthM: distance(corners[0], corners[1]) * scale,
      heightM: distance(corners[0], corners[3]) * scale,
    });
  }
  return sizes;
}

type Corners = readonly [Vector, Vector, Vector, Vector];

/**
 * Returns the corners in an arbitrary scale. The two diagonals of a parallelogram have the same center, which
 * determines the distance of each corner.
 */
function cornersInSpace(face: readonly [Point, Point, Point, Point], { width, height }: Size): Corners | null {
  const focal = FOCAL_SHARE * Math.max(width, height);
  const rayTo = ({ x, y }: Point): Vector => [((x - 0.5) * width) / focal, ((y - 0.5) * height) / focal, 1];
  const [a, b, c, d] = [rayTo(face[0]), rayTo(face[1]), rayTo(face[2]), rayTo(face[3])];
  const rows = [0, 1, 2].map((axis): Vector => [b[axis] ?? 0, -(c[axis] ?? 0), d[axis] ?? 0]);
  const depths = solveLinear3(rows, a);
  if (!depths?.every((depth) => depth > 0)) return null;
  const at = (ray: Vector, depth: number): Vector => add([0, 0, 0], ray, depth);
  const [ofB, ofC, ofD] = depths;
  return [a, at(b, ofB), at(c, ofC), at(d, ofD)];
}

function distance(one: Vector, other: Vector): number {
  return Math.hypot(one[0] - other[0], one[1] - other[1], one[2] - other[2]);
}
