export interface Retries {
  /** Runs the task after the next delay. Replaces a retry that is already scheduled. */
  later(): void;
  cancel(): void;
  /** Resets the delay. Call it after a success. */
  forget(): void;
  readonly hasFailed: boolean;
}

/** Runs a task again after failures, with increasing delays. The last delay is used for all further retries. */
export function createRetries(task: () => unknown, delaysMs: readonly number[]): Retries {
  let failures = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    later() {
      clearTimeout(timer);
      timer = setTimeout(task, delaysMs[Math.min(failures, delaysMs.length - 1)]);
      failures += 1;
    },
    cancel: () => clearTimeout(timer),
    forget() {
      failures = 0;
    },
    get hasFailed() {
      return failures > 0;
    },
  };
}
