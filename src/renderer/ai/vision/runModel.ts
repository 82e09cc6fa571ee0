import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';

export interface ModelRun {
  bitmap: ImageBitmap;
  /** Its bytes, or the address from which the worker loads it. Large models would block the window on their way. */
  model: Uint8Array<ArrayBuffer> | string;
  wasmBasePath: string;
}

/** What a worker with one model serves. */
export type ModelTasks<Answer> = { run: { argument: ModelRun; answer: Answer } };

/**
 * Runs a model once in a worker of its own. A running model can't be interrupted, and its memory is only freed with the
 * worker. The picture and the bytes of the model are moved to the worker.
 */
export async function runModel<Answer>(
  start: () => Worker,
  { signal, ...input }: Omit<ModelRun, 'wasmBasePath'> & { signal?: AbortSignal | undefined },
): Promise<Answer> {
  const worker = createWorkerClient<ModelTasks<Answer>>(start);
  try {
    const argument = { ...input, wasmBasePath: resolveOrtWasmBaseUrl() ?? '' };
    const transfer = typeof input.model === 'string' ? [input.bitmap] : [input.bitmap, input.model.buffer];
    return await worker.run('run', argument, { signal, transfer });
  } finally {
    worker.stop();
  }
}
