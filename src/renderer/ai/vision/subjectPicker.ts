/** Selects the object in a photo at which the user points. */
import type { Size } from '../../../shared/board/model.ts';
import type { AlphaMask, SubjectPrompt } from '../../../shared/vision/masks.ts';
import { STAND_IN_VERSION_PREFIX } from '../../../shared/vision/modelFiles.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { hasMarks } from './masks/decoderCandidates.ts';
import { prepareModel } from './modelAddresses.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';
import type { VisionOptions } from './visionOptions.ts';
import type { SubjectTasks } from './workers/subjectWorker.ts';

export interface SubjectPicker {
  /** The size of the masks. It is the size of the picture, or smaller for large pictures. */
  readonly size: Size;
  /** True if no segmentation model is available and a simple replacement is used. The user must be informed of this. */
  readonly isStandIn: boolean;
  /** Returns null if no object was found. Abort an older call before starting a new one. */
  select(prompt: SubjectPrompt, options?: { signal?: AbortSignal }): Promise<AlphaMask | null>;
  /** Frees the memory of the model. */
  close(): void;
}

const LONGEST_TIMEOUT_MS = 2 ** 31 - 1;

/**
 * Rejects with `VISION_MODEL_UNAVAILABLE` if there is no model. The brush and the polygon tool still work in that case.
 */
export async function openSubjectPicker(picture: Blob, options: VisionOptions = {}): Promise<SubjectPicker> {
  const { signal } = options;
  const { version, addressOf } = await prepareModel('segmentation', options);
  signal?.throwIfAborted();
  const bitmap = await createImageBitmap(picture);
  const worker = createWorkerClient<SubjectTasks>(
    () => new Worker(new URL('./workers/subjectWorker.ts', import.meta.url), { type: 'module' }),
    // The worker keeps the picture in memory until the picker is closed.
    { idleMs: LONGEST_TIMEOUT_MS },
  );
  try {
    const model = { encoder: addressOf('encoder'), decoder: addressOf('decoder') };
    const opened = { bitmap, ...model, wasmBasePath: resolveOrtWasmBaseUrl() ?? '' };
    const size = await worker.run('open', opened, { signal, transfer: [bitmap] });
    return {
      size,
      isStandIn: version.startsWith(STAND_IN_VERSION_PREFIX),
      select: async (prompt, run) => (hasMarks(prompt) ? worker.run('select', prompt, run) : null),
      close: () => worker.stop(),
    };
  } catch (error) {
    worker.stop();
    throw error;
  }
}
