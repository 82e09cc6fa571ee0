/*
 * Checks the geometry of the room planes with numbers that can be verified by hand. Simulated
 * photos of a room with known dimensions go through the size calculation and the mapping from
 * pixels to meters. Synthetic masks then decide which planes a selection gets, from the cage or
 * from measured walls. Finally, a cage is dragged, and its vanishing point is calculated again
 * from the resulting edges.
 */
import { describe, expect, it } from 'vitest';
import type { Point } from '../../../../shared/board/model.ts';
import type { CagePointKey, MeasuredPlane, RoomCage } from '../../../../shared/vision/roomCage.ts';
import { cageFromVanishingPoint } from '../../vision/roomCage.ts';
import { dragPerspectiveCage, planeQuads, vanishingPointOf } from './cage.ts';
import { planesForMaterial, planesOf } from './detectMaskPlanes.ts';
import { listTexturePlanes, pointOnPlane } from './texturePlanes.ts';
import { planeWorldSizes } from './worldSizes.ts';

/**
 * The longer side sets the focal length: 0.75 * 1600 = 1200 pixels. The share must equal
 * `FOCAL_SHARE` in worldSizes.ts, or the calculated depths no longer match the simulated room.
 */
const SIZE = { width: 1600, height: 900 };
/** The focal length for which the sizes are calculated. */
const FOCAL = 0.75 * SIZE.width;

/**
 * Simulates a photo of a room that is 4 m wide, 2.4 m high and 5 m deep behind the near ends of its walls. The camera
 * is rotated by `angle`.
 */
function photographed(angle: number): RoomCage {
  // Rotates the point around the vertical axis, then divides by its distance. At angle 0, the far
  // top left corner (-1.8, -1.1, 7) lands at x = 0.5 - 1.8 / 7 * 0.75 ≈ 0.307.
  const corner = (x: number, y: number, z: number): Point => {
    const [across, away] = [x * Math.cos(angle) - z * Math.sin(angle), x * Math.sin(angle) + z * Math.cos(angle)];
    return { x: 0.5 + (across / away) * (FOCAL / SIZE.width), y: 0.5 + (y / away) * (FOCAL / SIZE.height) };
  };
  // In meters from the camera, with y pointing down. All corners must stay in front of the camera
  // at each tested angle, because `corner` divides by the distance.
  const [left, right, top, bottom, near, far] = [-1.8, 2.2, -1.1, 1.3, 2, 7];
  return {
    leftTop: corner(left, top, near),
    backTopLeft: corner(left, top, far),
    backTopRight: corner(right, top, far),
    rightTop: corner(right, top, near),
    rightBottom: corner(right, bottom, near),
    backBottomRight: corner(right, bottom, far),
    backBottomLeft: corner(left, bottom, far),
    leftBottom: corner(left, bottom, near),
  };
}

/** Shortens an edge, as a user could do. */
function shortened(cage: RoomCage, end: CagePointKey, start: CagePointKey, share: number): RoomCage {
  // The end stays on its line, so the vanishing point doesn't change.
  const [from, to] = [cage[start], cage[end]];
  return { ...cage, [end]: { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share } };
}

describe('the planes of a room', () => {
  it.each([0, 0.2, -0.3])('have their real sizes, with a camera rotated by %f', (angle) => {
    const sizes = planeWorldSizes(photographed(angle), SIZE);
    const expected = { front: [4, 2.4], floor: [4, 5], ceiling: [4, 5], left: [5, 2.4], right: [5, 2.4] };
    for (const [id, [width, height]] of Object.entries(expected)) {
      const size = sizes.get(id as 'front');
      expect(size?.widthM, id).toBeCloseTo(width ?? 0, 1);
      expect(size?.heightM, id).toBeCloseTo(height ?? 0, 1);
    }
  });

  it('keep planks directed to the vanishing point, wherever the edges of the cage end', () => {
    const cage = shortened(photographed(0.2), 'leftBottom', 'backBottomLeft', 0.4);
    const [floor] = listTexturePlanes(cage, ['floor'], SIZE);
    if (!floor) throw new Error('There is no floor.');
    const target = vanishingPointOf(cage);
    const [from, to] = [
      { x: 700, y: 880 },
      { x: target.x * SIZE.width, y: target.y * SIZE.height },
    ];
    // A line towards the vanishing point runs straight into the room, so its x on the floor stays
    // constant. The share 1 is left out, because that point is on the horizon, where no position
    // exists.
    const along = [0, 0.3, 0.6, 0.8].map((share) =>
      pointOnPlane(floor, { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }),
    );
    for (const point of along) expect(point?.x).toBeCloseTo(along[0]?.x ?? Number.NaN, 3);
    expect(pointOnPlane(floor, { x: to.x, y: to.y - 40 })).toBeNull();
  });

  it('are detected for a wall by the area of the selection', () => {
    const cage = cageFromVanishingPoint({ x: 0.5, y: 0.5 });
    const columns = (from: number, to: number) => ({
      width: 100,
      height: 100,
      alpha: Uint8Array.from({ length: 10_000 }, (_, at) => (at % 100 >= from && at % 100 < to ? 255 : 0)),
    });
    expect(planesOf('wall', cage, columns(30, 70))).toEqual(['front']);
    // The left wall comes first because more selected points lie on it. The selection also touches
    // the floor and the ceiling, but `planesOf` drops them for a wall.
    expect(planesOf('wall', cage, columns(0, 70))).toEqual(['left', 'front']);
    expect(planesOf('floor', cage, columns(0, 100))).toEqual(['floor']);
  });
});

