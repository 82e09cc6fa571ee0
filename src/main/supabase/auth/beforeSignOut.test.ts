/*
 * Checks that `finishBeforeSignOut` reports true only when the registered work succeeds, and stops
 * waiting once the limit is reached.
 */
import { expect, it, vi } from 'vitest';
import { finishBeforeSignOut, runBeforeSignOut } from './beforeSignOut.ts';

it('waits for the last edits, but not for a server that does not respond', async () => {
  let isSent = false;
  runBeforeSignOut(async () => {
    await Promise.resolve();
    isSent = true;
  });
  expect(await finishBeforeSignOut()).toBe(true);
  expect(isSent).toBe(true);
  runBeforeSignOut(() => Promise.reject(new Error('offline')));
  expect(await finishBeforeSignOut(), 'some edits are only on this computer').toBe(false);

  // Tasks stay registered, so the one that never settles comes last. Fake time lets the default
  // limit of 3,000 ms pass at once.
  vi.useFakeTimers();
  runBeforeSignOut(() => new Promise(() => {}));
  const finished = finishBeforeSignOut();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await finished).toBe(false);
  vi.useRealTimers();
});
