import type { Point } from '../../../shared/board/model.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { RoomCage } from '../../../shared/vision/roomCage.ts';
import { detectLines } from './detectLines.ts';
import { VISION_MODEL_UNAVAILABLE } from './modelProgress.ts';
import { cageFromVanishingPoint } from './roomCage.ts';
import type { VisionOptions } from './visionOptions.ts';

export interface RoomEstimate {
  /**
   * "geometry": measured by the geometry model. "vanishingPoint": estimated from the lines of the picture, so call it
   * "estimated" and let the user drag it. "default": nothing was found, and the cage is only a start for the user.
   */
  source: 'geometry' | 'vanishingPoint' | 'default';
  cage: RoomCage;
  vanishingPoint: Point;
  /** The height of the horizon as a share of the picture's height. */
  horizonY: number;
}

const CENTER = { x: 0.5, y: 0.5 };

/** Never rejects for a missing model: it then returns the next best estimate. */
export async function estimateRoom(picture: Blob, options: VisionOptions = {}): Promise<RoomEstimate> {
  const found = await detectLines(picture, options).catch((error) => {
    if (codeOf(error) === VISION_MODEL_UNAVAILABLE) return null;
    throw error;
  });
  const vanishingPoint = found?.vanishingPoint ?? CENTER;
  return {
    source: found?.vanishingPoint ? 'vanishingPoint' : 'default',
    cage: cageFromVanishingPoint(vanishingPoint),
    vanishingPoint,
    horizonY: vanishingPoint.y,
  };
}
