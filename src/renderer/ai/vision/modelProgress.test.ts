/*
 * Checks that an abort rejects a wait whose task never settles, and that a percentage exists only
 * while a known total is partly loaded.
 */
import { expect, test, vi } from 'vitest';
import { percentOf, withModelProgress } from './modelProgress.ts';

vi.mock('../../bridge/index.ts', () => ({ onMainEvent: () => () => {} }));

test('ends the wait for a model at once when the user cancels it', async () => {
  const stopping = new AbortController();
  const waiting = withModelProgress('segmentation', { signal: stopping.signal }, () => new Promise(() => {}));
  // The abort comes after the call, so it reaches the listener and not the check at the start.
  stopping.abort(new Error('cancelled'));
  await expect(waiting).rejects.toThrow('cancelled');
});

test.each([
  [{ loaded: 30, total: 120 }, 25],
  [{ loaded: 120, total: 120 }, null],
  [{ loaded: 30, total: 0 }, null],
])('shows the progress of %o as %s percent', (progress, percent) => {
  expect(percentOf({ model: 'lines', ...progress })).toBe(percent);
});
