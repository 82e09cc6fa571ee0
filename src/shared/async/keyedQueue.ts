export interface KeyedQueue {
  /** Runs the task after all earlier tasks with the same key have finished or failed. */
  run<Result>(key: string, task: () => Result | Promise<Result>): Promise<Result>;
  /** Resolves when all tasks that are queued now have finished. */
  idle(): Promise<void>;
}

/** Runs tasks with the same key one after another, and tasks with different keys in parallel. */
export function createKeyedQueue(): KeyedQueue {
  const ends = new Map<string, Promise<void>>();
  return {
    run(key, task) {
      const result = (ends.get(key) ?? Promise.resolve()).then(task);
      const end = result.then(ignore, ignore).then(() => {
        if (ends.get(key) === end) ends.delete(key);
      });
      ends.set(key, end);
      return result;
    },
    async idle() {
      await Promise.all(ends.values());
    },
  };
}

function ignore(): void {}
