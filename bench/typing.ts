/** Compares the work for each key typed in a large document with that in a small one. */
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from './board/serveBoardPage.ts';
import { type Measured, median } from './table.ts';

const ROUNDS = 3;
const KEYS = 40;
const PAUSE_MS = 25;
const DOUBLE_CLICK_MS = 600;
/** How long the editors collect changes before they process them. */
const SETTLE_MS = 2_000;

const CASES = [
  { what: 'page of 2,000 blocks, beside 20', wish: 'blocks', large: 2_000, small: 20, field: '.bn-inline-content' },
  { what: 'page table of 200 × 10 cells, beside 4', wish: 'pageTable', large: 200, small: 4, field: 'td' },
  { what: 'board table of 200 × 10, beside 4', wish: 'boardTable', large: 200, small: 4, field: '[data-cell="1:1"]' },
];

export async function measureTyping(): Promise<Measured[]> {
  const browser = await chromium.launch({ executablePath: locateBrowser() });
  const { address, close } = await serveBoardPage(join(import.meta.dirname, 'typing', 'page'));
  try {
    const rows: Measured[] = [];
    for (const { what, wish, large, small, field } of CASES) {
      const times: { large: number[]; small: number[] } = { large: [], small: [] };
      for (let round = 0; round < ROUNDS; round += 1) {
        for (const [size, count] of Object.entries({ small, large }) as ['small' | 'large', number][]) {
          const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
          await page.goto(`${address}?${wish}=${count}`);
          await page.locator('body[data-ready]').waitFor();
          times[size].push(await typeInto(page, field));
          await page.close();
        }
      }
      rows.push({ what, ours: median(times.large), bare: median(times.small), unit: 'ms a key', goal: 2 });
    }
    return rows;
  } finally {
    await browser.close();
    await close();
  }
}

interface TraceEvent {
  name: string;
  ph: string;
  pid: number;
  tid: number;
  /** The processor time of the thread, in microseconds. */
  tdur?: number;
}

/** Returns the page's processor time per key in milliseconds. Other programs don't affect it. */
async function typeInto(page: Page, field: string): Promise<number> {
  const box = await page.locator(field).first().boundingBox();
  if (!box) throw new Error(`There is no ${field} to write in.`);
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  // On a board, the first click selects the table, and the double-click then opens the cell.
  await page.mouse.click(x, y);
  await page.waitForTimeout(DOUBLE_CLICK_MS);
  await page.mouse.dblclick(x, y);
  await page.keyboard.type('ab', { delay: PAUSE_MS });
  await page.waitForTimeout(SETTLE_MS);
  const browser = page.context().browser();
  await browser?.startTracing(page, { categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] });
  for (let key = 0; key < KEYS; key += 1) {
    await page.keyboard.press('k');
    await page.waitForTimeout(PAUSE_MS);
  }
  const trace = JSON.parse(String(await browser?.stopTracing())) as { traceEvents: TraceEvent[] };
  const typing = trace.traceEvents.find(({ name }) => name === 'EventDispatch');
  const tasks = trace.traceEvents.filter(
    ({ name, ph, pid, tid }) => name === 'RunTask' && ph === 'X' && pid === typing?.pid && tid === typing.tid,
  );
  return tasks.reduce((sum, { tdur = 0 }) => sum + tdur, 0) / 1_000 / KEYS;
}
