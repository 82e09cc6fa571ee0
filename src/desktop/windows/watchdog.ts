/** Notices a page that no longer answers, and when it answers again. */
export interface Watchdog {
  start(): void;
  stop(): void;
}

const CHECK_INTERVAL_MS = 5_000;
const PATIENCE_MS = 5_000;

export function createWatchdog({
  ask,
  onChange,
  intervalMs = CHECK_INTERVAL_MS,
  patienceMs = PATIENCE_MS,
}: {
  /** Resolves when the page has answered. */
  ask: () => Promise<unknown>;
  onChange: (event: 'unresponsive' | 'responsive') => void;
  intervalMs?: number;
  patienceMs?: number;
}): Watchdog {
  let timer: NodeJS.Timeout | undefined;
  /** Answers to questions of an earlier watch say nothing about this one. */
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
      timer = setTimeout(check, intervalMs, current).unref();
    };
    ask().then(answered, () => {
      // The page has gone, which others tell.
    });
  }

  return {
    start() {
      clearTimeout(timer);
      watch += 1;
      timer = setTimeout(check, intervalMs, watch).unref();
    },
    stop() {
      clearTimeout(timer);
      watch += 1;
    },
  };
}
