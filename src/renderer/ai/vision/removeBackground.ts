/** Removes the background of a picture on this computer, without the server. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { VISION_MODEL_UNAVAILABLE, withModelProgress } from './modelProgress.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';
import type { VisionOptions } from './visionOptions.ts';
import type { BgRemovalTasks } from './workers/bgRemoverModelWorker.ts';

export interface BackgroundRemovalOptions extends VisionOptions {
  /** Called when the model is loaded and the removal itself begins. */
  onModelReady?: () => void;
}

/**
 * Returns a PNG of the picture's size with a transparent background. Rejects with `VISION_MODEL_UNAVAILABLE` if the model
 * can't be downloaded; the server can do the work then.
 */
export async function removeBackgroundLocally(picture: Blob, options: BackgroundRemovalOptions = {}): Promise<Blob> {
  const { signal, onModelReady } = options;
  const modelBytes = await loadModel(options);
  signal?.throwIfAborted();
  onModelReady?.();
  const bitmap = await createImageBitmap(picture);
  const worker = createWorkerClient<BgRemovalTasks>(
    () => new Worker(new URL('./workers/bgRemoverModelWorker.ts', import.meta.url), { type: 'module' }),
  );
  try {
    const wasmBasePath = resolveOrtWasmBaseUrl() ?? '';
    const request = { bitmap, modelBytes, wasmBasePath };
    return await worker.run('remove', request, { signal, transfer: [bitmap, modelBytes.buffer] });
  } finally {
    // A running model can't be interrupted, and its memory is only freed with the worker.
    worker.stop();
  }
}

async function loadModel(options: VisionOptions): Promise<Uint8Array<ArrayBuffer>> {
  const answer = await withModelProgress('background', options, () => invokeMain('bg-remover:load-model'));
  if (answer.ok && answer.bytes.length) return answer.bytes;
  const message = answer.ok ? 'Background removal model is not available' : answer.error;
  throw codedError(VISION_MODEL_UNAVAILABLE, { message });
}
