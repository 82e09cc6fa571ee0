/** Measures frame times while the brush selects a part of a large photo. */
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { locateBrowser } from '../../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from '../board/serveBoardPage.ts';
import { type Measured, median } from '../table.ts';

const ROUNDS = 3;
/**
 * The first 20 moves are a warm-up, so 100 of the 120 are timed.
 */
const MOVES = 120;
const START = { x: 300, y: 250 };

export async function measureBrushing(): Promise<Measured[]> {
  const browser = await chromium.launch({
    executablePath: locateBrowser(),
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  });
  const { address, close } = await serveBoardPage(join(import.meta.dirname, 'page'));
  try {
    const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
    const times: Record<'editor' | 'bare', number[]> = { editor: [], bare: [] };
    for (let round = 0; round < ROUNDS; round += 1) {
      // The two pages take turns within each round, so that a disturbance from another program is
      // less likely to hit only one of them.
      for (const shown of ['bare', 'editor'] as const) {
        await page.goto(`${address}?show=${shown}`);
        // The page sets this mark after it has asked React to render, which may happen before the
        // elements exist. That is why the canvas is awaited as well.
        await page.locator('body[data-ready]').waitFor();
        await page.locator('canvas').waitFor();
        times[shown].push(await brush(page));
      }
    }
    return [{ what: 'brush', ours: median(times.editor), bare: median(times.bare), unit: 'ms a frame', goal: 1.5 }];
  } finally {
    await browser.close();
    await close();
  }
}

/** Returns the mean frame time in milliseconds. */
async function brush(page: Page): Promise<number> {
  await page.mouse.move(START.x, START.y);
  // The press is a real mouse event, but the moves are dispatched inside the page. Sending each
  // move through Playwright would add its round trip to the frame times.
  await page.mouse.down();
  const mean = await page.evaluate(
    async ({ x, y, moves }) => {
      const canvas = document.querySelector('canvas');
      const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
      // Each step goes 4 pixels to the right, while the height climbs down in steps of 6 and jumps
      // back after 40 moves: move 39 is at y 484, move 40 at 250 again. The last move is at x 776,
      // well inside the window. The event has to bubble, because React listens at the root of the
      // page.
      const move = (index: number) => {
        const place = {
          clientX: x + index * 4,
          clientY: y + (index % 40) * 6,
          buttons: 1,
          bubbles: true,
          pointerId: 1,
        };
        canvas?.dispatchEvent(new PointerEvent('pointermove', place));
      };
      for (let index = 0; index < 20; index += 1) {
        move(index);
        await frame();
      }
      const start = performance.now();
      for (let index = 20; index < moves; index += 1) {
        move(index);
        await frame();
      }
      // Divides by the timed moves only, since the clock started after the warm-up.
      return (performance.now() - start) / (moves - 20);
    },
    { ...START, moves: MOVES },
  );
  await page.mouse.up();
  return mean;
}
