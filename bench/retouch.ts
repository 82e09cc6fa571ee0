/** Measures how long the page is blocked while the user drags a slider to adjust a large photo. */
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from './board/serveBoardPage.ts';
import type { Measured } from './table.ts';

const LONGEST_BLOCK_MS = 50;
const MOVES = 60;
const PAUSE_MS = 25;
/** How long it takes until the sharp preview has replaced the quick one. */
const SETTLE_MS = 8_000;

const CASES = [
  { what: 'longest block with WebGL, beside allowed', query: '?webgl' },
  { what: 'longest block without, beside allowed', query: '' },
];

interface TraceEvent {
  name: string;
  ph: string;
  pid: number;
  tid: number;
  /** The processor time of the thread, in microseconds. */
  tdur?: number;
}

export async function measureRetouch(): Promise<Measured[]> {
  const browser = await chromium.launch({
    executablePath: locateBrowser(),
    args: ['--enable-unsafe-swiftshader', '--ignore-gpu-blocklist'],
  });
  const { address, close } = await serveBoardPage(join(import.meta.dirname, 'retouch', 'page'));
  try {
    const rows: Measured[] = [];
    for (const { what, query } of CASES) {
      const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
      await page.goto(address + query);
      await page.locator('body[data-ready]').waitFor({ timeout: 120_000 });
      rows.push({ what, ours: await longestBlock(page), bare: LONGEST_BLOCK_MS, unit: 'ms', goal: 1 });
      await page.close();
    }
    return rows;
  } finally {
    await browser.close();
    await close();
  }
}

/** Returns the longest task in milliseconds of processor time, so that other programs don't affect it. */
async function longestBlock(page: Page): Promise<number> {
  const slider = await page.locator('[role=slider][aria-valuemin="-100"]').first().boundingBox();
  if (!slider) throw new Error('There is no slider to drag.');
  await page.waitForTimeout(SETTLE_MS);
  const browser = page.context().browser();
  await browser?.startTracing(page, { categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] });
  const [x, y] = [slider.x + slider.width / 2, slider.y + slider.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  for (let move = 1; move <= MOVES; move += 1) {
    await page.mouse.move(x + move, y);
    await page.waitForTimeout(PAUSE_MS);
  }
  await page.mouse.up();
  await page.waitForTimeout(SETTLE_MS);
  const trace = JSON.parse(String(await browser?.stopTracing())) as { traceEvents: TraceEvent[] };
  const input = trace.traceEvents.find(({ name }) => name === 'EventDispatch');
  const blocks = trace.traceEvents.filter(
    ({ name, ph, pid, tid }) => name === 'RunTask' && ph === 'X' && pid === input?.pid && tid === input.tid,
  );
  if (!blocks.length) throw new Error('The page did not react to the slider.');
  return Math.max(...blocks.map(({ tdur = 0 }) => tdur)) / 1_000;
}
