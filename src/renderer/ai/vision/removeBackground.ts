/** Removes the background of a picture on this computer, without the server. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { VISION_MODEL_UNAVAILABLE, withModelProgress } from './modelProgress.ts';
import { runModel } from './runModel.ts';
import type { VisionOptions } from './visionOptions.ts';

export interface BackgroundRemovalOptions extends VisionOptions {
  /** Called when the model is loaded and the actual work starts. */
  onModelReady?: () => void;
}

/**
 * Returns a PNG in the size of the picture with a transparent background. Rejects with `VISION_MODEL_UNAVAILABLE` if
 * the model can't be downloaded. In that case, the server can do the work.
 */
export async function removeBackgroundLocally(picture: Blob, options: BackgroundRemovalOptions = {}): Promise<Blob> {
  const { signal, onModelReady } = options;
  const model = await prepareModel(options);
  signal?.throwIfAborted();
  onModelReady?.();
  const bitmap = await createImageBitmap(picture);
  const start = () => new Worker(new URL('./workers/bgRemoverModelWorker.ts', import.meta.url), { type: 'module' });
  return runModel<Blob>(start, { bitmap, model, signal });
}

/** Returns the address of the model. The worker downloads it directly. */
async function prepareModel(options: VisionOptions): Promise<string> {
  const load = () => invokeMain('bg-remover:load-model', { asAddress: true });
  const answer = await withModelProgress('background', options, load);
  if (answer.ok && 'address' in answer) return answer.address;
  const message = answer.ok ? 'Background removal model is not available' : answer.error;
  throw codedError(VISION_MODEL_UNAVAILABLE, { message });
}
