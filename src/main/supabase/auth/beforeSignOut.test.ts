import { expect, it, vi } from 'vitest';
import { finishBeforeSignOut, runBeforeSignOut } from './beforeSignOut.ts';

it('waits for the last edits, but not for a server that does not respond', async () => {
  let isSent = false;
  runBeforeSignOut(() => Promise.reject(new Error('offline')));
  runBeforeSignOut(async () => {
    await Promise.resolve();
    isSent = true;
  });
  await finishBeforeSignOut();
  expect(isSent).toBe(true);

  vi.useFakeTimers();
  runBeforeSignOut(() => new Promise(() => {}));
  const finished = finishBeforeSignOut();
  await vi.advanceTimersByTimeAsync(3_000);
  await finished;
  vi.useRealTimers();
});
