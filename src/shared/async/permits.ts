export interface Permits {
  /** Starts at once while a permit is free, else when its turn comes, in the order of the calls. */
  run<Result>(task: () => Promise<Result>): Promise<Result>;
  inspect(): { active: number; queued: number; peak: number; limit: number };
}

/** At most so many tasks at a time. A task must not ask for a second permit while it holds one. */
export function createPermits(limit: number): Permits {
  const waiting: (() => void)[] = [];
  let active = 0;
  let peak = 0;

  return {
    async run(task) {
      if (active === limit) {
        await new Promise<void>((granted) => void waiting.push(granted));
      } else {
        active += 1;
        peak = Math.max(peak, active);
      }
      try {
        return await task();
      } finally {
        // Straight to the next in line, so that nobody who comes later can take it.
        const next = waiting.shift();
        if (next) next();
        else active -= 1;
      }
    },
    inspect: () => ({ active, queued: waiting.length, peak, limit }),
  };
}
