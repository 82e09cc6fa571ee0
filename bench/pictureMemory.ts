/** Measures the memory for each image while the user moves around on a board, compared with a fully decoded image. */
import { chromium } from 'playwright-core';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from './board/serveBoardPage.ts';
import { memoryOfProcessTree } from './processMemory.ts';
import type { Measured } from './table.ts';

/** The number of images on the large board. */
const PICTURES = 800;
const WHOLE_PICTURE_KB = (1600 * 1200 * 4) / 1024;

export async function measurePictureMemory(): Promise<Measured[]> {
  if (process.platform !== 'linux') return [];
  const { address, close } = await serveBoardPage();
  try {
    const [without, withAll] = [await measureMemory(`${address}?pictures=none`), await measureMemory(address)];
    const ours = ((withAll - without) * 1024) / PICTURES;
    return [{ what: 'memory a picture', ours, bare: WHOLE_PICTURE_KB, unit: 'KB' }];
  } finally {
    await close();
  }
}

/**
 * Returns the memory of a new browser in megabytes after it has shown the whole board and then moved over a part of it.
 */
async function measureMemory(address: string): Promise<number> {
  const server = await chromium.launchServer({ executablePath: locateBrowser(), args: ['--js-flags=--expose-gc'] });
  try {
    const browser = await chromium.connect(server.wsEndpoint());
    const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
    await page.goto(address);
    await page.waitForFunction('window.boardBench');
    await page.evaluate(async () => {
      const rest = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
      window.boardBench.setViewport({ x: 0, y: 0, zoom: 0.04 });
      await rest(8_000);
      for (let step = 0; step < 10; step += 1) {
        window.boardBench.setViewport({ x: -step * 1200, y: -step * 800, zoom: 1 });
        await rest(800);
      }
      (globalThis as { gc?: () => void }).gc?.();
      await rest(1_000);
    });
    return memoryOfProcessTree(Number(server.process().pid));
  } finally {
    await server.close();
  }
}
