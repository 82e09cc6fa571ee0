interface Timers {
  setTimeout(work: () => void, ms: number): unknown;
  clearTimeout(timer: never): void;
}

/** Runs beside the start: nobody waits for it, and its failure reaches only `onError`. */
export function startBackgroundStartupTask(task: () => unknown, onError: (error: unknown) => void = () => {}): void {
  if (typeof task !== 'function' || typeof onError !== 'function') {
    throw new TypeError('startup_background_task_invalid');
  }
  void Promise.resolve().then(task).catch(onError);
}

/** The start waits for the task, but not for ever. The task itself goes on after its deadline. */
export function withStartupDeadline<Result>(
  task: () => Result | Promise<Result>,
  { timeoutMs, errorCode, timers = globalThis }: { timeoutMs: number; errorCode: string; timers?: Timers },
): Promise<Result> {
  const valid =
    typeof task === 'function' && Number.isSafeInteger(timeoutMs) && timeoutMs >= 1 && !!errorCode && !!timers;
  if (!valid) return Promise.reject(codedError('startup_deadline_input_invalid'));
  return new Promise((resolve, reject) => {
    const timer = timers.setTimeout(() => reject(codedError(errorCode)), timeoutMs);
    Promise.resolve()
      .then(task)
      .then(resolve, reject)
      .finally(() => timers.clearTimeout(timer as never));
  });
}

function codedError(code: string): Error {
  return Object.assign(new Error(code), { code });
}
