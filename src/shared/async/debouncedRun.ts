export interface DebouncedRun {
  schedule(): void;
  cancel(): void;
}

/** Debounces `run`: it runs `delayMs` after the last call, but no later than `maxWaitMs` after the first one. */
export function createDebouncedRun(run: () => void, times: { delayMs: number; maxWaitMs: number }): DebouncedRun {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latest = 0;

  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  return {
    schedule() {
      const now = performance.now();
      if (timer === undefined) latest = now + times.maxWaitMs;
      clearTimeout(timer);
      timer = setTimeout(
        () => {
          timer = undefined;
          run();
        },
        Math.max(0, Math.min(times.delayMs, latest - now)),
      );
    },
    cancel,
  };
}
