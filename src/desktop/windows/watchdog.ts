/** Detects a page that no longer responds, and when it responds again. */
export interface Watchdog {
  start(): void;
  stop(): void;
}

const PATIENCE_MS = 5_000;

export function createWatchdog({
  ask,
  onChange,
  patienceMs = PATIENCE_MS,
}: {
  /** Resolves when the page has responded. */
  ask: () => Promise<unknown>;
  onChange: (event: 'unresponsive' | 'responsive') => void;
  /** Time limit for a response, and the pause before the next check. */
  patienceMs?: number;
}): Watchdog {
  let timer: NodeJS.Timeout | undefined;
  /** Distinguishes the current watch from earlier ones, whose late responses are ignored. */
  let watch = 0;

  function check(current: number) {
    let hung = false;
    timer = setTimeout(() => {
      hung = true;
      onChange('unresponsive');
    }, patienceMs).unref();
    const answered = () => {
      if (watch !== current) return;
      clearTimeout(timer);
      if (hung) onChange('responsive');
      timer = setTimeout(check, patienceMs, current).unref();
    };
    ask().then(answered, () => {
      // The page has closed, which is reported elsewhere.
    });
  }

  return {
    start() {
      clearTimeout(timer);
      watch += 1;
      timer = setTimeout(check, patienceMs, watch).unref();
    },
    stop() {
      clearTimeout(timer);
      watch += 1;
    },
  };
}
