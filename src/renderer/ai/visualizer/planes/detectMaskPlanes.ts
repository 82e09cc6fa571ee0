import type { Point, Size } from '../../../../shared/board/model.ts';
import type { AlphaMask, SurfaceType } from '../../../../shared/vision/masks.ts';
import { type MeasuredPlane, PLANE_IDS, type PlaneId, type RoomCage } from '../../../../shared/vision/roomCage.ts';
import { isPointOnPlane, listTexturePlanes, type MappedPlane, mappedPlane } from './texturePlanes.ts';

/** A plane with fewer points is only touched by the edge of the selection. */
const LEAST_POINTS = 12;
const LEAST_SHARE = 0.015;
const GRID = 128;
const UNIT = { width: 1, height: 1 };

/** Returns the planes that a selection covers, starting with the one that it covers most. */
export function detectMaskPlanes(cage: RoomCage, mask: AlphaMask, fallback: PlaneId): PlaneId[] {
  const covered = coveredPlanes(listTexturePlanes(cage, PLANE_IDS, UNIT), mask).map(({ id }) => id);
  return covered.length ? covered : [fallback];
}

/** The positions of the planes must be shares of the picture. */
function coveredPlanes<Plane extends MappedPlane>(planes: readonly Plane[], mask: AlphaMask): Plane[] {
  const points = selectedPoints(mask);
  return planes
    .map((plane) => ({ plane, count: points.filter((point) => isPointOnPlane(plane, point)).length }))
    .filter(({ count }) => count >= Math.max(LEAST_POINTS, LEAST_SHARE * points.length))
    .sort((one, other) => other.count - one.count)
    .map(({ plane }) => plane);
}

/** Returns points of a grid over the selection, as shares of the picture. */
function selectedPoints({ width, height, alpha }: AlphaMask): Point[] {
  const points: Point[] = [];
  const step = Math.max(1, Math.floor(Math.max(width, height) / GRID));
  for (let y = step >> 1; y < height; y += step) {
    for (let x = step >> 1; x < width; x += step) {
      if ((alpha[y * width + x] ?? 0) >= 128) points.push({ x: (x + 0.5) / width, y: (y + 0.5) / height });
    }
  }
  return points;
}

const WALLS: readonly PlaneId[] = ['front', 'left', 'right'];

/** A floor always uses the floor plane, even if the cage does not reach its edges yet. */
export function planesOf(type: SurfaceType, cage: RoomCage, mask: AlphaMask): PlaneId[] {
  if (type === 'ceiling') return ['ceiling'];
  if (type === 'floor' || type === 'rug') return ['floor'];
  const walls = detectMaskPlanes(cage, mask, 'front').filter((id) => WALLS.includes(id));
  return walls.length ? walls : ['front'];
}

export interface RoomPlanes {
  cage: RoomCage;
  /** Empty if the room was not measured, or if the user has adjusted the cage. */
  measuredPlanes: readonly MeasuredPlane[];
}

/** Returns the planes for the material of a selection. Measured ones are preferred, because they have their real size. */
export function planesForMaterial(
  type: SurfaceType,
  { cage, measuredPlanes }: RoomPlanes,
  mask: AlphaMask,
  size: Size,
): MappedPlane[] {
  const kind = type === 'ceiling' ? 'ceiling' : type === 'floor' || type === 'rug' ? 'floor' : 'wall';
  const candidates = measuredPlanes.flatMap((plane) => {
    const mapped = plane.kind === kind ? mappedPlane(plane.points, plane, UNIT) : null;
    return mapped ? [{ ...mapped, plane }] : [];
  });
  const covered = new Set(kind === 'wall' ? coveredPlanes(candidates, mask) : candidates);
  // In their original order, because a wall can cover those that follow.
  const measured = candidates.filter((candidate) => covered.has(candidate));
  if (!measured.length) return listTexturePlanes(cage, planesOf(type, cage, mask), size);
  return measured.flatMap(({ plane }) => mappedPlane(plane.points, plane, size) ?? []);
}
