import type { Page } from 'playwright-core';

interface TraceEvent {
  name: string;
  ph: string;
  pid: number;
  tid: number;
  /** The processor time of the thread, in microseconds. */
  tdur?: number;
}

/**
 * Returns how long the page's main thread works during the action, in milliseconds of processor time. Other programs
 * don't affect it.
 */
export async function measurePageWork(page: Page, action: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser();
  const categories = ['devtools.timeline', 'disabled-by-default-devtools.timeline'];
  await browser?.startTracing(page, { categories });
  await page.evaluate(() => performance.mark('measured-page'));
  await action();
  const trace = JSON.parse(String(await browser?.stopTracing())) as { traceEvents: TraceEvent[] };
  const threads = new Map<string, number>();
  for (const { name, ph, pid, tid, tdur = 0 } of trace.traceEvents) {
    if (name === 'RunTask' && ph === 'X') threads.set(`${pid}:${tid}`, (threads.get(`${pid}:${tid}`) ?? 0) + tdur);
  }
  const own = trace.traceEvents.find(({ name }) => name === 'EventDispatch');
  return (threads.get(`${own?.pid}:${own?.tid}`) ?? 0) / 1_000;
}
