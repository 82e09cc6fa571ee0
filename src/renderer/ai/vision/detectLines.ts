import type { Point } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { VisionOptions } from './visionOptions.ts';

/** Positions are shares of the picture's width and height. */
export interface DetectedLine {
  start: Point;
  end: Point;
  score: number;
}

export interface DetectedLines {
  lines: readonly DetectedLine[];
  /** Where the lines that run into the room meet. It may lie outside the picture. */
  vanishingPoint: Point | null;
}

/** Rejects with `vision_model_unavailable` if there is no model. */
export async function detectLines(_picture: Blob, _options?: VisionOptions): Promise<DetectedLines> {
  throw codedError('vision_model_unavailable');
}
