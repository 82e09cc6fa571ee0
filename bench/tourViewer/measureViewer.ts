/** Measures looking around in a scene with 50 hotspots, and opening a tour with 70 scenes. */
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { locateBrowser } from '../../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from '../board/serveBoardPage.ts';
import { type Measured, median } from '../table.ts';

const ROUNDS = 5;
const FRAMES = 60;

export async function measureViewer(): Promise<Measured[]> {
  // Without the frame limit and vsync, the time per frame shows the work and not the refresh rate
  // of the screen. The last argument allows WebGL to run in software when there is no usable
  // graphics card.
  const browser = await chromium.launch({
    executablePath: locateBrowser(),
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync', '--enable-unsafe-swiftshader'],
  });
  const { address, close } = await serveBoardPage(join(import.meta.dirname, 'page'));
  try {
    const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
    const times: Record<'tour' | 'bare', number[]> = { tour: [], bare: [] };
    let panoramas = Number.NaN;
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const shown of ['bare', 'tour'] as const) {
        await page.goto(`${address}?show=${shown}`);
        await page.locator('body[data-ready] canvas').waitFor();
        if (shown === 'tour') {
          // Hotspots can lie outside the view, so it is enough that the last one is in the
          // document. Without this wait, the drag could start before the hotspots exist.
          await page.getByRole('button', { name: 'Oak' }).last().waitFor({ state: 'attached' });
          // The page counts the different panoramas that it has requested so far. The goal of 1 is
          // met only if opening the tour requests nothing beyond the first scene. A missing count
          // becomes NaN.
          panoramas = await page.evaluate(() => Number(document.body.dataset.panoramas));
        }
        times[shown].push(await lookAround(page));
      }
    }
    return [
      {
        what: 'looking around with 50 hotspots',
        ours: median(times.tour),
        bare: median(times.bare),
        unit: 'ms a frame',
        goal: 1.1,
      },
      { what: 'opening a tour of 70 scenes', ours: panoramas, bare: 1, unit: 'panoramas', goal: 1 },
    ];
  } finally {
    await browser.close();
    await close();
  }
}

/** Returns the mean frame time while the pointer drags the view back and forth. */
function lookAround(page: Page): Promise<number> {
  return page.evaluate(async (frames) => {
    const canvas = document.querySelector('canvas');
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const send = (type: string, frame: number) => {
      // Swings between 400 and 1000 around the middle of the 1400 pixel wide window. One full
      // swing takes about 75 frames.
      const clientX = 700 + 300 * Math.sin(frame / 12);
      canvas?.dispatchEvent(new MouseEvent(type, { clientX, clientY: 450, button: 0, buttons: 1, bubbles: true }));
    };
    // Gives the scene a second to finish loading and settle.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    send('mousedown', 0);
    let start = 0;
    // The ten frames below 0 are a warm-up, and the clock starts at frame 0. The position uses
    // `frame + 10`, so the movement continues from the `mousedown` at 0 without a jump.
    for (let frame = -10; frame < frames; frame += 1) {
      if (frame === 0) start = performance.now();
      send('mousemove', frame + 10);
      await nextFrame();
    }
    // Divides by the measured frames only: 300 ms for 60 frames are 5 ms a frame.
    const mean = (performance.now() - start) / frames;
    send('mouseup', frames);
    return mean;
  }, FRAMES);
}
