/** The pages of the AI tools, for images that are not on a board. */
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { signUp } from './support/program.ts';
import { button, dropFiles, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };

test('keeps the settings after a refused file, and adds a style to the history after the program was killed', async () => {
  const cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  await signUp(first, { email: 'mina@example.com', password: 'correct horse 1' });
  await page.evaluate(() => location.assign('#/ai/stylise'));
  await page.getByLabel('추가 요청').fill('종이 질감을 ');
  await button(page, '연필 스케치').click();
  // Types into whatever has the focus, without choosing the field again. The full sentence
  // expected after the restart therefore also shows that the focus was back in the field, behind
  // the trailing space, after the click on the style.
  await page.keyboard.type('살려 주세요');

  await button(page, '이미지 선택').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  const file = page.locator('input[type=file]');
  // The name and the type claim a PNG, but the bytes are plain text, so the refusal has to come
  // from reading the content.
  await file.setInputFiles({ name: 'room.png', mimeType: 'image/png', buffer: Buffer.from('no picture') });
  await page.getByText('이미지로 읽을 수 없는 파일이에요').waitFor();
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: '#b0a090' } });
  // The second file goes in without entering the request or the style again. Their values after
  // the restart show that the refusal didn't clear them.
  await file.setInputFiles({ name: 'room.png', mimeType: 'image/png', buffer: await photo.png().toBuffer() });
  await button(page, '적용').click();
  // Waits for the job to be stored before the kill, so that the next start has something to
  // finish.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(1), PATIENCE);
  await first.kill();

  const [, again] = await openProgram({ cloud, profile: first.profile });
  // Finds jobs that are not acknowledged or not completed. A job that failed stays in this list
  // even when it is acknowledged, so the wait below can't mistake a failure for success.
  const open = "select id from jobs where not ack or status <> 'completed'";
  await vi.waitFor(async () => expect(await cloud.sql(open)).toHaveLength(0), PATIENCE);
  // One row means that the restart neither lost the result nor added it a second time.
  expect(await cloud.sql('select id from history')).toHaveLength(1);

  await again.evaluate(() => location.assign('#/ai/stylise'));
  await button(again, '스타일 변경 메뉴').click();
  await again.getByRole('menuitem', { name: '설정 편집' }).click();
  // Tries again because the field may receive the stored text a moment after the page has opened.
  await vi.waitFor(
    async () => expect(await again.getByLabel('추가 요청').inputValue()).toBe('종이 질감을 살려 주세요'),
    PATIENCE,
  );
  expect(await button(again, '연필 스케치').getAttribute('aria-pressed')).toBe('true');
  // No image is chosen in this program, so a second history entry also needs the source image to
  // come back with the settings.
  await button(again, '적용').click();
  await vi.waitFor(async () => expect(await cloud.sql('select id from history')).toHaveLength(2), PATIENCE);
});

test('adds a result to its board although the user has left the page', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'jun@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.evaluate(() => location.assign('#/ai/retouch'));
  await button(page, '결과 저장').waitFor();
  // Without a tab, the board is only open as long as the page needs it.
  await page.getByRole('tab', { name: '새 프로젝트' }).click({ button: 'middle' });
  // Waits until the tab is really gone, so that the steps below run without it.
  await page.getByRole('tab', { name: '새 프로젝트' }).waitFor({ state: 'detached' });
  await button(page, '이미지 선택').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  const photo = sharp({ create: { width: 3000, height: 2000, channels: 3, background: '#b0a090' } });
  const file = { name: 'room.png', mimeType: 'image/png', buffer: await photo.png().toBuffer() };
  await page.locator('input[type=file]').setInputFiles(file);
  await page.getByRole('slider', { name: '노출', exact: true }).press('End');
  await button(page, '결과 저장').click();
  // Leaves at once, without waiting for a sign that the result was saved. The work has to go on
  // without the page that started it.
  await page.evaluate(() => location.assign('#/home'));
  // A length of exactly 1 leaves out boards that are still empty as well as a board that got the
  // result twice.
  const nodes = 'select 1 from board_canvases where json_array_length(nodes_json) = 1';
  await vi.waitFor(async () => expect(await cloud.sql(nodes)).toHaveLength(1));
});

test('changes the style of an image on another board of the project', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'ara@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  const photo = join(await makeSharedFolder(), 'hall.png');
  await sharp({ create: { width: 900, height: 600, channels: 3, background: '#b0a090' } }).toFile(photo);
  await dropFiles(page, [photo], { x: 700, y: 420 });
  await page.locator('.react-flow__node').waitFor();
  await button(page, '이 프로젝트의 보드').click();
  await page.getByRole('menuitem', { name: '새 보드' }).click();
  // The image of the first board disappears once the new, empty board is shown. Going on earlier
  // could open the tool while the old board is still the current one.
  await page.locator('.react-flow__node').waitFor({ state: 'detached' });

  await page.evaluate(() => location.assign('#/ai/stylise'));
  await button(page, '연필 스케치').click();
  await button(page, '이미지 선택').click();
  // The current board is empty, so the picker has to switch to the first board before hall.png can
  // be chosen.
  await page.getByRole('combobox', { name: '보드' }).click();
  await page.getByRole('option', { name: '보드 1' }).click();
  await button(page, 'hall.png').click();
  await button(page, '적용').click();
  // In LIKE, the underscore matches any one character, so ids need 'cv' and at least one more
  // character. The nodes are cast to text to find mediaNode at any depth.
  const results = "select 1 from board_canvases where id like 'cv_%' and nodes_json::text like '%mediaNode%'";
  await vi.waitFor(async () => expect(await cloud.sql(results)).toHaveLength(1), PATIENCE);
});

test('creates a project for a new account whose result needs one', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'sua@example.com', password: 'correct horse 1' });
  // Opens the tool right after signing up. Unlike the tests above, no project has been created on
  // the way.
  await page.evaluate(() => location.assign('#/ai/tiles'));
  await button(page, '이미지 선택').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: '#b0a090' } });
  const file = { name: 'tile.png', mimeType: 'image/png', buffer: await photo.png().toBuffer() };
  await page.locator('input[type=file]').setInputFiles(file);
  // Creates the project from the tool page, before the image is made, so that the result has a
  // place to go.
  await button(page, '새 프로젝트').click();
  await button(page, '타일 이미지 만들기').click();
  await vi.waitFor(async () => expect(await cloud.sql('select id from history')).toHaveLength(1), PATIENCE);
  await page.evaluate(() => location.assign('#/imageEditor'));
  // Another page has to offer the new project as well. The value is polled because it may be
  // filled in after the page has appeared.
  await expect.poll(() => page.getByRole('combobox', { name: '저장할 프로젝트' }).inputValue()).toBe('새 프로젝트');
});
