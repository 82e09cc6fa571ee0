import type { AlphaMask, SurfaceType } from '../../../../shared/vision/masks.ts';
import { PLANE_IDS, type PlaneId, type RoomCage } from '../../../../shared/vision/roomCage.ts';
import { isPointOnPlane, listTexturePlanes } from './texturePlanes.ts';

/** A plane with fewer points is only touched by the edge of the selection. */
const LEAST_POINTS = 12;
const LEAST_SHARE = 0.015;
const GRID = 128;
const UNIT = { width: 1, height: 1 };

/** Returns the planes that a selection covers, starting with the one that it covers most. */
export function detectMaskPlanes(cage: RoomCage, { width, height, alpha }: AlphaMask, fallback: PlaneId): PlaneId[] {
  const planes = listTexturePlanes(cage, PLANE_IDS, UNIT).map((plane) => ({ plane, count: 0 }));
  const step = Math.max(1, Math.floor(Math.max(width, height) / GRID));
  let points = 0;
  for (let y = step >> 1; y < height; y += step) {
    for (let x = step >> 1; x < width; x += step) {
      if ((alpha[y * width + x] ?? 0) < 128) continue;
      points += 1;
      const point = { x: (x + 0.5) / width, y: (y + 0.5) / height };
      for (const entry of planes) if (isPointOnPlane(entry.plane, point)) entry.count += 1;
    }
  }
  const covered = planes
    .filter(({ count }) => count >= Math.max(LEAST_POINTS, LEAST_SHARE * points))
    .sort((one, other) => other.count - one.count)
    .map(({ plane }) => plane.id);
  return covered.length ? covered : [fallback];
}

const WALLS: readonly PlaneId[] = ['front', 'left', 'right'];

/** A floor always uses the floor plane, even if the cage does not reach its edges yet. */
export function planesOf(type: SurfaceType, cage: RoomCage, mask: AlphaMask): PlaneId[] {
  if (type === 'ceiling') return ['ceiling'];
  if (type === 'floor' || type === 'rug') return ['floor'];
  const walls = detectMaskPlanes(cage, mask, 'front').filter((id) => WALLS.includes(id));
  return walls.length ? walls : ['front'];
}
