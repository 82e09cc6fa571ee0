export interface Retries {
  /** The task runs after the next delay, in place of one that waits already. */
  later(): void;
  cancel(): void;
  /** It went well: the next failure waits as short as the first. */
  forget(): void;
  readonly hasFailed: boolean;
}

/** Runs a task again after failures, with a longer pause each time; the last one is used from there on. */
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
