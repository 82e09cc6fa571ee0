/*
 * Tests the helpers that control when asynchronous tasks start, repeat or give up. Tasks are held
 * open with promises that the test settles itself, or time is moved with fake timers, so no case
 * depends on real delays. Each test then compares the recorded order, times or number of calls
 * with exact values. Tests that install fake timers restore the real ones afterwards.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { withDeadline } from './deadline.ts';
import { createKeyedQueue } from './keyedQueue.ts';
import { createPermits } from './permits.ts';
import { createRetries } from './retries.ts';
import { createSingleFlight } from './singleFlight.ts';
import { createThrottle } from './throttle.ts';

describe('keyed queue', () => {
  it('runs tasks of one key in order, even after a failure, and other keys in parallel', async () => {
    const queue = createKeyedQueue();
    const steps: string[] = [];
    const gate = Promise.withResolvers<void>();
    const first = queue.run('a', async () => {
      steps.push('a1 starts');
      await gate.promise;
      steps.push('a1 fails');
      throw new Error('a1');
    });
    const second = queue.run('a', () => steps.push('a2'));
    // Awaited while the first task of "a" is still held. If keys blocked each other, the gate
    // would never open and the test would time out.
    await queue.run('b', () => steps.push('b1'));
    gate.resolve();
    await expect(first).rejects.toThrow('a1');
    await second;
    await queue.idle();
    // "a2" comes last although it was queued before "b1", and it runs despite the failure of "a1".
    expect(steps).toEqual(['a1 starts', 'b1', 'a1 fails', 'a2']);
  });
});

describe('single flight', () => {
  it('shares the running task and starts a new one after it has finished or failed', async () => {
    const flight = createSingleFlight<number>();
    const load = vi.fn().mockRejectedValueOnce(new Error('down')).mockResolvedValue(7);
    // Both calls are made before either is awaited, so the second joins the running task.
    const joined = [flight.run('k', load), flight.run('k', load)];
    await expect(Promise.all(joined)).rejects.toThrow('down');
    expect(await flight.run('k', load)).toBe(7);
    // One call for the two joined runs that failed, and one for the run after them. A remembered
    // failure would leave the count at 1.
    expect(load).toHaveBeenCalledTimes(2);
  });
});

describe('permits', () => {
  it('limits the number of running tasks and starts the others in order', async () => {
    const permits = createPermits(2);
    const started: number[] = [];
    const gates = [0, 1, 2, 3].map(() => Promise.withResolvers<void>());
    const runs = gates.map(({ promise }, index) =>
      permits.run(() => {
        started.push(index);
        return promise;
      }),
    );
    // Checked without awaiting anything, so free permits must start their tasks synchronously.
    expect(started).toEqual([0, 1]);
    expect(permits.inspect()).toEqual({ active: 2, queued: 2, peak: 2, limit: 2 });
    // Only task 1 ends, while task 0 keeps its permit. So exactly one waiting task, number 2, may
    // start, which also shows that a failure returns the permit.
    gates[1]?.reject(new Error('failed'));
    await expect(runs[1]).rejects.toThrow('failed');
    expect(started).toEqual([0, 1, 2]);
    // Resolving gate 1 again has no effect, because it was already rejected.
    for (const gate of gates) gate.resolve();
    await Promise.allSettled(runs);
    expect(permits.inspect()).toEqual({ active: 0, queued: 0, peak: 2, limit: 2 });
  });
});

describe('retries', () => {
  it('increases the delay after each failure and resets it after a success', async () => {
    // Must come before `start` is read, so that all times use the same fake clock.
    vi.useFakeTimers();
    const times: number[] = [];
    const start = Date.now();
    const retries = createRetries(() => times.push(Date.now() - start), [10, 100]);
    // The third wait is 100 again, because the last delay is reused when the list is exhausted.
    // The runs are due at 10, 110 and 210.
    for (const wait of [10, 100, 100]) {
      retries.later();
      await vi.advanceTimersByTimeAsync(wait);
    }
    retries.forget();
    retries.later();
    retries.later(); // a second failure before the retry
    await vi.advanceTimersByTimeAsync(1_000);
    // After `forget`, the delay is 10 again, which gives 220. The second `later` call adds no
    // further run, though the clock advances far enough to show one.
    expect(times).toEqual([10, 110, 210, 220]);
    vi.useRealTimers();
  });
});

describe('throttle', () => {
  it('runs immediately, and once more for all calls during the interval', () => {
    vi.useFakeTimers();
    const task = vi.fn();
    const { run, cancel } = createThrottle(task, 1_000);
    run();
    expect(task).toHaveBeenCalledTimes(1);
    // These 40 calls fall into the interval opened by the first run and lead to a single run at
    // its end.
    for (let count = 0; count < 40; count += 1) run();
    vi.advanceTimersByTime(1_000);
    expect(task).toHaveBeenCalledTimes(2);
    // The run at the end opens an interval of its own. It must pass before the next call can run
    // immediately.
    vi.advanceTimersByTime(1_000);
    run();
    expect(task).toHaveBeenCalledTimes(3);
    run();
    // Drops the run that the previous call had scheduled, so the count stays at 3.
    cancel();
    vi.advanceTimersByTime(5_000);
    expect(task).toHaveBeenCalledTimes(3);
    vi.useRealTimers();
  });
});

describe('deadline', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('rejects and aborts the task when the time is up', async () => {
    let told: unknown;
    const wait = withDeadline(
      (signal) => new Promise((_resolve) => signal.addEventListener('abort', () => (told = signal.reason))),
      { ms: 500, code: 'too_slow' },
    );
    // The expectation is attached before the clock moves; otherwise the promise would reject with
    // no handler in place.
    const outcome = expect(wait).rejects.toMatchObject({ code: 'too_slow', message: 'too_slow' });
    await vi.advanceTimersByTimeAsync(500);
    await outcome;
    expect(told).toMatchObject({ code: 'too_slow' });
  });

  it('rejects when the caller aborts', async () => {
    const caller = new AbortController();
    const wait = withDeadline(() => new Promise(() => {}), { ms: 500, code: 'too_slow', signal: caller.signal });
    caller.abort(new Error('closed'));
    await expect(wait).rejects.toThrow('closed');
    // The timer of the deadline must be cleared as soon as the caller aborts, not left to run out.
    expect(vi.getTimerCount()).toBe(0);
  });
});
