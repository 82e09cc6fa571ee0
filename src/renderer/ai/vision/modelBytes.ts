/*
 * Fetches the bytes of a model in two calls to the main process: the first prepares the model
 * while its progress is reported, and the second reads it. A failure in either answer ends in the
 * same error code, so callers have one case to handle.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { VISION_MODEL_UNAVAILABLE, withModelProgress } from './modelProgress.ts';
import type { VisionOptions } from './visionOptions.ts';

const CHANNELS = {
  lines: { prepare: 'material-visualizer:mlsd-prepare-model', read: 'material-visualizer:mlsd-read-model-file' },
  geometry: { prepare: 'material-visualizer:moge2-prepare-model', read: 'material-visualizer:moge2-read-model-file' },
} as const;

/** Downloads a model of one file, if necessary. Rejects with `VISION_MODEL_UNAVAILABLE` if there is none. */
export async function loadModelBytes(
  model: keyof typeof CHANNELS,
  options: VisionOptions,
): Promise<Uint8Array<ArrayBuffer>> {
  const { prepare, read } = CHANNELS[model];
  const status = await withModelProgress(model, options, () => invokeMain(prepare));
  // An answer that is ok but not cached skips the read. Without bytes, it ends in the "not
  // configured" error below.
  const answer = status.ok && status.cached ? await invokeMain(read) : status;
  if (answer.ok && 'bytes' in answer) return answer.bytes;
  throw codedError(VISION_MODEL_UNAVAILABLE, { message: answer.ok ? 'The model is not configured' : answer.error });
}
