/**
 * Two people on one shared board, each in their own program: they type in the same sticker and see each other's images.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import type { LocalCloud } from './support/program.ts';
import {
  boxWhenStill,
  button,
  dropFiles,
  makeSharedFolder,
  openCloud,
  openProgramFor,
  textOnBoard,
  writeOnBoard,
} from './support/screens.ts';

/**
 * Looks every 100 ms, for at most two minutes, until a change has reached the other person.
 */
const SOON = { timeout: 120_000, interval: 100 };
/**
 * All tests share one cloud and the two windows, and each one continues on the boards that the
 * earlier ones left. So their order matters.
 */
let cloud: LocalCloud;
let mina: Page;
let jun: Page;

beforeAll(async () => {
  cloud = await openCloud();
  // Both programs start at the same time. Of each pair only the page is kept; the program itself
  // isn't needed here.
  [[, mina], [, jun]] = await Promise.all([
    openProgramFor(cloud, { account: 'mina', displayName: '미나' }),
    openProgramFor(cloud, { account: 'jun', displayName: '박준' }),
  ]);
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'sofa', 500, 300);
  await button(mina, '공유').click();
  await mina.locator('label', { has: mina.getByRole('switch') }).click();
  await mina.getByText('공유 중이에요').waitFor();
  await mina.keyboard.press('Escape');
  // Jun becomes a member directly in the database, without an invitation. The join has no
  // condition on the board, so he joins every one that exists at this moment.
  await cloud.sql(`insert into board_memberships (board_id, member_user_id, source_invite_id)
    select b.id, u.id, gen_random_uuid() from boards b, auth.users u where u.email = 'jun@example.com'`);
  await jun.getByRole('link', { name: '새 프로젝트' }).first().click();
  await jun.getByRole('link', { name: '보드 1' }).click();
  // The tests may begin only when Mina's text has reached Jun's board.
  await textOnBoard(jun, 'sofa').waitFor();
});

/**
 * A click selects the item and Enter opens its text. The wait at the end is needed, because keys
 * that are typed before the editor is open would not reach the text.
 */
async function openText(page: Page, text: string): Promise<void> {
  const box = await textOnBoard(page, text).boundingBox();
  if (!box) throw new Error(`No text "${text}"`);
  await page.mouse.click(box.x + box.width / 2, box.y + box.height / 2);
  await page.keyboard.press('Enter');
  await page.locator('[contenteditable=true]').waitFor();
}

/**
 * A cell is named by row and column, both from 0: "1:0" is the first cell of the second row. The
 * click waits until the table stands still, or it could land in another cell.
 */
async function clickCell(page: Page, cell: string): Promise<void> {
  const { x, y } = await boxWhenStill(page.locator(`[data-cell="${cell}"]`));
  await page.mouse.dblclick(x + 40, y + 20);
}

test('loses no letter when two people type in the same text', async () => {
  await openText(mina, 'sofa');
  await openText(jun, 'sofa');
  // One caret at the start and one at the end, so the result is certain although the letters
  // arrive mixed.
  await mina.keyboard.press('Home');
  await jun.keyboard.press('End');
  const [before, after] = ['the big and heavy ', ' of dark old oak'];
  // Both type at once with different pauses, so the changes cross each other again and again. Any
  // change that replaced the whole text would lose letters of the other person.
  await Promise.all([mina.keyboard.type(before, { delay: 60 }), jun.keyboard.type(after, { delay: 70 })]);
  const text = `${before}sofa${after}`;
  const shown = () => Promise.all([mina, jun].map((page) => page.locator('.react-flow__node').first().innerText()));
  await expect.poll(shown, SOON).toEqual([text, text]);
  for (const page of [mina, jun]) {
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
  }
  // Checked again after both have left the editor, because closing it must not store an older text
  // over the common one.
  await expect.poll(shown, SOON).toEqual([text, text]);
});

test('tells the user that somebody else has deleted the edited text', async () => {
  await writeOnBoard(mina, 'rug', 500, 600);
  await textOnBoard(jun, 'rug').waitFor();
  await openText(mina, 'rug');
  const box = await textOnBoard(jun, 'rug').boundingBox();
  // Near the corner of the text, to select the item on Jun's side while Mina has it open in her
  // editor.
  await jun.mouse.click((box?.x ?? 0) + 5, (box?.y ?? 0) + 5);
  await jun.keyboard.press('Delete');
  await mina.getByText('입력하던 항목을 다른 사람이 삭제했어요.').waitFor();
});

test('continues typing at the caret when another user adds a row above the edited table cell', async () => {
  await button(mina, '추가').click();
  await mina.getByRole('menuitem', { name: '표' }).click();
  await mina.locator('[data-cell]').first().waitFor();
  // Leaves the new table on Mina's side, so that she starts from the board again.
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
  await clickCell(jun, '1:0');
  await jun.keyboard.type('oak floor');
  // Six steps to the left put the caret between "oak" and " floor".
  for (let letter = 0; letter < ' floor'.length; letter += 1) await jun.keyboard.press('ArrowLeft');
  await clickCell(mina, '0:0');
  // The new row comes below row 0, so the cell that Jun is editing moves from "1:0" to "2:0". His
  // editor must move with it and keep the caret.
  await button(mina, '아래에 행 추가').click();
  const editor = jun.locator('[data-cell="2:0"] textarea');
  await editor.waitFor();
  await jun.keyboard.type(' plank');
  // The new word stands in the middle only if the caret was kept. At the end of the text it would
  // give "oak floor plank".
  expect(await editor.inputValue()).toBe('oak plank floor');
  // Ends the editing for both, so that the keys of the next test don't go into this table.
  for (const page of [mina, jun]) for (let press = 0; press < 3; press += 1) await page.keyboard.press('Escape');
});

