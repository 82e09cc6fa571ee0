import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { locateBrowser } from '../../src/desktop/browser/locateBrowser.ts';
import { serveBoardPage } from '../board/serveBoardPage.ts';
import type { Measured } from '../table.ts';

type Measures = Record<'frame' | 'undo', { ours: number; bare: number }>;

export async function measurePainting(): Promise<Measured[]> {
  const browser = await chromium.launch({
    executablePath: locateBrowser(),
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  });
  const { address, close } = await serveBoardPage(join(import.meta.dirname, 'page'));
  try {
    const page = await browser.newPage({ viewport: { width: 1400, height: 920 } });
    await page.goto(address);
    await page.locator('body[data-ready]').waitFor({ timeout: 120_000 });
    const { frame, undo } = await page.evaluate(() =>
      (window as unknown as { measure: () => Promise<Measures> }).measure(),
    );
    return [
      { what: 'painting on ten layers', ...frame, unit: 'ms a frame', goal: 1.5 },
      { what: 'undo of one stroke, beside 1 megapixel', ...undo, unit: 'MB', goal: 1.1 },
    ];
  } finally {
    await browser.close();
    await close();
  }
}
