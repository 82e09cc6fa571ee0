/** Measures frame times while one of 1,000 objects is dragged. */
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from './board/serveBoardPage.ts';
import { type Measured, median } from './table.ts';

const ROUNDS = 3;
/**
 * The first 10 moves are a warm-up, so 40 are measured.
 */
const MOVES = 50;
/** The center of a rectangle, in window coordinates. */
const START = { x: 40 + (60 + 18 * 57) / 2, y: 30 + (60 + 10 * 62) / 2 };

export async function measureSlideDrags(): Promise<Measured[]> {
  // Without these switches, each frame would wait for the screen, and a fast and a slow page could
  // show the same time.
  const browser = await chromium.launch({
    executablePath: locateBrowser(),
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  });
  const { address, close } = await serveBoardPage(join(import.meta.dirname, 'slides', 'page'));
  try {
    const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
    const times: Record<'slides' | 'bare', number[]> = { slides: [], bare: [] };
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const shown of ['bare', 'slides'] as const) {
        // Loading the page anew puts the objects back in their places before each drag.
        await page.goto(`${address}?show=${shown}`);
        await page.locator('body[data-ready]').waitFor();
        times[shown].push(await drag(page));
      }
    }
    return [{ what: 'drag', ours: median(times.slides), bare: median(times.bare), unit: 'ms a frame', goal: 1.2 }];
  } finally {
    await browser.close();
    await close();
  }
}

/** Returns the mean frame time in milliseconds. */
async function drag(page: Page): Promise<number> {
  // START works out to x 583 and y 370.
  await page.mouse.move(START.x, START.y);
  await page.mouse.down();
  // The moves are created inside the page, so no round trip to the browser is counted between
  // frames. The function runs there without access to this module, so it gets the position and the
  // count as an argument.
  const mean = await page.evaluate(
    async ({ x, y, moves }) => {
      const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
      const move = (index: number) => {
        // The event reports the left button as held, as in a real drag. Move 10 is 20 pixels to
        // the right of the start and 10 below it.
        const place = { clientX: x + index * 2, clientY: y + index, buttons: 1, bubbles: true };
        document.dispatchEvent(new MouseEvent('mousemove', place));
      };
      for (let index = 0; index < 10; index += 1) {
        move(index);
        await frame();
      }
      const start = performance.now();
      for (let index = 10; index < moves; index += 1) {
        // There is one move for each frame, so the time covers handling the move as well as
        // drawing it.
        move(index);
        await frame();
      }
      // If the 40 moves take 200 ms, the mean is 5 ms.
      return (performance.now() - start) / (moves - 10);
    },
    { ...START, moves: MOVES },
  );
  await page.mouse.up();
  return mean;
}
