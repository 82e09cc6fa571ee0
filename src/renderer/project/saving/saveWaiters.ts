/** Promises of edits that wait for the next successful save. */
export interface SaveWaiters<Value> {
  next(): Promise<Value>;
  /** Call it when a save starts. Edits that are made later wait for the next save. `requeue` is for a failed save. */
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
