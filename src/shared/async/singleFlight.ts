export interface SingleFlight<Result> {
  /** Starts the task, or returns the result of the one that is already running for this key. */
  run(key: string, task: () => Promise<Result>): Promise<Result>;
  running(key: string): boolean;
}

export function createSingleFlight<Result>(): SingleFlight<Result> {
  const flights = new Map<string, Promise<Result>>();
  return {
    run(key, task) {
      const running = flights.get(key);
      if (running) return running;
      const flight = Promise.resolve()
        .then(task)
        .finally(() => flights.delete(key));
      flights.set(key, flight);
      return flight;
    },
    running: (key) => flights.has(key),
  };
}
