export interface Retries {
  /** Runs the task after the next delay. A retry that is already scheduled is postponed, with the same delay. */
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

  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  return {
    later() {
      // Uploads that lose the connection together are one failure. Otherwise, they would wait for the longest delay.
      if (!timer || failures === 0) failures += 1;
      cancel();
      timer = setTimeout(
        () => {
          timer = undefined;
          task();
        },
        delaysMs[Math.min(failures, delaysMs.length) - 1],
      );
    },
    cancel,
    forget() {
      failures = 0;
    },
    get hasFailed() {
      return failures > 0;
    },
  };
}
