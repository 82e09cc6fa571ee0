/** The worker's side of `createWorkerClient`. */
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { WorkerAnswer, WorkerRequest, WorkerTasks } from './workerMessages.ts';

export interface TaskRun {
  /** Long tasks check it between their steps. */
  signal: AbortSignal;
  onProgress: (done: number, total: number) => void;
  /** Moves these to the window with the answer instead of copying them. */
  transfer: (...moved: Transferable[]) => void;
}

type TaskTable<Tasks extends WorkerTasks> = {
  [Name in keyof Tasks]: (
    argument: Tasks[Name]['argument'],
    run: TaskRun,
  ) => Tasks[Name]['answer'] | Promise<Tasks[Name]['answer']>;
};

/** The worker itself, or a message port in tests. */
interface TaskPort {
  postMessage(message: unknown, options: { transfer: Transferable[] }): void;
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
}

export function serveTasks<Tasks extends WorkerTasks>(tasks: TaskTable<Tasks>, port: TaskPort = self): void {
  const running = new Map<number, AbortController>();
  const post = (answer: WorkerAnswer, transfer: Transferable[] = []) => port.postMessage(answer, { transfer });

  port.addEventListener('message', async ({ data }: MessageEvent<WorkerRequest>) => {
    const { id } = data;
    if (data.kind === 'abort') return running.get(id)?.abort();
    const controller = new AbortController();
    running.set(id, controller);
    const moved: Transferable[] = [];
    try {
      const task = Object.hasOwn(tasks, data.name) ? tasks[data.name] : undefined;
      if (!task) throw codedError('worker_task_unknown');
      const answer = await task(data.argument, {
        signal: controller.signal,
        onProgress: (done, total) => post({ kind: 'progress', id, done, total }),
        transfer: (...more) => void moved.push(...more),
      });
      if (!controller.signal.aborted) post({ kind: 'done', id, answer }, moved);
    } catch (error) {
      // A rejected promise does not fire the worker's error event. Without an answer, the window would wait forever.
      post({ kind: 'failed', id, code: codeOf(error) ?? null, message: messageOf(error) });
    } finally {
      running.delete(id);
    }
  });
}
