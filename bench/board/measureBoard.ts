/**
 * Measures frame times while panning and zooming a board with 4,000 nodes, 800 of them images. The comparison is a page
 * that shows the same nodes as empty boxes with the flow library only. Start the browser with
 * `--disable-frame-rate-limit --disable-gpu-vsync`; otherwise both pages reach the same maximum frame rate.
 */
import type { Page } from 'playwright-core';
import { serveBoardPage } from './serveBoardPage.ts';

type Shown = 'board' | 'bare';

export interface FrameTimes {
  /** All times are in milliseconds. */
  mean: number;
  median: number;
  slowest5Percent: number;
}

export type BoardMeasures = Record<Journey, Record<Shown, FrameTimes> & { ratio: number }>;

/** Functions that return the viewport for each frame. */
const JOURNEYS = {
  panNear: 'frame => ({ x: -4000 - frame * 23, y: -3000 - frame * 11, zoom: 1 })',
  panMiddle: 'frame => ({ x: -900 - frame * 9, y: -600 - frame * 6, zoom: 0.35 })',
  panFar: 'frame => ({ x: -200 - frame * 6, y: -100 - frame * 4, zoom: 0.12 })',
  zoom: `frame => {
    const zoom = 0.15 * 1.012 ** (frame % 360 < 180 ? frame % 180 : 180 - (frame % 180));
    return { x: 700 - 16000 * zoom, y: 450 - 8000 * zoom, zoom };
  }`,
};
type Journey = keyof typeof JOURNEYS;

const FRAMES = 240;
/** Each movement is repeated, alternating between the two pages, because other programs disturb single rounds. */
const ROUNDS = 3;

export async function measureBoard(page: Page): Promise<BoardMeasures> {
  const { address, close } = await serveBoardPage();
  const times: Record<string, number[]> = {};
  try {
    await page.setViewportSize({ width: 1400, height: 900 });
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const shown of ['bare', 'board'] as const) {
        await page.goto(`${address}?show=${shown}`);
        await page.waitForFunction('window.boardBench');
        for (const journey of Object.keys(JOURNEYS) as Journey[]) {
          times[journey + shown] = [...(times[journey + shown] ?? []), ...(await travel(page, journey))];
        }
      }
    }
  } finally {
    await close();
  }
  const journeys = Object.keys(JOURNEYS) as Journey[];
  return Object.fromEntries(
    journeys.map((journey) => {
      const [board, bare] = [summary(times[`${journey}board`]), summary(times[`${journey}bare`])];
      return [journey, { board, bare, ratio: Math.round((board.mean / bare.mean) * 100) / 100 }];
    }),
  ) as BoardMeasures;
}

function travel(page: Page, journey: Journey): Promise<number[]> {
  return page.evaluate(
    async ({ source, frames }) => {
      const viewportAt = new Function(`return ${source}`)();
      const { setViewport } = window.boardBench;
      setViewport(viewportAt(0));
      await new Promise((resolve) => setTimeout(resolve, 1500));
      const times: number[] = [];
      let last = performance.now();
      for (let frame = 0; frame < frames; frame += 1) {
        await new Promise((resolve) => requestAnimationFrame(resolve));
        const now = performance.now();
        times.push(now - last);
        last = now;
        setViewport(viewportAt(frame));
      }
      return times.slice(3);
    },
    { source: JOURNEYS[journey], frames: FRAMES },
  );
}

function summary(times: readonly number[] = []): FrameTimes {
  const sorted = times.toSorted((first, second) => first - second);
  const at = (share: number) => Math.round((sorted[Math.floor(sorted.length * share)] ?? 0) * 10) / 10;
  const mean = sorted.reduce((sum, time) => sum + time, 0) / sorted.length;
  return { mean: Math.round(mean * 10) / 10, median: at(0.5), slowest5Percent: at(0.95) };
}
