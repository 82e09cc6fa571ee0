import { withDeadline } from '../../shared/async/deadline.ts';
import { codedError } from '../../shared/errors/codedError.ts';

/** Runs beside the start: nobody waits for it, and its failure reaches only `onError`. */
export function startBackgroundStartupTask(task: () => unknown, onError: (error: unknown) => void = () => {}): void {
  if (typeof task !== 'function' || typeof onError !== 'function') {
    throw new TypeError('startup_background_task_invalid');
  }
  void Promise.resolve().then(task).catch(onError);
}

/** The start waits for the task, but not for ever. The task itself goes on after its deadline. */
export async function withStartupDeadline<Result>(
  task: () => Result | Promise<Result>,
  { timeoutMs, errorCode }: { timeoutMs: number; errorCode: string },
): Promise<Result> {
  const valid = typeof task === 'function' && Number.isSafeInteger(timeoutMs) && timeoutMs >= 1 && errorCode;
  if (!valid) throw codedError('startup_deadline_input_invalid');
  return withDeadline(async () => task(), { ms: timeoutMs, code: errorCode });
}
