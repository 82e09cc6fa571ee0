/*
 * Checks the room measurement against a room whose sizes are known exactly. A small ray caster
 * computes the points and normals that a camera in this room would deliver, and measureRoom has to
 * find the focal length, floor, walls, corner and horizon again. The room's own coordinates go
 * through the same camera to get the expected picture positions, so both sides share one
 * definition of the view. The remaining tests feed small hand-made inputs to the steps around it:
 * floor search, output reading, letterbox and guides.
 */
import { describe, expect, it } from 'vitest';
import type { Point } from '../../../../shared/board/model.ts';
import type { MeasuredPlane } from '../../../../shared/vision/roomCage.ts';
import { homographyOf } from '../../retouch/perspective/geometry.ts';
import { estimateFloorPlane } from './floorPlane.ts';
import { letterboxOf, withoutBorders } from './letterbox.ts';
import { measureRoom } from './measureRoom.ts';
import { recoverFocalShift } from './metricPoints.ts';
import { horizonFromFloorBasis, readFloorExtent, sideWallGuides } from './moge2CageAdapter.ts';
import { readMoge2Outputs } from './moge2Outputs.ts';
import { add, dot, type Vector } from './vectors.ts';

const SIZE = { width: 160, height: 120 };
const FOCAL = 130;
/**
 * In meters, with the camera at the origin, y pointing down and z pointing away from it. The floor
 * is therefore at y = 1.5, the ceiling at y = 1.5 - 2.6 = -1.1, and the back wall at z = 5.
 */
const [CAMERA_HEIGHT, ROOM_HEIGHT, ROOM_DEPTH, LEFT, RIGHT] = [1.5, 2.6, 5, -1.7, 2.3];

interface Camera {
  /** In radians, to the right. */
  turn?: number;
  /** In radians, downwards. */
  tilt?: number;
}

/** Converts from the room, whose floor is level, to the camera. */
function seenBy({ turn = 0, tilt = 0 }: Camera, [x, y, z]: Vector): Vector {
  // The turn comes before the tilt. Both are rotations around the camera without any translation,
  // so the function works for points and normals alike, and the distance d of a plane stays the
  // same.
  const [across, away] = [x * Math.cos(turn) - z * Math.sin(turn), x * Math.sin(turn) + z * Math.cos(turn)];
  return [across, y * Math.cos(tilt) - away * Math.sin(tilt), y * Math.sin(tilt) + away * Math.cos(tilt)];
}

function photographed(camera: Camera, point: Vector): Point {
  const [x, y, z] = seenBy(camera, point);
  // FOCAL is in pixels, so dividing it by the picture's size gives shares of the width and height,
  // with 0.5 in the middle.
  return { x: 0.5 + (x / z) * (FOCAL / SIZE.width), y: 0.5 + (y / z) * (FOCAL / SIZE.height) };
}

/** A table in front of the camera, so that the floor is not the only level plane. */
const PLANES: readonly { n: Vector; d: number; isOn?: (point: Vector) => boolean }[] = [
  { n: [0, -1, 0], d: 0.75 - CAMERA_HEIGHT, isOn: ([x, , z]) => Math.abs(x) < 0.5 && z > 2 && z < 2.8 },
  { n: [0, -1, 0], d: -CAMERA_HEIGHT },
  { n: [0, 1, 0], d: CAMERA_HEIGHT - ROOM_HEIGHT },
  { n: [0, 0, -1], d: -ROOM_DEPTH },
  { n: [1, 0, 0], d: LEFT },
  { n: [-1, 0, 0], d: -RIGHT },
];

