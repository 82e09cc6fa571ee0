/** Notices a page that no longer answers, and when it answers again. */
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
  /** Resolves when the page has answered. */
  ask: () => Promise<unknown>;
  onChange: (event: 'unresponsive' | 'responsive') => void;
  /** How long an answer may take, and how long the page is left alone after it. */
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
      timer = setTimeout(check, patienceMs, current).unref();
    };
    ask().then(answered, () => {
      // The page has gone, which others tell.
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
