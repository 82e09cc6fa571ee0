/*
 * Launches a browser without a frame rate limit, lets `measureBoard` drive a page in it, and turns
 * each movement into a row of mean frame times. The browser is closed even when measuring fails.
 */
import { chromium } from 'playwright-core';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { measureBoard } from './board/measureBoard.ts';
import type { Measured } from './table.ts';

export async function measureBoardFrames(): Promise<Measured[]> {
  const browser = await chromium.launch({
    executablePath: locateBrowser(),
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  });
  try {
    const measures = await measureBoard(await browser.newPage());
    return Object.entries(measures).map(([what, { board, bare }]) => ({
      what,
      ours: board.mean,
      bare: bare.mean,
      unit: 'ms a frame',
      goal: 1,
    }));
  } finally {
    await browser.close();
  }
}
