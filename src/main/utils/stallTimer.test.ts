/*
 * Sends parts through a watched stream under a fake clock, so the test doesn't wait for real time.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createStallTimer } from './stallTimer.ts';

test('aborts a transfer only when it makes no progress, however long it takes', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { signal, watch } = createStallTimer(1_000, () => new Error('stalled'));
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const [writer, reader] = [writable.getWriter(), watch(readable).getReader()];
  // Five pauses of 900 ms take 4,500 ms, well over the limit of 1,000 ms, but each part starts the
  // count again.
  for (let part = 0; part < 5; part += 1) {
    await vi.advanceTimersByTimeAsync(900);
    void writer.write(Uint8Array.of(part));
    expect(await reader.read()).toEqual({ done: false, value: Uint8Array.of(part) });
  }
  expect(signal.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(signal.reason).toEqual(new Error('stalled'));
});
