export interface Throttle {
  run(): void;
  cancel(): void;
}

/**
 * Runs the task immediately, but at most once per interval. Calls during the interval result in one more run at its
 * end.
 */
export function createThrottle(task: () => void, intervalMs: number): Throttle {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isWanted = false;

  function runNow(): void {
    isWanted = false;
    timer = setTimeout(() => {
      timer = undefined;
      if (isWanted) runNow();
    }, intervalMs);
    task();
  }

  return {
    run() {
      if (timer) isWanted = true;
      else runNow();
    },
    cancel() {
      clearTimeout(timer);
      timer = undefined;
      isWanted = false;
    },
  };
}
