/*
 * Checks that a window opens directly on the configured first page, and that loading the same
 * address again works.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestDesktop } from '../testDesktop.ts';

const FIRST = { path: 'splash.html', query: { frame: 'a/b.png' } };

let desktop: Awaited<ReturnType<typeof startTestDesktop>>;
beforeAll(async () => {
  desktop = await startTestDesktop({ 'splash.html': '<title>Splash</title>' }, { firstPage: FIRST });
});
afterAll(() => desktop.stop());

test('loads the first page together with its window, and can reload it', async () => {
  const { page } = desktop.windows.create({ width: 300, height: 200 });
  // If the window navigated to its page, the history also contains the page that it opened with.
  for (const pagesBehind of [0, 0, 1]) {
    // The first two rounds load the configured address and expect no earlier history entry. The
    // third goes to another page, which adds one.
    await page.load(pagesBehind ? 'index.html' : FIRST.path, pagesBehind ? {} : FIRST.query);
    expect(await page.evaluate('[document.title, history.length - 1]')).toEqual([
      pagesBehind ? 'Test' : 'Splash',
      pagesBehind,
    ]);
  }
});
