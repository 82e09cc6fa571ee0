import { afterEach, expect, test, vi } from 'vitest';
import { reportError } from './reportError.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('limits the reports of a minute, and layout notices do not use up the limit of errors', () => {
  vi.useFakeTimers();
  const invoke = vi.fn(async (_channel: string, _report: { message: string }) => ({ ok: true }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  vi.stubGlobal('location', { hash: '' });
  const report = (message: string, times: number) => {
    for (let count = 0; count < times; count += 1) reportError(message);
  };
  const reported = (message: string) => invoke.mock.calls.filter(([, sent]) => sent.message === message).length;

  const notice = 'ResizeObserver loop completed with undelivered notifications.';
  report(notice, 100);
  report('broken', 100);
  expect([reported(notice), reported('broken')]).toEqual([30, 30]);
  vi.advanceTimersByTime(60_000);
  report('broken', 1);
  expect(reported('broken')).toBe(31);
});
