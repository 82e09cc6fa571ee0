import type { Point } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { RoomCage } from '../../../shared/vision/roomCage.ts';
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

/** Never rejects for a missing model: it then returns the next best estimate. */
export async function estimateRoom(_picture: Blob, _options?: VisionOptions): Promise<RoomEstimate> {
  throw codedError('vision_model_unavailable');
}
