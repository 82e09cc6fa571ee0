/*
 * Runs importWithRetry against mocked loaders on fake timers, checking when it retries, what it
 * warns and which error finally comes out.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { importWithRetry } from './importWithRetry.ts';

/**
 * The wording matters, because a failed load is recognised only by its message.
 */
const lost = () => new TypeError('Failed to fetch dynamically imported module: http://app.localhost/assets/board.js');

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('retries a module that could not be loaded after each delay', async () => {
  const load = vi.fn().mockRejectedValueOnce(lost()).mockRejectedValueOnce(lost()).mockResolvedValue('module');
  const warn = vi.fn();
  const loading = importWithRetry(load, { delays: [300, 1000], label: 'board', warn });
  // Stops at 1299 ms: the second load ran at 300, and the third is due at 1300.
  await vi.advanceTimersByTimeAsync(300 + 999);
  expect(load).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(1);
  expect(await loading).toBe('module');
  expect(warn.mock.calls.map(([text, { attempt, delayMs }]) => [text, attempt, delayMs])).toEqual([
    ['[lazyImportRetry] board import failed; retrying', 1, 300],
    ['[lazyImportRetry] board import failed; retrying', 2, 1000],
  ]);
});

// The single 10 ms delay allows two loads; an unrecognised error ends after one.
test.each([
  ["a module's own failure", new Error('x is not a function'), 1],
  ['the last attempt', lost(), 2],
])('rejects with the original error after %s', async (_case, failure, attempts) => {
  const load = vi.fn().mockRejectedValue(failure);
  // Attached before the timers run, so the rejection already has a handler when it happens.
  const outcome = expect(importWithRetry(load, { delays: [10], warn: () => {} })).rejects.toBe(failure);
  await vi.runAllTimersAsync();
  await outcome;
  expect(load).toHaveBeenCalledTimes(attempts);
});