test("keeps another user's text in a table visible after undo", async () => {
  const text = 'two coats of paint, and oil for the oak floor';
  const write = async (page: Page, cell: string) => {
    await clickCell(page, cell);
    await page.keyboard.type(text);
    for (let press = 0; press < 3; press += 1) await page.keyboard.press('Escape');
  };
  // This long text makes the row higher. Undo takes back Mina's text, and with it the reason for
  // the height, while Jun's equally long text still needs it.
  await write(mina, '0:1');
  await jun.locator('[data-cell="0:1"]', { hasText: text }).waitFor();
  // The row is high enough for this text already, so it doesn't grow.
  await write(jun, '0:2');
  const cell = mina.locator('[data-cell="0:2"]', { hasText: text });
  await cell.waitFor();
  await mina.keyboard.press('Control+z');
  // Undo must empty only Mina's own cell; Jun's text in the next cell is not part of her steps.
  await expect.poll(() => mina.locator('[data-cell="0:1"]').innerText(), SOON).toBe('');
  // How much of the text is cut off: a text of 60 pixels in a cell of 40 gives 20. Zero or less
  // means that all of it fits.
  const hiddenHeight = () => cell.evaluate((box) => (box.querySelector('span')?.offsetHeight ?? 0) - box.clientHeight);
  await expect.poll(hiddenHeight, SOON).toBeLessThanOrEqual(0);
});

test("shows another user's new image as arriving, and then as soon as it is uploaded", async () => {
  const file = join(await makeSharedFolder(), 'oak.png');
  await sharp({ create: { width: 600, height: 400, channels: 3, background: '#b08050' } })
    .png()
    .toFile(file);
  // Set before the image is dropped. The delay of four minutes keeps the upload unfinished while
  // Jun's side is checked.
  await cloud.fault({ path: '/api/assets/upload-session', effect: 'delay', ms: 240_000 });
  await dropFiles(mina, [file], { x: 900, y: 600 });
  const isArriving = async () => {
    await jun.keyboard.press('Shift+1');
    return jun.getByText('이미지 업로드 중').isVisible();
  };
  await expect.poll(isArriving, SOON).toBe(true);
  // After the reload, Jun's page knows only what it loads anew, so the arriving image must be
  // shown from that, too.
  await jun.reload();
  await expect.poll(isArriving, SOON).toBe(true);
  await cloud.clearFaults();
  await jun.locator('.react-flow__node img').waitFor();
  // The image must not have been tried too early and left with an error.
  expect(await jun.getByText('이미지를 불러오지 못했어요').count()).toBe(0);
});

test('shows which image another user has open in the image editor', async () => {
  const image = mina.locator('.react-flow__node', { has: mina.locator('img') }).first();
  // Taken while Mina is still on the board: the address is needed for the editor and for the way
  // back.
  const [board, nodeId] = [await mina.evaluate(() => location.hash), await image.getAttribute('data-id')];
  const hint = jun.getByText('미나 님이 편집 중이에요');
  const openPage = (hash: string) => mina.evaluate((next) => location.assign(next), hash);
  // Keeps the query of the address: "#/board?id=a" becomes "#/imageEditor?id=a&node=b".
  await openPage(`${board.replace('#/board', '#/imageEditor')}&node=${nodeId}`);
  await hint.waitFor();
  await openPage(board);
  await hint.waitFor({ state: 'detached' });
  // The next test uses Mina's board, so it must be back on the screen.
  await button(mina, '공유').waitFor();
});

test('updates the project name, boards and cover for a member', async () => {
  await button(mina, '이 프로젝트의 보드').click();
  await mina.getByRole('menuitem', { name: '새 보드' }).click();
  await button(jun, '이 프로젝트의 보드').click();
  await jun.getByRole('menuitemradio', { name: '보드 2' }).waitFor();
  await jun.keyboard.press('Escape');
  // Renames every row. The links to the project show this name, while the boards inside keep
  // theirs, such as "보드 1".
  await cloud.sql("update boards set name = '거실'");
  await jun.getByRole('link', { name: '거실' }).first().click();
  await jun.getByRole('link', { name: '보드 1' }).locator('img').waitFor();
  await jun.evaluate(() => location.assign('#/home'));
  await jun.getByRole('link', { name: '거실' }).locator('img').first().waitFor();
});

test("cuts another user's image from a shared board and pastes it into a private project", async () => {
  // Looked up anew at each use, so it counts the images of whatever board Jun has open: first the
  // shared one, later his own.
  const pictures = jun.locator('.react-flow__node img');
  await jun.getByRole('link', { name: '거실' }).first().click();
  await jun.getByRole('link', { name: '보드 1' }).click();
  await pictures.waitFor();
  const cutAll = async () => {
    await jun.keyboard.press('Control+a');
    await jun.keyboard.press('Control+x');
    return pictures.count();
  };
  // Each look presses the keys again, so the interval of `SOON` is replaced by a longer one that
  // gives the board time to react.
  await expect.poll(cutAll, { ...SOON, interval: 2_000 }).toBe(0);
  await button(jun, '홈으로').click();
  await button(jun, '새 프로젝트').first().click();
  await button(jun, '텍스트').waitFor();
  const paste = async () => {
    await jun.keyboard.press('Control+v');
    return pictures.count();
  };
  // Every look pastes once more, and a slow first paste can be followed by a second. So any number
  // above zero is right, not exactly one.
  await expect.poll(paste, { ...SOON, interval: 5_000 }).toBeGreaterThan(0);
  // The pasted image must still load in the private project, although it was Mina's and is cut
  // from the shared board.
  expect(await jun.getByText('이미지를 불러오지 못했어요').count()).toBe(0);
});
