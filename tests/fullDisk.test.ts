/** A disk without free space: edits reach the server meanwhile, and saving goes on when there is space again. */
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { canMountDisk, mountBrowserDisk } from './support/browserDisk.ts';
import { signUp } from './support/program.ts';
import { button, openCloud, openProgram, writeOnBoard } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };
/** The browser has reserved some space, into which a short text still fits. */
const LONG_TEXT = 'oak floor '.repeat(100);

async function shareBoard(page: Page): Promise<void> {
  await button(page, '공유').click();
  await page.locator('label', { has: page.getByRole('switch') }).click();
  await page.getByText('공유 중이에요').waitFor();
  await page.keyboard.press('Escape');
}

async function openNewPage(page: Page): Promise<void> {
  await page.keyboard.press('n');
  await page.mouse.click(600, 300);
  // Waits until the title field has the focus; keys typed earlier would go to the board.
  await page.getByLabel('페이지 제목').and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Notes');
  // Escape leaves the title field and Enter opens the page. The click then puts the cursor into
  // its editor.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  await page.locator('.bn-editor').click();
}

const writeBelow = (page: Page, text: string, line: number) => writeOnBoard(page, text, 500, 200 + line * 150);
/**
 * Ignores the line number that the test passes, because the line break after each text already
 * starts a new line.
 */
const typeInPage = (page: Page, text: string) => page.keyboard.type(`${text}\n`);

test.skipIf(!canMountDisk).each([
  { kind: 'private board', open: async () => {}, write: writeBelow, table: 'board_canvases' },
  { kind: 'shared board', open: shareBoard, write: writeBelow, table: 'board_canvases' },
  { kind: 'page', open: openNewPage, write: typeInPage, table: 'pages' },
])('saves a $kind beside a full disk', async ({ open, write, table }) => {
  const cloud = await openCloud();
  const profile = makeTestFolder('tarvexbrd-home');
  // Mounted before the program starts, so that the browser writes to the small disk from the
  // beginning.
  const disk = mountBrowserDisk(profile);
  const [program, page] = await openProgram({ cloud, profile });
  // Runs after a failure too. The program has to end first, since a disk with open files can't be
  // unmounted.
  onTestFinished(async () => {
    await program.kill();
    disk.unmount();
  });
  const isOnServer = async (text: string) => {
    // Turns whole rows into text, so the search works for both tables without knowing their
    // columns. A table name can't be a query parameter and is therefore put into the query itself.
    const rows = await cloud.sql<{ row: string }>(`select t::text as row from ${table} t`);
    return rows.some(({ row }) => row.includes(text));
  };

  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await button(page, '공유').waitFor();
  await open(page);
  await write(page, 'with space', 0);
  // Shows that saving works before the disk is filled, so a later failure can be put down to the
  // full disk.
  await expect.poll(() => isOnServer('with space'), PATIENCE).toBe(true);

  disk.fill();
  await write(page, `${LONG_TEXT} on a full disk`, 1);
  // These words stand at the very end of the long text, so a text that was cut off wouldn't pass.
  await expect.poll(() => isOnServer('on a full disk'), PATIENCE).toBe(true);

  disk.empty();
  await write(page, 'with space again', 3);
  await expect.poll(() => isOnServer('with space again'), PATIENCE).toBe(true);
});
