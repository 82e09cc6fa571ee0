/*
 * Runs the watchdog on fake timers against a page whose answer the test releases by hand, so
 * hanging, recovery and stopping happen at exact times.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createWatchdog } from './watchdog.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function watch() {
  const changes: string[] = [];
  let answer = () => {};
  const ask = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        answer = resolve;
      }),
  );
  const watchdog = createWatchdog({ ask, onChange: (event) => changes.push(event), patienceMs: 100 });
  return { watchdog, changes, ask, answer: () => answer() };
}

test('reports once that a page hangs, and once that it responds again', async () => {
  const { watchdog, changes, answer } = watch();
  watchdog.start();
  // Asked at 100 ms, reported at 200 ms. The next check is planned only after an answer, so the
  // remaining 800 ms add no second report.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(changes).toEqual(['unresponsive']);
  answer();
  await vi.advanceTimersByTimeAsync(0);
  expect(changes).toEqual(['unresponsive', 'responsive']);
});

test('reports nothing about a page that it no longer watches', async () => {
  const { watchdog, changes, ask, answer } = watch();
  watchdog.start();
  // The question is open since 100 ms, and its limit would end at 200 ms.
  await vi.advanceTimersByTimeAsync(150);
  watchdog.stop();
  answer();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(changes).toEqual([]);
  expect(ask).toHaveBeenCalledOnce();
});
