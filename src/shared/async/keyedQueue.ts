export interface KeyedQueue {
  /** Starts when every earlier task of the key has settled, well or badly. */
  run<Result>(key: string, task: () => Result | Promise<Result>): Promise<Result>;
  /** When all that is queued now has settled. */
  idle(): Promise<void>;
}

/** Tasks of one key run one after another, in the order of the calls; those of different keys side by side. */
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
