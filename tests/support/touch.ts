/** Controls a page with real touch events only. */
import type { Locator, Page } from 'playwright-core';

interface Finger {
  x: number;
  y: number;
}

const STEPS = 6;

export type TouchInput = Awaited<ReturnType<typeof createTouchInput>>;

export async function createTouchInput(page: Page) {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true, maxTouchPoints: 5 });

  async function touch(type: 'touchStart' | 'touchMove' | 'touchEnd', fingers: readonly Finger[] = []): Promise<void> {
    const touchPoints = fingers.map((finger, id) => ({ ...finger, id }));
    await session.send('Input.dispatchTouchEvent', { type, touchPoints });
  }

  /** Moves all fingers at the same time. */
  async function move(paths: readonly (readonly [Finger, Finger])[]): Promise<void> {
    const placesAt = (share: number) =>
      paths.map(([from, to]) => ({ x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }));
    for (const count of paths.keys()) await touch('touchStart', placesAt(0).slice(0, count + 1));
    for (let step = 1; step <= STEPS; step += 1) await touch('touchMove', placesAt(step / STEPS));
    await touch('touchEnd');
  }

  async function tapAt(finger: Finger): Promise<void> {
    await touch('touchStart', [finger]);
    await touch('touchEnd');
  }

  return {
    tapAt,
    /** Keeps the finger down until the function has returned. */
    async holdAt(finger: Finger, until: () => Promise<unknown>): Promise<void> {
      await touch('touchStart', [finger]);
      await until();
      await touch('touchEnd');
    },
    async tap(target: Locator, options?: { timeout: number }): Promise<void> {
      // Waits until the element has stopped moving and nothing covers it.
      await target.click({ ...options, trial: true });
      const box = await target.boundingBox();
      if (!box) throw new Error('There is nothing to tap.');
      await tapAt({ x: box.x + box.width / 2, y: box.y + box.height / 2 });
    },
    drag: (from: Finger, to: Finger) => move([[from, to]]),
    /** Moves two fingers around a center until their distance has changed from `from` to `to`. */
    pinch: ({ x, y }: Finger, from: number, to: number) =>
      move([
        [
          { x: x - from / 2, y },
          { x: x - to / 2, y },
        ],
        [
          { x: x + from / 2, y },
          { x: x + to / 2, y },
        ],
      ]),
  };
}
