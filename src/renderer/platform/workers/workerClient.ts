/**
 * Runs heavy work in a worker, because it would block the window. The worker answers with `serveTasks`; this is the
 * window's side.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import type { WorkerAnswer, WorkerRequest, WorkerTasks } from './workerMessages.ts';

export interface WorkerRunOptions {
  /** Ends the call at once, and tells the worker to stop. */
  signal?: AbortSignal;
  onProgress?: (done: number, total: number) => void;
  /** Moved to the worker instead of copied, so the window no longer has them. */
  transfer?: Transferable[];
}

export interface WorkerClient<Tasks extends WorkerTasks> {
  run<Name extends keyof Tasks & string>(
    name: Name,
    argument: Tasks[Name]['argument'],
    options?: WorkerRunOptions,
  ): Promise<Tasks[Name]['answer']>;
  /** Ends the worker now. The next call starts another one. */
  stop(): void;
}

interface PendingCall {
  resolve: (answer: unknown) => void;
  reject: (error: unknown) => void;
  onProgress: WorkerRunOptions['onProgress'];
}

export interface WorkerClientOptions {
  /** An idle worker is terminated after this time, to free its memory. */
  idleMs?: number;
}

/** `start` is `() => new Worker(new URL('./myWorker.ts', import.meta.url), { type: 'module' })`. */
export function createWorkerClient<Tasks extends WorkerTasks>(
  start: () => Worker,
  { idleMs = 60_000 }: WorkerClientOptions = {},
): WorkerClient<Tasks> {
  const pendingCalls = new Map<number, PendingCall>();
  let worker: Worker | null = null;
  let lastId = 0;
  let idle: ReturnType<typeof setTimeout> | undefined;

  function open(): Worker {
    clearTimeout(idle);
    if (worker) return worker;
    const opened = start();
    opened.onmessage = ({ data }: MessageEvent<WorkerAnswer>) => receive(data);
    // Without this, the calls of a worker that could not be loaded would wait forever.
    opened.onerror = ({ message }) => fail(new Error(message || 'The worker could not be started.'));
    opened.onmessageerror = () => fail(new Error('An answer of the worker could not be read.'));
    worker = opened;
    return opened;
  }

  function receive(answer: WorkerAnswer): void {
    const call = pendingCalls.get(answer.id);
    if (!call) return;
    if (answer.kind === 'progress') {
      call.onProgress?.(answer.done, answer.total);
      return;
    }
    pendingCalls.delete(answer.id);
    if (answer.kind === 'done') call.resolve(answer.answer);
    else call.reject(answer.code ? codedError(answer.code, { message: answer.message }) : new Error(answer.message));
    stopWhenIdle();
  }

  function fail(error: Error): void {
    const lost = [...pendingCalls.values()];
    stop();
    for (const { reject } of lost) reject(error);
  }

  function stopWhenIdle(): void {
    if (!pendingCalls.size) idle = setTimeout(stop, idleMs);
  }

  function stop(): void {
    clearTimeout(idle);
    pendingCalls.clear();
    worker?.terminate();
    worker = null;
  }

  return {
    async run(name, argument, { signal, onProgress, transfer = [] } = {}) {
      signal?.throwIfAborted();
      lastId += 1;
      const id = lastId;
      const { promise, resolve, reject } = Promise.withResolvers<unknown>();
      const post = (request: WorkerRequest, moved: Transferable[] = []) => open().postMessage(request, moved);
      try {
        post({ kind: 'run', id, name, argument }, transfer);
      } catch (error) {
        // The argument could not be cloned. `open` has stopped the idle timer, so the worker would never be terminated.
        stopWhenIdle();
        throw error;
      }
      pendingCalls.set(id, { resolve, reject, onProgress });
      const abort = () => {
        if (!pendingCalls.delete(id)) return;
        post({ kind: 'abort', id });
        reject(signal?.reason);
        stopWhenIdle();
      };
      signal?.addEventListener('abort', abort);
      try {
        return (await promise) as Tasks[typeof name]['answer'];
      } finally {
        signal?.removeEventListener('abort', abort);
      }
    },
    stop: () => fail(codedError('worker_stopped')),
  };
}
