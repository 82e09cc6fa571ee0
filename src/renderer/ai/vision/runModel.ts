import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { resolveOrtWasmBaseUrl } from './ortWasm.ts';

export interface ModelRun {
  bitmap: ImageBitmap;
  /** The address from which the worker loads the model. */
  model: string;
  wasmBasePath: string;
}

/** The interface of a worker that runs a single model. */
export type ModelTasks<Answer> = { run: { argument: ModelRun; answer: Answer } };

/**
 * Runs a model once, in its own worker. A running model can't be interrupted, and its memory is only freed when the
 * worker ends. The picture is transferred to the worker.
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
