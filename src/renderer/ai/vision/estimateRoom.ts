import type { Point } from '../../../shared/board/model.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { RoomCage } from '../../../shared/vision/roomCage.ts';
import { detectLines } from './detectLines.ts';
import { prepareModel } from './modelAddresses.ts';
import { VISION_MODEL_UNAVAILABLE } from './modelProgress.ts';
import { cageFromVanishingPoint } from './roomCage.ts';
import { runModel } from './runModel.ts';
import type { VisionOptions } from './visionOptions.ts';
import type { MeasuredRoom } from './workers/moge2Worker.ts';

export interface RoomEstimate {
  /**
   * How the room was determined. "geometry": measured by the geometry model. "vanishingPoint": estimated from the lines
   * in the picture, so the user should be able to correct it. "default": nothing was detected, and the cage is only a
   * starting point for the user.
   */
  source: 'geometry' | 'vanishingPoint' | 'default';
  cage: RoomCage;
  vanishingPoint: Point;
  /** The height of the horizon, as a share of the picture's height. */
  horizonY: number;
}

const CENTER = { x: 0.5, y: 0.5 };

/** Never rejects because of a missing model. It returns the next best estimate instead. */
export async function estimateRoom(picture: Blob, options: VisionOptions = {}): Promise<RoomEstimate> {
  const measured = await unlessUnavailable(measureRoom(picture, options));
  if (measured?.floor) {
    const { cage, vanishingPoint } = measured.floor;
    return estimateOf('geometry', vanishingPoint ?? CENTER, cage);
  }
  const vanishingPoint = (await unlessUnavailable(detectLines(picture, options)))?.vanishingPoint;
  return vanishingPoint ? estimateOf('vanishingPoint', vanishingPoint) : estimateOf('default', CENTER);
}

async function measureRoom(picture: Blob, options: VisionOptions): Promise<MeasuredRoom> {
  const { addressOf } = await prepareModel('geometry', options);
  const bitmap = await createImageBitmap(picture);
  const start = () => new Worker(new URL('./workers/moge2Worker.ts', import.meta.url), { type: 'module' });
  return runModel<MeasuredRoom>(start, { bitmap, model: addressOf('model'), signal: options.signal });
}

function estimateOf(
  source: RoomEstimate['source'],
  vanishingPoint: Point,
  cage = cageFromVanishingPoint(vanishingPoint),
): RoomEstimate {
  return { source, cage, vanishingPoint, horizonY: vanishingPoint.y };
}

async function unlessUnavailable<Result>(work: Promise<Result>): Promise<Result | null> {
  return work.catch((error) => {
    if (codeOf(error) === VISION_MODEL_UNAVAILABLE) return null;
    throw error;
  });
}
