/** Selects an object in a photograph that the user points at. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { AlphaMask, SubjectPrompt } from '../../../shared/vision/masks.ts';
import { type ModelCacheResult, STAND_IN_VERSION_PREFIX } from '../../../shared/vision/modelFiles.ts';
import { invokeMain } from '../../bridge/index.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { hasMarks } from './masks/decoderCandidates.ts';
import { VISION_MODEL_UNAVAILABLE, withModelProgress } from './modelProgress.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';
import type { VisionOptions } from './visionOptions.ts';
import type { SubjectTasks } from './workers/subjectWorker.ts';

export interface SubjectPicker {
  /** The size of the masks: that of the picture, or smaller for large pictures. */
  readonly size: Size;
  /** True if no real segmentation model is available. Say so on the screen. */
  readonly isStandIn: boolean;
  /** Returns null if nothing was found. A newer call makes older ones obsolete: abort them. */
  select(prompt: SubjectPrompt, options?: { signal?: AbortSignal }): Promise<AlphaMask | null>;
  /** Frees the memory of the model. */
  close(): void;
}

const LONGEST_TIMEOUT_MS = 2 ** 31 - 1;

/** Rejects with `VISION_MODEL_UNAVAILABLE` if there is no model. Brush and polygon still work then. */
export async function openSubjectPicker(picture: Blob, options: VisionOptions = {}): Promise<SubjectPicker> {
  const { signal } = options;
  const status = await withModelProgress('segmentation', options, () =>
    invokeMain('material-visualizer:sam2-prepare-model'),
  );
  if (!status.ok || !status.cached) {
    const message = status.ok ? 'SAM2 model is not configured' : status.error;
    throw codedError(VISION_MODEL_UNAVAILABLE, { message });
  }
  const encoder = await readSam2ModelBytes(status, 'encoder');
  const decoder = await readSam2ModelBytes(status, 'decoder');
  signal?.throwIfAborted();
  const bitmap = await createImageBitmap(picture);
  const worker = createWorkerClient<SubjectTasks>(
    () => new Worker(new URL('./workers/subjectWorker.ts', import.meta.url), { type: 'module' }),
    // The worker knows the picture until the picker is closed.
    { idleMs: LONGEST_TIMEOUT_MS },
  );
  try {
    const opened = { bitmap, encoder, decoder, wasmBasePath: resolveOrtWasmBaseUrl() ?? '' };
    const transfer = [bitmap, encoder.buffer, decoder.buffer];
    const size = await worker.run('open', opened, { signal, transfer });
    return {
      size,
      isStandIn: status.version.startsWith(STAND_IN_VERSION_PREFIX),
      select: async (prompt, run) => (hasMarks(prompt) ? worker.run('select', prompt, run) : null),
      close: () => worker.stop(),
    };
  } catch (error) {
    worker.stop();
    throw error;
  }
}

async function readSam2ModelBytes({ files }: ModelCacheResult, key: 'encoder' | 'decoder') {
  if (!files[key]?.valid) throw codedError(VISION_MODEL_UNAVAILABLE, { message: `SAM2 ${key} model is not cached` });
  const answer = await invokeMain('material-visualizer:sam2-read-model-file', { key });
  if (answer.ok) return answer.bytes;
  throw codedError(VISION_MODEL_UNAVAILABLE, { message: messageOf(answer.error) || `SAM2 ${key} model read failed` });
}
