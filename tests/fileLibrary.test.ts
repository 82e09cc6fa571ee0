/** The program is killed while it uploads a large file, and asks before it closes during an upload. */
import { createHash, randomBytes } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type Program, signUp } from './support/program.ts';
import { button, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 120_000, interval: 250 };
const PART_BYTES = 8_388_608;
const PARTS = 6;

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

test('resumes an upload after a kill, and asks before closing', async () => {
  const cloud = await openCloud();
  const folder = await makeSharedFolder();
  const source = join(folder, 'house.skp');
  // Five full parts of 8,388,608 bytes and a last one of 77 bytes make 41,943,117 bytes in six
  // parts. The short last part also covers a file whose size isn't a multiple of the part size.
  const bytes = randomBytes((PARTS - 1) * PART_BYTES + 77);
  await writeFile(source, bytes);

  const [first, page] = await openProgram({ cloud });
  await signUp(first, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.getByText('저장됨').waitFor();
  const openFiles = async (program: Program) => {
    const window = await program.page('main');
    await window.evaluate(() => {
      location.hash = '#/files';
    });
    return window;
  };

  // Counts the parts that have arrived in the server's storage, whatever the program itself
  // believes it has sent.
  const storedParts = async () => {
    const [row] = await cloud.sql<{ count: number }>(
      `select count(*)::int as count from api.objects where key like 'file-library/parts/%'`,
    );
    return row?.count ?? 0;
  };
  await openFiles(first);
  // Must be set before the upload starts. Otherwise the upload could complete between the second
  // stored part and the kill, and there would be nothing left to resume.
  await cloud.fault({ path: '/api/board-file-library/transfer/complete', effect: 'refuse' });
  // The answer is ready before the click, because the click opens the file dialog.
  first.dialogs.answer('open', source);
  await button(page, '파일 업로드').first().click();
  await vi.waitFor(async () => expect(await storedParts()).toBeGreaterThanOrEqual(2), PATIENCE);
  await first.kill();
  // Counted again after the kill, since more parts may have arrived after the wait above ended.
  const stored = await storedParts();
  await cloud.clearFaults();

  // Taken before the second start, so that the difference below contains only the requests of the
  // resumed upload.
  const sentBefore = (await cloud.requests({ method: 'PUT', path: '/file-library/parts/' })).length;
  // The same profile is what lets the second run know about the interrupted upload.
  const [second, again] = await openProgram({ cloud, profile: first.profile });
  await openFiles(second);
  await again.getByText('house.skp').first().waitFor(PATIENCE);
  const sent = (await cloud.requests({ method: 'PUT', path: '/file-library/parts/' })).length - sentBefore;
  // With two parts stored, at most four may be sent. An upload that starts from the beginning
  // would send six and fail here.
  expect(sent).toBeLessThanOrEqual(PARTS - stored);

  const target = join(folder, 'copy.skp');
  second.dialogs.answer('save', target);
  await again.getByRole('button', { name: 'house.skp 메뉴' }).click();
  await again.getByRole('menuitem', { name: '다운로드' }).click();
  // Reading fails as long as the file doesn't exist, and the hashes differ while it is incomplete.
  // Both only lead to another attempt until the time is up.
  await vi.waitFor(async () => expect(sha256(await readFile(target))).toBe(sha256(bytes)), PATIENCE);
  // The download may leave no partial or temporary file beside the finished copy.
  expect((await readdir(folder)).sort()).toEqual(['copy.skp', 'house.skp']);

  // Ten minutes are longer than any wait in this test, so the upload is still running when the
  // program is asked to quit.
  await cloud.fault({ path: '/file-library/parts/', method: 'PUT', effect: 'delay', ms: 600_000 });
  const terrain = join(folder, 'terrain.dwg');
  await writeFile(terrain, bytes.subarray(0, 1000));
  second.dialogs.answer('open', terrain);
  await button(again, '파일 업로드').click();
  await button(again, /파일 전송 1개/).waitFor(PATIENCE);
  // Not awaited yet: the program ends only after its question is answered, so waiting here would
  // block the test.
  const ended = second.quit();
  await vi.waitFor(async () => {
    // The dialogs for opening and saving files are in this list as well, so only the messages are
    // counted. Exactly one question may appear.
    const asked = (await second.dialogs.shown()).filter(({ kind }) => kind === 'message');
    expect(asked).toHaveLength(1);
  }, PATIENCE);
  // Answered only after the question was seen. An answer prepared earlier wouldn't show that the
  // program waits for it.
  second.dialogs.answer('message', 1);
  expect(await ended).toBe(0);
});

test('keeps the files of a copied project when the original is deleted', async () => {
  const cloud = await openCloud();
  const folder = await makeSharedFolder();
  const source = join(folder, 'house.skp');
  await writeFile(source, randomBytes(5000));
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.getByText('저장됨').waitFor();
  await button(page, '라이브러리').first().click();
  await page.getByRole('menuitem', { name: '파일' }).click();
  program.dialogs.answer('open', source);
  await button(page, '파일 업로드').first().click();
  // Looks only in the side panel, because the card on the board will carry the same file name.
  const row = page
    .getByRole('complementary')
    .getByRole('button', { name: /^house\.skp/ })
    .first();
  // A refused name stays in its field until the user clicks elsewhere. The field must not take the focus back.
  await row.click();
  await page.keyboard.press('F2');
  const name = page.getByRole('textbox', { name: 'house.skp의 새 이름' });
  // The slash is what makes this name unacceptable.
  await name.fill('1층/2층');
  await page.keyboard.press('Enter');
  await page.getByText('파일 이름이 너무 길거나 쓸 수 없는 문자가 있어요.').waitFor();
  await expect.poll(() => name.inputValue()).toBe('1층/2층');
  await button(page, '새 분류').click();
  await page.getByRole('textbox', { name: '분류 이름' }).press('Escape');
  await row.dragTo(page.locator('[data-board-canvas]'), { targetPosition: { x: 400, y: 300 } });
  const card = page.locator('.react-flow__node').getByText('house.skp');
  await card.waitFor();
  // The next keys are for the new card, not for the file in the list.
  await page.keyboard.press('Delete');
  await expect.poll(() => card.count(), PATIENCE).toBe(0);
  // Deleting the card must not delete the file itself from the library.
  expect(await row.count()).toBe(1);
  // The card has to be back and saved before the project is duplicated, since the copy's card is
  // used for the download at the end.
  await page.keyboard.press('Control+z');
  await card.waitFor();
  await page.getByText('저장됨').waitFor();

  await button(page, '홈으로').click();
  await page.getByRole('link', { name: '새 프로젝트' }).first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '복제' }).click();
  await page.getByRole('link', { name: '새 프로젝트 복사본' }).first().waitFor();

  // Renames the file of the first project only, as the comparison is exact and the copy has a
  // longer name. From now on "villa.skp" belongs to the first project and "house.skp" to its copy.
  await cloud.sql(`update api.file_library_files set name = 'villa.skp'
    where board_id in (select id from public.boards where name = '새 프로젝트')`);
  await page.evaluate(() => location.assign('#/files'));
  // The pattern has no end, so it also matches the files of the copy, whose project name begins
  // with the same words.
  const files = page.getByRole('button', { name: /^(house|villa)\.skp 새 프로젝트/ });
  await vi.waitFor(async () => expect(await files.count()).toBe(2), PATIENCE);
  await files.first().click();
  await files.last().click({ modifiers: ['ControlOrMeta'] });
  await button(page, '다른 프로젝트로 복사').click();
  // Two files are listed before and three after: the first project's, the copy's own and the one
  // that is added to the copy.
  await page.getByRole('menuitem', { name: '새 프로젝트 복사본' }).click();
  // The target already contains one of the two files.
  await vi.waitFor(async () => expect(await files.count()).toBe(3), PATIENCE);
  await button(page, '홈으로').click();
  // Removes the first project directly in the database. The card in the copy must still lead to
  // the complete file.
  await cloud.sql(`delete from public.boards where name = '새 프로젝트'`);
  await page.getByRole('link', { name: '새 프로젝트 복사본' }).first().click();
  await page.getByRole('link', { name: '보드 1' }).click();
  // Clicks just inside the corner of the card's text to select the card, which brings up the
  // download button.
  const { x = 0, y = 0 } = (await card.boundingBox()) ?? {};
  await page.mouse.click(x + 5, y + 5);
  const target = join(folder, 'copy.skp');
  program.dialogs.answer('save', target);
  await button(page, '다운로드').first().click();
  await vi.waitFor(async () => expect(sha256(await readFile(target))).toBe(sha256(await readFile(source))), PATIENCE);
});
