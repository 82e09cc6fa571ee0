const DELAY_MS = 3_000;
const IDLE_DEADLINE_MS = 2_000;

/**
 * Loads parts of the program one after another while the window is idle, so that they open without a delay. Returns the
 * function that stops it.
 */
export function loadWhileIdle(parts: readonly (() => Promise<unknown>)[]): () => void {
  const waiting = [...parts];
  let idle = 0;
  let isStopped = false;
  const next = () => {
    const load = waiting.shift();
    if (!load || isStopped) return;
    idle = requestIdleCallback(
      // Errors are ignored, because the part is loaded again when the user opens it.
      () =>
        void load()
          .catch(() => {})
          .then(next),
      { timeout: IDLE_DEADLINE_MS },
    );
  };
  const delay = setTimeout(next, DELAY_MS);
  return () => {
    isStopped = true;
    clearTimeout(delay);
    cancelIdleCallback(idle);
  };
}
