/*
 * Checks, with fake timers, that a failed background upload is repeated by its own timer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pendingCount, start } from './assetBackgroundUploads.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('uploads an image again after the connection was lost, without another request for it', async () => {
  const upload = vi.fn(async () => {}).mockRejectedValueOnce(new Error('offline'));
  start({ userId: 'mina', assetId: 'chair', upload });
  // Runs the first attempt, but ends before the retry 15 seconds later, so the failed upload still
  // counts as pending.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(pendingCount()).toBe(1);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([upload.mock.calls, pendingCount()]).toEqual([[[{ retry: false }], [{ retry: true }]], 0]);
});