describe('the planes for a material', () => {
  const cage = cageFromVanishingPoint({ x: 0.5, y: 0.5 });
  /** Two walls that meet in the middle of the photo, as if it was taken into a corner. */
  const wall = (from: number, to: number, widthM: number): MeasuredPlane => ({
    kind: 'wall',
    widthM,
    heightM: 2.4,
    points: [
      { x: from, y: 0.2 },
      { x: to, y: 0.2 },
      { x: to, y: 0.8 },
      { x: from, y: 0.8 },
    ],
  });
  const measuredPlanes = [wall(0, 0.5, 3), wall(0.5, 1, 5)];
  const mask = (from: number, to: number) => ({
    width: 100,
    height: 100,
    alpha: Uint8Array.from({ length: 10_000 }, (_, at) => (at % 100 >= from && at % 100 < to ? 255 : 0)),
  });

  // The width tells the two walls apart. `mask(10, 40)` selects 3000 pixels, so a wall needs at
  // least 45 of them (1.5%). If both are covered, they keep the order of `measuredPlanes`.
  it.each([
    ['wall', mask(10, 40), [3]],
    ['wall', mask(60, 90), [5]],
    ['wall', mask(10, 90), [3, 5]],
  ] as const)('are the measured ones that the selection covers', (type, selection, widths) => {
    const planes = planesForMaterial(type, { cage, measuredPlanes }, selection, SIZE);
    expect(planes.map(({ worldSize }) => worldSize.widthM)).toEqual(widths);
  });

  // Both measured planes are walls, so a floor has no candidates here.
  it('are those of the cage if nothing was measured', () => {
    const [expected] = listTexturePlanes(cage, ['floor'], SIZE);
    const [floor] = planesForMaterial('floor', { cage, measuredPlanes }, mask(0, 100), SIZE);
    expect(floor?.worldSize).toEqual(expected?.worldSize);
  });
});

describe('dragging the cage', () => {
  const cage = cageFromVanishingPoint({ x: 0.6, y: 0.45 });

  it('keeps the vanishing point while a corner of the back wall moves, and keeps the wall vertical', () => {
    const target = { type: 'corner', name: 'backBottomLeft' } as const;
    const start = cage.backBottomLeft;
    const moved = dragPerspectiveCage({ target, cage, start }, { x: start.x - 0.1, y: start.y + 0.05 });
    expect(vanishingPointOf(moved).x).toBeCloseTo(0.6);
    expect(vanishingPointOf(moved).y).toBeCloseTo(0.45);
    expect(moved.backTopLeft.x).toBeCloseTo(start.x - 0.1);
    expect(moved.backBottomRight.y).toBeCloseTo(start.y + 0.05);
  });

  // The back wall spans 0.33 to 0.78 horizontally. The vanishing point stays at least 0.01 inside,
  // half of `LEAST_WALL`: the left edge moves by 0.3 to 0.63 and pushes the point to 0.64.
  it.each([
    ['the left edge', { type: 'edge', name: 'left' }, { x: 0.9, y: 0.45 }, { x: 0.64, y: 0.45 }],
    ['the whole wall', { type: 'move' }, { x: 0.2, y: 0.45 }, { x: 0.37, y: 0.45 }],
    ['the vanishing point itself', { type: 'guide', name: 'vanishingPoint' }, { x: 1, y: 0 }, { x: 0.77, y: 0.2575 }],
  ] as const)('keeps the vanishing point on the back wall while the user drags %s', (_, target, to, expected) => {
    const point = vanishingPointOf(dragPerspectiveCage({ target, cage, start: { x: 0.6, y: 0.45 } }, to));
    expect(point.x).toBeCloseTo(expected.x);
    expect(point.y).toBeCloseTo(expected.y);
  });

  it('never turns the room inside out', () => {
    const drag = { target: { type: 'edge', name: 'left' }, cage, start: { x: 0.3, y: 0.5 } } as const;
    // A shift of 0.65 would put the left edge at 0.98, beyond the right one. `isRoom` rejects
    // this, so the same object comes back.
    expect(dragPerspectiveCage(drag, { x: 0.95, y: 0.5 })).toBe(cage);
    for (const quad of Object.values(planeQuads(cage))) expect(quad.every(({ x }) => Number.isFinite(x))).toBe(true);
  });
});
