/** For everybody who waits until something that happens again and again has happened once more. */
export interface SaveWaiters<Value> {
  next(): Promise<Value>;
  /** Takes those who have asked until now; whoever asks later waits for the time after. */
  take(): { resolve(value: Value): void; requeue(): void };
}

export function createSaveWaiters<Value>(): SaveWaiters<Value> {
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
        resolve: (value) => taken?.resolve(value),
        requeue() {
          if (!taken) return;
          if (open) open.promise.then(taken.resolve);
          else open = taken;
        },
      };
    },
  };
}
