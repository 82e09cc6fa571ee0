/** The phone layout, with touch only. */
import { utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, it } from 'vitest';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import { boxWhenStill, button, makeSharedFolder, openCloud, openProgram, switchToEnglish } from './support/screens.ts';
import { createTouchInput, type TouchInput } from './support/touch.ts';

/**
 * Drives the phone screens with real taps, drags and pinches, and checks the outcome on the screen
 * and in the database of one local cloud. The tests share the program, page and touch input from
 * `beforeAll` and must run in order: the second one needs the board that the first one leaves
 * open, and it ends on the home screen, where the third one starts. The second one also opens two
 * more programs with the same account, which compete for the photos the phone sends. Helpers wait
 * for views to settle and repeat gestures that had no effect.
 */
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const PHONE = { width: 390, height: 844 };

let cloud: LocalCloud;
let phone: Program;
let page: Page;
let fingers: TouchInput;

beforeAll(async () => {
  cloud = await openCloud();
  [phone, page] = await openProgram({ cloud, env: { TARVEXBRD_PHONE: '1' } });
  // Not the width: on a busy computer, a headless browser opens another kind of window, with at least 500 pixels.
  expect(await page.evaluate(() => outerHeight)).toBe(PHONE.height);
  await page.setViewportSize(PHONE);
  await signUp(phone, ACCOUNT);
  await switchToEnglish(page);
  fingers = await createTouchInput(page);
});

/** A new view ignores taps for a moment, because they may be meant for the previous one. */
const GUARD_MS = 500;
const tapInNewView = async (name: string) => {
  await button(page, name).waitFor();
  await pause(GUARD_MS);
  await tap(name);
};
const tap = (name: string | RegExp) => fingers.tap(button(page, name).first());
/** A tap right after a drag may be ignored, so it is repeated until the next button appears. */
const tapUntil = (name: string, next: string) =>
  expect
    .poll(
      async () => {
        // Looks before it taps, and returns what it saw before the tap. So a tap that works is
        // confirmed in the next round, and `name` is not tapped again once `next` is there.
        const isThere = await button(page, next).first().isVisible();
        // A failed tap is swallowed so that the poll can try again. The short timeout keeps one
        // stuck tap from using up the whole wait.
        if (!isThere) await fingers.tap(button(page, name).first(), { timeout: 5_000 }).catch(() => {});
        return isThere;
      },
      { interval: 1_000 },
    )
    .toBe(true);
const nodes = () => page.locator('.react-flow__node');
/**
 * A node that is not drawn gives an empty box instead of an error, so polls can go on until it
 * appears.
 */
