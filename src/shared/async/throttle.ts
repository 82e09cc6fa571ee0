export interface Throttle {
  run(): void;
  cancel(): void;
}

/** Runs the task at once, but only once within the interval: everything that comes meanwhile is one run at its end. */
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
