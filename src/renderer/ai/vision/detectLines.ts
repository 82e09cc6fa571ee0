import type { Point } from '../../../shared/board/model.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import type { DetectedLine } from './lines/findLines.ts';
import { findVanishingPoint } from './lines/vanishingPoint.ts';
import { loadModelBytes } from './modelBytes.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';
import type { VisionOptions } from './visionOptions.ts';
import type { LineTasks } from './workers/lineWorker.ts';

export interface DetectedLines {
  lines: readonly DetectedLine[];
  /** Where the lines that run into the room meet, as shares of the picture's sides. It may lie outside the picture. */
  vanishingPoint: Point | null;
}

/** Rejects with `vision_model_unavailable` if there is no model. */
export async function detectLines(picture: Blob, options: VisionOptions = {}): Promise<DetectedLines> {
  const { signal } = options;
  const modelBytes = await loadModelBytes('lines', options);
  const bitmap = await createImageBitmap(picture);
  const { width, height } = bitmap;
  const worker = createWorkerClient<LineTasks>(
    () => new Worker(new URL('./workers/lineWorker.ts', import.meta.url), { type: 'module' }),
  );
  try {
    const request = { bitmap, modelBytes, wasmBasePath: resolveOrtWasmBaseUrl() ?? '' };
    const lines = await worker.run('detect', request, { signal, transfer: [bitmap, modelBytes.buffer] });
    return { lines, vanishingPoint: findVanishingPoint(lines, { width, height }) };
  } finally {
    worker.stop();
  }
}