const placeOf = async (index: number) =>
  (await nodes().nth(index).boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
const middleOf = ({ x, y, width, height }: Awaited<ReturnType<typeof placeOf>>) => ({
  x: x + width / 2,
  y: y + height / 2,
});
/** A drag right after a tap may be ignored, so it is repeated until the first node follows it. */
const dragNode = async (from: { x: number; y: number }, by: { x: number; y: number }) => {
  // Whole pixels, because the position after the drag is compared exactly with the start plus
  // `by`.
  const place = async () => {
    const { x, y } = await placeOf(0);
    return { x: Math.round(x), y: Math.round(y) };
  };
  const before = await place();
  await expect
    .poll(
      async () => {
        // Drags again only while the node is exactly where it started. From a start at (20, 150),
        // a drag by (40, 60) must end at (60, 210); if the node stops anywhere else, no second
        // drag follows and the poll fails.
        if (isDeepStrictEqual(await place(), before)) await fingers.drag(from, { x: from.x + by.x, y: from.y + by.y });
        return place();
      },
      { interval: 1_000 },
    )
    .toEqual({ x: before.x + by.x, y: before.y + by.y });
};
/**
 * Takes the first row of an unordered query, so it is reliable only while the cloud has a single
 * board. Without a row, the list is empty.
 */
const readNodes = async () => {
  const [row] = await cloud.sql<{ nodes: { id: string; type: string; parentId?: string }[] }>(
    'select nodes_json as nodes from board_canvases',
  );
  return row?.nodes ?? [];
};

it('edits a board', async () => {
  await tapInNewView('New project');
  await tap('Add');
  await tap('Sticker');
  await tap('Add to board');
  await page.keyboard.type('Measure the stairs');
  // The on-screen keyboard opens.
  await page.setViewportSize({ ...PHONE, height: 400 });
  const words = page.getByText('Measure the stairs');
  await expect.poll(async () => middleOf(await boxWhenStill(words)).y).toBeLessThan(400);
  // Fails if something covers the text.
  await words.click({ trial: true });
  await page.setViewportSize(PHONE);
  await fingers.tapAt({ x: 340, y: 160 });

  await dragNode({ x: 60, y: 200 }, { x: 40, y: 60 });
  const before = await placeOf(0);
  // The distance between the fingers grows from 80 to 160 pixels, so the node must be drawn twice
  // as wide.
  await fingers.pinch(middleOf(await placeOf(0)), 80, 160);
  await expect.poll(async () => Math.round((await placeOf(0)).width)).toBe(before.width * 2);
  await tap('Fit');

  await fingers.tapAt(middleOf(await boxWhenStill(nodes().first())));
  await button(page, 'Lock').waitFor();
  await dragNode(middleOf(await placeOf(0)), { x: 0, y: -100 });

  await tapUntil('Draw', 'Done');
  // One drag is one stroke. It is stored apart from the nodes, so the checks below expect one
  // stroke and still a single node.
  await fingers.drag({ x: 60, y: 160 }, { x: 300, y: 200 });
  await tapUntil('Done', 'Add');
  // The database is read once right after this, so the save has to be finished first.
  await page.getByText('Saved', { exact: true }).waitFor();
  expect(await readNodes()).toMatchObject([{ type: 'stickerNode' }]);
  await expect
    .poll(() => cloud.sql('select json_array_length(flow_strokes_json) as strokes from board_canvases'))
    .toEqual([{ strokes: 1 }]);

  await tap('Add');
  await tap('Online materials');
  await fingers.tap(page.locator('[data-entry]').first());
  await tap('Add to board');
  await expect.poll(async () => (await readNodes()).map(({ type }) => type)).toEqual(['stickerNode', 'referenceNode']);
  await tap('Close');
});

it('uploads photos, which two computers add only once, in a frame for each day', async () => {
  const folder = await makeSharedFolder();
  const photo = async (name: string, day: string) => {
    const file = join(folder, `${name}.jpg`);
    // The red value follows the length of the name: 4 letters give 120 for "hall" and "door", 6
    // give 180 for "stairs".
    const background = { r: name.length * 30, g: 120, b: 160 };
    await writeFile(
      file,
      await sharp({ create: { width: 400, height: 300, channels: 3, background } })
        .jpeg()
        .toBuffer(),
    );
    // Must come after the write, which sets the time to now. The frames expected below follow
    // these days.
    await utimes(file, new Date(day), new Date(day));
    return file;
  };
  const files = [await photo('hall', '2026-11-15T03:00Z'), await photo('door', '2026-11-16T03:00Z')];
  const desks = [await openProgram({ cloud }), await openProgram({ cloud })];
  for (const [desk] of desks) await signIn(desk, ACCOUNT);

  await tapInNewView('Back');
  await page.waitForURL(/#\/project/);
  await tapInNewView('Back');
  await page.waitForURL(/#\/home/);
  // Not awaited yet: the listener has to exist before the tap opens the chooser, or the event is
  // missed.
  const chooser = page.waitForEvent('filechooser');
  await tapInNewView('Send photos');
  await (await chooser).setFiles([...files, await photo('stairs', '2026-11-15T04:00Z')]);
  // The refusals start before a project is chosen, so the first attempt to send fails. The high
  // count leaves enough of them for repeated requests.
  await cloud.fault({ path: '/', effect: 'refuse', times: 10_000 });
  await fingers.tap(page.getByRole('menuitem', { name: 'New project' }));
  await page.getByText('Couldn’t send 3 photos').waitFor();
  await cloud.clearFaults();
  // Nobody taps again: the event alone has to make the page send the photos that are left.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await page.getByText('Sent 3 photos.').waitFor();
  // The photos have reached the cloud but are not on the board yet. It still has the two items of
  // the first test.
  expect(await readNodes()).toHaveLength(2);

  // While the user works in another window, notices stay on the screen.
  for (const [, desk] of desks) {
    await desk.evaluate(() => {
      document.hasFocus = () => false;
      dispatchEvent(new Event('blur'));
    });
  }
  const [board] = await cloud.sql<{ id: string }>('select id from boards');
  // Both programs open the board at the same moment, so both find the same waiting photos.
  await Promise.all(desks.map(([, desk]) => desk.evaluate((id) => location.assign(`#/board?id=${id}`), board?.id)));
  await expect.poll(() => cloud.sql('select id from api.waiting_photos')).toEqual([]);
  const placed = (await readNodes()).filter(({ type }) => type !== 'stickerNode');
  expect(placed.filter(({ type }) => type === 'frameNode').map(({ id }) => id)).toEqual([
    'photos-20261115',
    'photos-20261116',
  ]);
  // Two photos are from the 15th and one is from the 16th. The reference from the first test has
  // no parent and drops out here. A photo added twice would make the list longer.
  expect(placed.flatMap(({ parentId }) => parentId ?? []).sort()).toEqual([
    'photos-20261115',
    'photos-20261115',
    'photos-20261116',
  ]);
  // Either program may be the one that added the photos. Sorting the counts makes the check the
  // same in both cases: one shows the button, the other does not.
  const notices = async () => (await Promise.all(desks.map(([, desk]) => button(desk, '보기').count()))).sort();
  await expect.poll(notices).toEqual([0, 1]);
});

it('selects several items with long presses', async () => {
  await tapInNewView('New project');
  for (const words of ['Hall', 'Attic']) {
    await tap('Add');
    await tap('Sticker');
    await tap('Add to board');
    await page.keyboard.type(words);
    await fingers.tapAt({ x: 340, y: 160 });
  }
  await tap('Fit');
  // Both places are measured after "Fit" has come to rest, since the holds below use fixed points
  // on the screen.
  const hall = middleOf(await boxWhenStill(nodes().first()));
  const attic = middleOf(await boxWhenStill(nodes().last()));
  const align = button(page, 'Align');
  await fingers.tapAt(hall);
  await fingers.holdAt(attic, () => align.waitFor());
  // Checked again after the hold has ended, because lifting the finger must not undo the
  // selection.
  await align.waitFor();
  // A long press on a selected item takes it out again. "Align" goes away with one item left,
  // while "Lock" shows that something is still selected.
  await fingers.holdAt(hall, () => align.waitFor({ state: 'hidden' }));
  await button(page, 'Lock').waitFor();
});
