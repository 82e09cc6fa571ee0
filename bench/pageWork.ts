import type { Page } from 'playwright-core';

interface TraceEvent {
  name: string;
  ph: string;
  pid: number;
  tid: number;
  /** The time that the thread has worked, in microseconds. */
  tdur?: number;
}

/** How long the page's thread works meanwhile, in milliseconds. Work of other programs on the computer does not count. */
export async function measurePageWork(page: Page, action: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser();
  const categories = ['devtools.timeline', 'disabled-by-default-devtools.timeline'];
  await browser?.startTracing(page, { categories });
  // Names the page's thread among all others.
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
