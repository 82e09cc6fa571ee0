/** Measures the room in a photo with the geometry model. */
import type { Tensor } from 'onnxruntime-web/wasm';
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { GeometryMaps } from '../../../../shared/vision/caches.ts';
import type { RoomCage } from '../../../../shared/vision/roomCage.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { estimateFloorPlane } from '../geometry/floorPlane.ts';
import { buildMetricPoints, type Intrinsics, recoverFocalShift } from '../geometry/metricPoints.ts';
import { cageFromFloor, findRoomAxis, floorBasisFromRoomAxis, vanishingPointOf } from '../geometry/roomFloor.ts';
import type { ModelTasks } from '../runModel.ts';
import { penOf, planarOf } from './pixels.ts';
import { createModelSession, loadRuntime } from './runtime.ts';

export interface MeasuredRoom {
  maps: GeometryMaps;
  intrinsicsPx: Intrinsics;
  roomAxis: { thetaDom: number } | null;
  /** Null if no floor is visible. */
  floor: { cage: RoomCage; vanishingPoint: Point | null } | null;
}

const LONGEST_SIDE = 560;
/** The sides of the input must be multiples of this size. */
const PATCH = 14;

serveTasks<ModelTasks<MeasuredRoom>>({
  async run({ bitmap, model, wasmBasePath }) {
    const runtime = await loadRuntime(wasmBasePath);
    const session = await createModelSession(runtime, model);
    const scale = LONGEST_SIDE / Math.max(bitmap.width, bitmap.height);
    const sideOf = (side: number) => Math.max(PATCH, Math.round((side * scale) / PATCH) * PATCH);
    const size = { width: sideOf(bitmap.width), height: sideOf(bitmap.height) };
    const pen = penOf(new OffscreenCanvas(size.width, size.height));
    pen.drawImage(bitmap, 0, 0, size.width, size.height);
    const { data } = pen.getImageData(0, 0, size.width, size.height);
    const pixels = planarOf(data, { mean: [0, 0, 0], deviation: [255, 255, 255] });
    const tokens = BigInt((size.width / PATCH) * (size.height / PATCH));
    const outputs = await session.run({
      image: new runtime.Tensor('float32', pixels, [1, 3, size.height, size.width]),
      num_tokens: new runtime.Tensor('int64', BigInt64Array.of(tokens), []),
    });
    return measureRoom(readMoge2Outputs(outputs, size), size);
  },
});

function readMoge2Outputs(outputs: Readonly<Record<string, Tensor | undefined>>, { width, height }: Size) {
  const count = width * height;
  const read = (name: string, length: number) => {
    const values = outputs[name]?.data;
    if (values instanceof Float32Array && values.length === length) return new Float32Array(values);
    throw new Error(`MoGe-2 ${name} output size does not match points output size`);
  };
  const scale = Number(outputs.metric_scale?.data[0]);
  if (!Number.isFinite(scale)) throw new Error('MoGe-2 scale output could not be read');
  return { points: read('points', count * 3), normal: read('normal', count * 3), mask: read('mask', count), scale };
}

function measureRoom({ points, normal, mask, scale }: ReturnType<typeof readMoge2Outputs>, size: Size): MeasuredRoom {
  const { focal, shift } = recoverFocalShift(points, mask, size);
  const intrinsicsPx = { fx: focal, fy: focal, cx: size.width / 2, cy: size.height / 2 };
  const { metricPoints, validMask } = buildMetricPoints(points, mask, size, {
    intrinsics: intrinsicsPx,
    shift,
    scale,
  });
  const thetaDom = findRoomAxis(normal, validMask);
  const floor = estimateFloorPlane(metricPoints, normal, validMask, size);
  const basis = floor.ok ? floorBasisFromRoomAxis(floor.n, thetaDom) : null;
  return {
    maps: { ...size, points: Float32Array.from(metricPoints), normal, mask: validMask },
    intrinsicsPx,
    roomAxis: thetaDom === null ? null : { thetaDom },
    floor:
      floor.ok && basis
        ? {
            cage: cageFromFloor(floor, basis, intrinsicsPx, size),
            vanishingPoint: vanishingPointOf(basis.depth, intrinsicsPx, size),
          }
        : null,
  };
}
