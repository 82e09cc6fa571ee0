/** Calculates how furniture snaps while the user moves or lifts it. */
import type { RoomDimensions } from '../room/roomShape.ts';
import { furnitureKind } from './kinds.ts';
import { clampMockup, halfExtents, type Mockup, normalizeYaw } from './mockups.ts';

const WALL_SNAP = 0.14;
const NEIGHBOR_SNAP = 0.08;
const LIFT_SNAP = 0.06;
const TURN_STEP = 15;

/** A line on the screen that shows what the piece is aligned with. */
export interface Guide {
  axis: 'x' | 'z';
  at: number;
}

/** Snaps to walls, and to the edges and centers of other pieces. */
export function snapMove(
  moved: Mockup,
  others: readonly Mockup[],
  room: RoomDimensions,
): { mockup: Mockup; guides: Guide[] } {
  const [hx, hz] = halfExtents(moved);
  const half = room.widthM / 2;
  const neighbors = others.filter(({ id, kind }) => id !== moved.id && !furnitureKind(kind).isFlat);
  const guides: Guide[] = [];
  const settle = (axis: 'x' | 'z', extent: number, walls: readonly number[]) => {
    const value = moved[axis];
    const wall = walls.find((place) => Math.abs(place - value) < WALL_SNAP);
    if (wall !== undefined) return wall;
    const lines = neighbors.flatMap((other) => {
      const [otherX, otherZ] = halfExtents(other);
      const reach = axis === 'x' ? otherX : otherZ;
      const center = other[axis];
      // Each entry contains the guide line and the position of the piece when it is aligned.
      return [
        { line: center, place: center },
        { line: center - reach, place: center - reach + extent },
        { line: center + reach, place: center + reach - extent },
      ];
    });
    const middle = axis === 'x' ? [{ line: 0, place: 0 }] : [];
    const near = [...middle, ...lines]
      .map((each) => ({ ...each, away: Math.abs(each.place - value) }))
      .filter(({ away }) => away < NEIGHBOR_SNAP)
      .toSorted((one, other) => one.away - other.away)[0];
    if (near) guides.push({ axis, at: near.line });
    return near?.place ?? value;
  };
  const x = settle('x', hx, [hx - half, half - hx]);
  const z = settle('z', hz, [hz, room.depthM - hz]);
  return { mockup: clampMockup({ ...moved, x, z }, room), guides };
}

export function snapTurn(degrees: number, isFree: boolean): number {
  const near = Math.round(degrees / TURN_STEP) * TURN_STEP;
  return normalizeYaw(!isFree && Math.abs(near - degrees) < 5 ? near : degrees);
}

type Pair = readonly [number, number];

/**
 * `drag` and `axis` are in pixels. `axis` is the direction and length of one meter upwards on the screen. Returns
 * millimeters.
 */
export function snapLiftDrag(startM: number, drag: Pair, axis: Pair, snapHeights: readonly number[]): number | null {
  const length = axis[0] ** 2 + axis[1] ** 2;
  if (![startM, ...drag, ...axis].every(Number.isFinite) || length <= 0.000001) return null;
  const lift = Math.max(0, startM + (drag[0] * axis[0] + drag[1] * axis[1]) / length);
  const near = [0, ...snapHeights].reduce((best, height) =>
    Math.abs(height - lift) < Math.abs(best - lift) ? height : best,
  );
  return Math.round((Math.abs(near - lift) < LIFT_SNAP ? near : lift) * 1000);
}

/** Returns the heights of the surfaces below the piece, in meters. */
export function heightsBelow(mockup: Mockup, others: readonly Mockup[]): number[] {
  return others.flatMap((other) => {
    const [hx, hz] = halfExtents(other);
    const isBelow = Math.abs(other.x - mockup.x) < hx && Math.abs(other.z - mockup.z) < hz;
    if (other.id === mockup.id || !isBelow || furnitureKind(other.kind).hangs) return [];
    return [(other.liftMm + other.heightMm) / 1000];
  });
}
