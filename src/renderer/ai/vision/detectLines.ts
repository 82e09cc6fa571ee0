import type { Point } from '../../../shared/board/model.ts';
import type { DetectedLine } from './lines/findLines.ts';
import { findVanishingPoint } from './lines/vanishingPoint.ts';
import { prepareModel } from './modelAddresses.ts';
import { runModel } from './runModel.ts';
import type { VisionOptions } from './visionOptions.ts';

export interface DetectedLines {
  lines: readonly DetectedLine[];
  /**
   * The vanishing point of the lines along the room, as shares of the picture's sides. It can lie outside the picture.
   */
  vanishingPoint: Point | null;
}

/** Rejects with `vision_model_unavailable` if there is no model. */
export async function detectLines(picture: Blob, options: VisionOptions = {}): Promise<DetectedLines> {
  const { signal } = options;
  const { addressOf } = await prepareModel('lines', options);
  const bitmap = await createImageBitmap(picture);
  const { width, height } = bitmap;
  const start = () => new Worker(new URL('./workers/lineWorker.ts', import.meta.url), { type: 'module' });
  const lines = await runModel<DetectedLine[]>(start, {
    bitmap,
    model: addressOf('model'),
    signal,
  });
  return { lines, vanishingPoint: findVanishingPoint(lines, { width, height }) };
}
