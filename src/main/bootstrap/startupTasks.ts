import { withDeadline } from '../../shared/async/deadline.ts';
import { codedError } from '../../shared/errors/codedError.ts';

/** Runs a task that the start does not wait for. Its errors are passed to `onError` only. */
export function startBackgroundStartupTask(task: () => unknown, onError: (error: unknown) => void = () => {}): void {
  if (typeof task !== 'function' || typeof onError !== 'function') {
    throw new TypeError('startup_background_task_invalid');
  }
  void Promise.resolve().then(task).catch(onError);
}

/** Waits for the task until a deadline. The task itself continues after that. */
export async function withStartupDeadline<Result>(
  task: () => Result | Promise<Result>,
  { timeoutMs, errorCode }: { timeoutMs: number; errorCode: string },
): Promise<Result> {
  const valid = typeof task === 'function' && Number.isSafeInteger(timeoutMs) && timeoutMs >= 1 && errorCode;
  if (!valid) throw codedError('startup_deadline_input_invalid');
  return withDeadline(async () => task(), { ms: timeoutMs, code: errorCode });
}