/** Simulates the output of the model, whose depths are all too small by the same amount. */
function computeRoom(camera: Camera) {
  const points = new Float32Array(SIZE.width * SIZE.height * 3);
  const normals = new Float32Array(points.length);
  const planes = PLANES.map((plane) => ({ ...plane, seen: seenBy(camera, plane.n) }));
  // These are the axes of the room as the camera sees them. The dot product of a point with each
  // of them undoes the rotation, which isOn needs because its limits are given in room
  // coordinates.
  const axes = (
    [
      [1, 0, 0],
      [0, 1, 0],
      [0, 0, 1],
    ] as const
  ).map((axis) => seenBy(camera, axis));
  for (let pixel = 0; pixel < SIZE.width * SIZE.height; pixel += 1) {
    const u = ((pixel % SIZE.width) + 0.5 - SIZE.width / 2) / FOCAL;
    const v = (Math.floor(pixel / SIZE.width) + 0.5 - SIZE.height / 2) / FOCAL;
    let nearest = { depth: Number.POSITIVE_INFINITY, seen: [0, 0, 0] as Vector };
    for (const { seen, d, isOn } of planes) {
      // The ray has a z of 1, so its length factor is the depth itself. Looking straight ahead
      // with v = 0.3, the floor gives -1.5 / -0.3 = 5, exactly where it meets the back wall.
      const depth = d / dot(seen, [u, v, 1]);
      const at = add([0, 0, 0], [u, v, 1], depth);
      const inRoom = axes.map((axis) => dot(axis, at)) as unknown as Vector;
      // Planes behind the camera have a negative depth, and planes parallel to the ray an infinite
      // one; neither passes. Planes without isOn have no edges.
      if (depth > 0 && depth < nearest.depth && (isOn?.(inRoom) ?? true)) nearest = { depth, seen };
    }
    // Only z is reduced, while x and y keep the true depth: a point 5 m away is stored with a z of
    // 4.2. The focal length comes out right only if this shift is found as well.
    points.set([u * nearest.depth, v * nearest.depth, nearest.depth - 0.8], pixel * 3);
    normals.set(nearest.seen, pixel * 3);
  }
  const dims = [1, SIZE.height, SIZE.width, 3];
  return readMoge2Outputs({
    points: { dims, data: points },
    normal: { dims, data: normals },
    mask: { dims: [1, SIZE.height, SIZE.width], data: new Float32Array(SIZE.width * SIZE.height).fill(1) },
    metric_scale: { dims: [1], data: [1] },
  });
}

/** Measures the distance between two points of the room on a plane that was found in the photo. */
function distanceOn({ points, widthM, heightM }: MeasuredPlane, from: Point, to: Point): number {
  const homography = homographyOf(points, [
    { x: 0, y: 0 },
    { x: widthM, y: 0 },
    { x: widthM, y: heightM },
    { x: 0, y: heightM },
  ]);
  // Without a homography, these defaults send both points to 0, 0. The distance is then 0 instead
  // of 1, so the test fails instead of passing by accident.
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 1] = homography ?? [];
  const [one, other] = [from, to].map(({ x, y }) => {
    const divisor = g * x + h * y + i;
    return { x: (a * x + b * y + c) / divisor, y: (d * x + e * y + f) / divisor };
  }) as [Point, Point];
  return Math.hypot(one.x - other.x, one.y - other.y);
}

describe.each<[string, Camera]>([
  ['straight ahead', {}],
  ['to the right', { turn: 0.3 }],
  ['to the right and down', { turn: 0.2, tilt: 0.12 }],
  ['into a corner', { turn: 0.7 }],
])('a computed room, with a camera that looks %s', (_, camera) => {
  // Each camera is measured once, and the tests below only read the result.
  const { room, intrinsicsPx, candidatePlanes } = measureRoom(computeRoom(camera));

  it('has its floor below the table, and its focal length', () => {
    expect(intrinsicsPx.fx).toBeCloseTo(FOCAL, 0);
    const selected = candidatePlanes?.planes[candidatePlanes.selectedIndex ?? -1];
    // The table is 0.75 m below the camera, so choosing it by mistake would be far outside the
    // tolerance of 0.05.
    expect(selected?.d).toBeCloseTo(CAMERA_HEIGHT, 1);
    expect(candidatePlanes).toMatchObject({ selectionMode: 'gated', fallbackReason: null });
  });

  it('has measured walls and a measured floor, on which a meter is a meter', () => {
    // The points of each pair are exactly 1 m apart. Together they cover the width and height of
    // walls, and the depth and width of the floor.
    const pairs: [MeasuredPlane['kind'], Vector, Vector][] = [
      ['wall', [0.5, 0, ROOM_DEPTH], [1.5, 0, ROOM_DEPTH]],
      ['wall', [RIGHT, 0, 4], [RIGHT, 1, 4]],
      ['floor', [0.8, CAMERA_HEIGHT, 3.4], [0.8, CAMERA_HEIGHT, 4.4]],
      ['floor', [0.2, CAMERA_HEIGHT, 4], [1.2, CAMERA_HEIGHT, 4]],
    ];
    for (const [kind, from, to] of pairs) {
      const lengths = (room?.planes ?? [])
        .filter((plane) => plane.kind === kind)
        .map((plane) => distanceOn(plane, photographed(camera, from), photographed(camera, to)));
      // A photo can have several walls, and only one contains the pair, so the best match counts.
      // Without any plane the minimum is infinite and the test fails.
      const closest = Math.min(...lengths.map((length) => Math.abs(length - 1)));
      expect(closest, `${kind} ${from}`).toBeLessThan(0.04);
    }
  });

  it('has a cage whose corner is the corner of the room', () => {
    const corner = photographed(camera, [RIGHT, CAMERA_HEIGHT, ROOM_DEPTH]);
    const corners = Object.values(room?.cage ?? {});
    // Any corner of the cage may match, whatever its name. The position depends on the right wall,
    // the back wall and the floor at once.
    const distances = corners.map(({ x, y }) => Math.hypot(x - corner.x, y - corner.y));
    expect(Math.min(...distances)).toBeLessThan(0.02);
  });

  it('has the horizon of the camera', () => {
    const { tilt = 0 } = camera;
    // Looking down moves the horizon up: a tilt of 0.12 gives 0.5 - 0.1206 * 130 / 120, or about
    // 0.37. Turning has no effect on it.
    expect(room?.horizonY).toBeCloseTo(0.5 - (Math.tan(tilt) * FOCAL) / SIZE.height, 2);
  });
});

