// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { holdWindowDuring } from './holdWindowDuring.ts';
import { windowClose } from './index.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['waits for a short export', 2_000, 'close_export_running', null],
  ['asks while a long export is running', 60_000, 'close_export_running', 'close_export_running'],
  ['asks while a long import is running', 60_000, 'close_import_running', 'close_import_running'],
] as const)('a closing window %s', async (_case, duration, code, refusal) => {
  const exported = holdWindowDuring(new Promise((resolve) => setTimeout(resolve, duration, 'file')), code);
  const closing = windowClose.freezeAndDrain();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await closing).toBe(refusal);
  await vi.advanceTimersByTimeAsync(duration);
  expect(await exported).toBe('file');
  expect(await windowClose.freezeAndDrain()).toBeNull();
});
