export interface Permits {
  /** Runs the task as soon as a permit is free. Waiting tasks start in the order of the calls. */
  run<Result>(task: () => Promise<Result>): Promise<Result>;
  inspect(): { active: number; queued: number; peak: number; limit: number };
}

/**
 * A semaphore: runs up to `limit` tasks at once. A task must not request a second permit, because that could deadlock.
 */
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
        // Pass the permit on directly, so that no later caller can take it first.
        const next = waiting.shift();
        if (next) next();
        else active -= 1;
      }
    },
    inspect: () => ({ active, queued: waiting.length, peak, limit }),
  };
}
