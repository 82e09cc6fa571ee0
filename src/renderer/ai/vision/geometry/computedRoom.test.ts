import { describe, expect, it } from 'vitest';
import { estimateFloorPlane } from './floorPlane.ts';
import { buildMetricPoints, recoverFocalShift } from './metricPoints.ts';
import { cageFromFloor, findRoomAxis, floorBasisFromRoomAxis, vanishingPointOf } from './roomFloor.ts';
import { dot, type Vector } from './vectors.ts';

const SIZE = { width: 120, height: 90 };
const FOCAL = 100;
const TURN = 0.15;
const [CAMERA_HEIGHT, TABLE_HEIGHT, ROOM_DEPTH, HALF_WIDTH] = [1.5, 0.75, 5, 2];
const SHIFT = 1.25;

/**
 * Simulates the model's output for a room with a table. The camera is rotated, and all depths are too small by the same
 * amount.
 */
function computeRoom() {
  const [sine, cosine] = [Math.sin(TURN), Math.cos(TURN)];
  const planes: { n: Vector; d: number; isOn?: (x: number, z: number) => boolean }[] = [
    { n: [0, -1, 0], d: -(CAMERA_HEIGHT - TABLE_HEIGHT), isOn: (x, z) => Math.abs(x) < 0.6 && z > 2 && z < 3 },
    { n: [0, -1, 0], d: -CAMERA_HEIGHT },
    { n: [0, 1, 0], d: -1 },
    { n: [0, 0, -1], d: -ROOM_DEPTH },
    { n: [1, 0, 0], d: -HALF_WIDTH },
    { n: [-1, 0, 0], d: -HALF_WIDTH },
  ];
  const points = new Float32Array(SIZE.width * SIZE.height * 3);
  const normals = new Float32Array(points.length);
  for (let pixel = 0; pixel < SIZE.width * SIZE.height; pixel += 1) {
    const u = ((pixel % SIZE.width) + 0.5 - SIZE.width / 2) / FOCAL;
    const v = (Math.floor(pixel / SIZE.width) + 0.5 - SIZE.height / 2) / FOCAL;
    const ray: Vector = [u * cosine + sine, v, cosine - u * sine];
    let nearest = { depth: Number.POSITIVE_INFINITY, n: [0, 0, 0] as Vector };
    for (const { n, d, isOn } of planes) {
      const depth = d / dot(n, ray);
      if (depth > 0 && depth < nearest.depth && (isOn?.(ray[0] * depth, ray[2] * depth) ?? true))
        nearest = { depth, n };
    }
    const { depth, n } = nearest;
    points.set([u * depth, v * depth, depth - SHIFT], pixel * 3);
    normals.set([n[0] * cosine - n[2] * sine, n[1], n[0] * sine + n[2] * cosine], pixel * 3);
  }
  return { points, normals, mask: new Uint8Array(SIZE.width * SIZE.height).fill(1) };
}

describe('a computed room', () => {
  const { points, normals, mask } = computeRoom();
  const { focal, shift } = recoverFocalShift(points, mask, SIZE);
  const intrinsics = { fx: focal, fy: focal, cx: SIZE.width / 2, cy: SIZE.height / 2 };
  const map = buildMetricPoints(points, mask, SIZE, { intrinsics, shift, scale: 1 });
  const floor = estimateFloorPlane(map.metricPoints, normals, map.validMask, SIZE);

  it('has its original focal length and depth', () => {
    expect(focal).toBeCloseTo(FOCAL, 1);
    expect(shift).toBeCloseTo(SHIFT, 2);
  });

  it('uses the floor as the ground, not the table', () => {
    expect(floor).toMatchObject({ ok: true, selectionMode: 'gated' });
    expect(floor.ok && floor.d).toBeCloseTo(CAMERA_HEIGHT, 1);
  });

  it('has a cage whose edges lead to the vanishing point of its walls', () => {
    const basis = floor.ok && floorBasisFromRoomAxis(floor.n, findRoomAxis(normals, map.validMask));
    if (!floor.ok || !basis) throw new Error('no floor');
    const vanishingPoint = vanishingPointOf(basis.depth, intrinsics, SIZE);
    expect(vanishingPoint?.x).toBeCloseTo(0.5 - (Math.tan(TURN) * FOCAL) / SIZE.width, 2);
    expect(vanishingPoint?.y).toBeCloseTo(0.5, 2);
    const { backBottomLeft, backBottomRight, backTopLeft } = cageFromFloor(floor, basis, intrinsics, SIZE);
    expect(backBottomLeft.x).toBeLessThan(backBottomRight.x);
    expect(backTopLeft.y).toBeLessThan(backBottomLeft.y);
  });
});

it('reports pictures without a floor or without depth', () => {
  const size = { width: 4, height: 4 };
  const [points, normals] = [new Float64Array(48), new Float32Array(48)];
  expect(estimateFloorPlane(points, normals, new Uint8Array(16).fill(1), size)).toEqual({
    ok: false,
    reason: 'not enough floor candidates',
  });
  expect(() => recoverFocalShift(points, [1, 1], { width: 2, height: 1 })).toThrow('got 2');
});
