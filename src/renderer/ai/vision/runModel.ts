import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';

export interface ModelRun {
  bitmap: ImageBitmap;
  /** The address from which the worker loads it. */
  model: string;
  wasmBasePath: string;
}

/** What a worker with one model serves. */
export type ModelTasks<Answer> = { run: { argument: ModelRun; answer: Answer } };

/**
 * Runs a model once in a worker of its own. A running model can't be interrupted, and its memory is only freed with the
 * worker. The picture is moved to the worker.
 */
export async function runModel<Answer>(
  start: () => Worker,
  { signal, ...input }: Omit<ModelRun, 'wasmBasePath'> & { signal?: AbortSignal | undefined },
): Promise<Answer> {
  const worker = createWorkerClient<ModelTasks<Answer>>(start);
  try {
    const argument = { ...input, wasmBasePath: resolveOrtWasmBaseUrl() ?? '' };
    return await worker.run('run', argument, { signal, transfer: [input.bitmap] });
  } finally {
    worker.stop();
  }
}