it('reports pictures without a floor or without depth', () => {
  const size = { width: 4, height: 4 };
  // Normals of zero face nowhere, so no pixel becomes a floor candidate although the mask accepts
  // all 16.
  const [points, normals] = [new Float64Array(48), new Float32Array(48)];
  expect(estimateFloorPlane(points, normals, new Uint8Array(16).fill(1), size)).toEqual({
    ok: false,
    reason: 'not enough floor candidates',
  });
  expect(() => recoverFocalShift(points, [1, 1], { width: 2, height: 1 })).toThrow('got 2');
});

it('reads models with other names and with channels first, and refuses maps of different sizes', () => {
  const data = Float32Array.from({ length: 24 }, (_, index) => index);
  const planar = { dims: [1, 3, 2, 4], data };
  // Four values count as valid, which puts the limit between 0.4 and 0.5, with 0.5 included.
  const mask = { dims: [2, 4, 1], data: [1, 1, 0, 0.4, 0.5, 1, 0, 0] };
  const read = readMoge2Outputs({ a: planar, b: planar, c: mask, d: { dims: [], data: [2] } });
  expect(read).toMatchObject({ width: 4, height: 2, scale: 2, maskSummary: { validCount: 4, min: 0, max: 1 } });
  // With channels first, each channel fills 8 values in a row, so the first pixel is 0, 8, 16.
  // Reading channels last would give 0, 1, 2.
  expect([...read.points.slice(0, 3)]).toEqual([0, 8, 16]);
  const small = { dims: [1, 2], data: [1, 1] };
  expect(() => readMoge2Outputs({ a: planar, b: planar, c: small, d: small })).toThrow('mask output size');
});

it('measures a panorama without the borders that it needs for the model', () => {
  const { input, content } = letterboxOf({ width: 4000, height: 1000 });
  // The scale is 560 / 4000 = 0.14, so the picture becomes 140 high. The input must be at least
  // 280 high, which leaves 70 above and below.
  expect([input, content]).toEqual([
    { width: 560, height: 280 },
    { x: 0, y: 70, width: 560, height: 140 },
  ]);
  const whole = computeRoom({});
  const inner = { x: 0, y: 30, width: SIZE.width, height: SIZE.height - 60 };
  const cut = withoutBorders(whole, inner);
  // Row 40, column 7 of the whole picture is row 10 after 30 rows are cut from the top.
  const pixel = 40 * SIZE.width + 7;
  expect(cut.points.at((pixel - 30 * SIZE.width) * 3)).toBe(whole.points.at(pixel * 3));
  // Equal borders keep the optical center in the middle, so the focal length in pixels doesn't
  // change.
  expect(measureRoom(cut).intrinsicsPx.fx).toBeCloseTo(FOCAL, 0);
});

describe('the guides of a floor', () => {
  // A line holds a, b and c of ax + by + c = 0 in pixels. The first one is y = 540, half of 1080;
  // the second is x = 540, which has no single height.
  it.each([
    [[0, 1, -540], { ok: true, y: 0.5 }],
    [[1, 0, -540], { ok: false, reason: 'horizon_line_vertical' }],
    [[1, 0], { ok: false, reason: 'missing_horizon_line' }],
  ])('have a horizon for the line %o', (horizonLine, expected) => {
    expect(horizonFromFloorBasis({ width: 1920, height: 1080, floorBasis: { horizonLine } })).toEqual(expected);
  });

  it('follow the edges of the floor, or the usual room if they are unknown', () => {
    // u05 and u95 are swapped on purpose, and are expected back in ascending order.
    const floorExtent = { u05: 1.2, u95: -0.8, v05: 1, v50: 2, v95: 4 };
    expect(readFloorExtent({ floorPlane: { floorExtent } })).toMatchObject({ u05: -0.8, u95: 1.2 });
    const [left, right] = sideWallGuides({ floorPlane: { floorExtent } });
    expect([left.guideLateralMeters, right.guideLateralMeters]).toEqual([-0.8, 1.2]);
    const usual = sideWallGuides({ floorPlane: null });
    // One invalid number discards the whole extent, not just that value.
    expect(sideWallGuides({ floorPlane: { floorExtent: { ...floorExtent, v50: Number.NaN } } })).toEqual(usual);
  });
});
