/** For everybody who waits until something that happens again and again has happened once more. */
export interface Milestone<Value> {
  next(): Promise<Value>;
  /** Takes those who have asked until now; whoever asks later waits for the time after. */
  take(): { reached(value: Value): void; missed(): void };
}

export function createMilestone<Value>(): Milestone<Value> {
  let open: PromiseWithResolvers<Value> | null = null;
  return {
    next() {
      open ??= Promise.withResolvers();
      return open.promise;
    },
    take() {
      const taken = open;
      open = null;
      return {
        reached: (value) => taken?.resolve(value),
        missed() {
          if (!taken) return;
          if (open) open.promise.then(taken.resolve);
          else open = taken;
        },
      };
    },
  };
}
