import type { ModelDownloadProgress, VisionModel } from '../../../shared/vision/modelFiles.ts';
import { onMainEvent } from '../../bridge/index.ts';
import type { VisionOptions } from './visionOptions.ts';

/** The error code if a model does not exist or can't be downloaded. */
export const VISION_MODEL_UNAVAILABLE = 'vision_model_unavailable';

/**
 * Reports the download progress of the model while the task runs. If the signal is aborted, the caller no longer waits,
 * but the download continues for the next time.
 */
export async function withModelProgress<Result>(
  model: VisionModel,
  { signal, onModelProgress }: VisionOptions,
  task: () => Promise<Result>,
): Promise<Result> {
  signal?.throwIfAborted();
  const aborted = new Promise<never>((_resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  const stop = onMainEvent('bg-remover:model-progress', (_event, progress) => {
    if (progress.model === model) onModelProgress?.(progress);
  });
  try {
    return await Promise.race([task(), aborted]);
  } finally {
    stop();
  }
}

/** Returns null if the size is unknown or everything is downloaded, because the work that follows has no percentage. */
export function percentOf({ loaded, total }: ModelDownloadProgress): number | null {
  return total && loaded < total ? Math.round((loaded / total) * 100) : null;
}
