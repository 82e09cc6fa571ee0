/** The schedule of a project: two people in different time zones plan together, and the chart is exported. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { button, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

/**
 * Plans one shared project from two programs, Mina's in Seoul and Jun's in Los Angeles, and checks
 * that what one of them changes appears for the other. `beforeAll` creates the board, makes Jun a
 * member and opens the schedule on both pages. The tests build on each other: the first creates
 * the two tasks that later ones edit, and dates, names and lengths carry over. Most checks poll
 * input values, because a change travels through the cloud before the other page shows it.
 */
const SOON = { timeout: 240_000, interval: 100 };
let cloud: LocalCloud;
let program: Program;
let mina: Page;
let jun: Page;

async function openIn(timeZone: string, account: string): Promise<[Program, Page]> {
  // Each program gets its own time zone from its environment, so both can run on one computer.
  const [opened, page] = await openProgram({ cloud, env: { TZ: timeZone } });
  await signUp(opened, { email: `${account}@example.com`, password: 'correct horse 1' });
  return [opened, page];
}

const bar = (page: Page, name: string) => page.locator('div[data-task]').filter({ hasText: name });
const field = (page: Page, name: string, label: string) =>
  page.locator('li[data-row]').filter({ hasText: name }).getByLabel(label);

async function middleOf(target: Locator): Promise<{ x: number; y: number }> {
  const box = await target.boundingBox();
  // Without this, a hidden bar would lead to a drag at a meaningless place.
  if (!box) throw new Error('It is not on the screen');
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

async function drag(page: Page, from: { x: number; y: number }, to: { x: number; y: number }): Promise<void> {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // Moves in several small steps, so that the page sees a drag and not a single jump.
  await page.mouse.move(to.x, to.y, { steps: 6 });
  await page.mouse.up();
}

beforeAll(async () => {
  cloud = await openCloud();
  [[program, mina], [, jun]] = await Promise.all([openIn('Asia/Seoul', 'mina'), openIn('America/Los_Angeles', 'jun')]);
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').click();
  await mina.locator('label', { has: mina.getByRole('switch') }).click();
  await mina.getByText('공유 중이에요').waitFor();
  await mina.keyboard.press('Escape');
  // Jun joins directly in the database, without opening an invitation. The query adds a row for
  // each board, so it relies on Mina's being the only one, and Jun must have signed up before.
  await cloud.sql(`insert into board_memberships (board_id, member_user_id, source_invite_id)
    select b.id, u.id, gen_random_uuid() from boards b, auth.users u where u.email = 'jun@example.com'`);
  const [board] = await cloud.sql<{ id: string }>('select id from boards');
  for (const page of [mina, jun]) {
    await page.evaluate((id) => location.assign(`#/planning?id=${id}`), board?.id);
    await page.getByPlaceholder('새 작업 이름을 입력하고 Enter').waitFor();
  }
});

test('shows tasks and events on the same days in another time zone', async () => {
  const zoneOf = (page: Page) => page.evaluate(() => Intl.DateTimeFormat().resolvedOptions().timeZone);
  expect([await zoneOf(mina), await zoneOf(jun)]).toEqual(['Asia/Seoul', 'America/Los_Angeles']);
  // The first task moves the field, but both users go on typing.
  const [newTask, otherNewTask] = [mina, jun].map((page) => page.getByPlaceholder('새 작업 이름을 입력하고 Enter')) as [
    Locator,
    Locator,
  ];
  // Jun's text is half typed when Mina's tasks arrive. The rest is typed without another click, so
  // the full text proves that neither the focus nor the words were lost.
  await otherNewTask.click();
  await jun.keyboard.type('욕실 ');
  await newTask.click();
  for (const name of ['철거', '목공']) {
    await mina.keyboard.type(name);
    await mina.keyboard.press('Enter');
    await bar(mina, name).waitFor();
  }
  await bar(jun, '목공').waitFor();
  await jun.keyboard.type('타일');
  expect(await otherNewTask.inputValue()).toBe('욕실 타일');
  await otherNewTask.fill('');
  // Daylight saving time starts in Los Angeles on 14 March 2027.
  await field(mina, '철거', '시작일').fill('2027-03-12');
  // Moving to this field commits the date before it. The last date has no next field, so Enter
  // commits it.
  await field(mina, '목공', '시작일').fill('2027-03-15');
  await mina.keyboard.press('Enter');
  await expect.poll(() => field(jun, '목공', '시작일').inputValue(), SOON).toBe('2027. 03. 15');
  expect(await field(jun, '철거', '시작일').inputValue()).toBe('2027. 03. 12');

  const start = await middleOf(bar(jun, '철거'));
  // 14 pixels are one day in this chart: the start moves from 12 to 13 March. The other task must
  // stay on the 15th.
  await drag(jun, start, { x: start.x + 14, y: start.y });
  await expect.poll(() => field(mina, '철거', '시작일').inputValue(), SOON).toBe('2027. 03. 13');
  expect(await field(mina, '목공', '시작일').inputValue()).toBe('2027. 03. 15');

  for (const page of [mina, jun]) await button(page, '캘린더').click();
  await button(mina, '일정 추가').click();
  const dialog = mina.getByRole('dialog');
  await dialog.getByLabel('이름').fill('현장 미팅');
  await dialog.getByLabel('시작일').fill('2027-03-14');
  await dialog.getByLabel('종료일').fill('2027-03-15');
  await button(mina, '저장').click();
  await mina.locator('[data-entry]').filter({ hasText: '현장 미팅' }).waitFor();
  // Jun's time zone is behind, so on the first day of a month it can still be the previous month there.
  const months = await jun.evaluate(() => (2027 - new Date().getFullYear()) * 12 + 2 - new Date().getMonth());
  for (let month = 0; month < Math.abs(months); month += 1)
    await button(jun, months > 0 ? '다음 달' : '이전 달').click();
  // An event of two days may be drawn in more than one piece, and any of them opens it.
  await jun.locator('[data-entry]').filter({ hasText: '현장 미팅' }).first().click();
  await jun.getByText('3월 14–15일').waitFor();
});

test('loses nothing when two people edit the plan at the same time', async () => {
  for (const page of [mina, jun]) await button(page, '일정표').click();
  const assign = async (page: Page, task: string, name: string) => {
    await field(page, task, '담당').fill(name);
    await page.keyboard.press('Enter');
  };
  // The edits are made at the same time and to different tasks. Both pages must end with both
  // names, so neither save may replace the other's.
  await Promise.all([assign(mina, '철거', '김철거'), assign(jun, '목공', '이목수')]);
  for (const page of [mina, jun]) {
    const names = () => Promise.all(['철거', '목공'].map((task) => field(page, task, '담당').inputValue()));
    await expect.poll(names, SOON).toEqual(['김철거', '이목수']);
  }
});

test('typing goes on after a trade was added, and Delete only reaches a selected task', async () => {
  const names = () => mina.locator('li[data-row] button[data-entry]').allInnerTexts();
  const before = await names();
  await button(mina, '공종 추가').click();
  await mina.getByRole('menuitem', { name: '도배' }).click();
  // Typed without a click: after the trade is added, the keyboard has to be back in the field for
  // new tasks.
  await mina.keyboard.type('준공');
  await mina.keyboard.press('Enter');
  await expect.poll(names).toEqual([...before, '도배', '준공']);
  await field(mina, '도배', '기간(일)').click();
  await mina.keyboard.type('5');
  // Delete is pressed right after Enter, and again after Escape and Tab. No task is selected by
  // then, so the row and its 5 days must survive both.
  for (const key of ['Enter', 'Delete', 'Escape', 'Tab', 'Delete']) await mina.keyboard.press(key);
  expect(await field(mina, '도배', '기간(일)').inputValue()).toBe('5');
  for (const name of ['도배', '준공']) {
    await button(mina, name).click();
    // The zoom must not keep the keyboard.
    await mina.getByText('주', { exact: true }).click();
    await mina.keyboard.press('Delete');
  }
  // Both added tasks are gone and the earlier ones are left in their old order, which the
  // following tests rely on.
  await expect.poll(names).toEqual(before);
});

test('Ctrl+Z reverts the last change, and not the last typing in another field', async () => {
  await field(mina, '철거', '담당').click();
  await mina.keyboard.type('박철거');
  // Tab commits the name, so it becomes a change of its own, older than the new length.
  await mina.keyboard.press('Tab');
  await field(mina, '목공', '기간(일)').fill('9');
  await mina.keyboard.press('Enter');
  // The focus rests in a third field that was not typed in, so Ctrl+Z has to work on the plan and
  // not on the text of a field.
  await field(mina, '목공', '시작일').focus();
  const shown = () =>
    Promise.all([field(mina, '철거', '담당').inputValue(), field(mina, '목공', '기간(일)').inputValue()]);
  await expect.poll(shown, SOON).toEqual(['박철거', '9']);
  await mina.keyboard.press('Control+z');
  // Only the newest change is undone: 9 days become 3 again, while the name stays. The second
  // Ctrl+Z brings back the name from the earlier test.
  await expect.poll(shown, SOON).toEqual(['박철거', '3']);
  await mina.keyboard.press('Control+z');
  await expect.poll(shown, SOON).toEqual(['김철거', '3']);
});

test('dragging the bar of a one-day task moves the task and keeps its length', async () => {
  const shown = () =>
    Promise.all([field(mina, '철거', '시작일').inputValue(), field(mina, '철거', '기간(일)').inputValue()]);
  await field(mina, '철거', '기간(일)').fill('1');
  await mina.keyboard.press('Enter');
  await expect.poll(shown, SOON).toEqual(['2027. 03. 13', '1']);
  // The bar is as narrow as one day, so its middle is close to both ends. A drag there must still
  // move the task and not stretch it.
  const middle = await middleOf(bar(mina, '철거'));
  // 14 pixels to the left are one day earlier, from 13 to 12 March.
  await drag(mina, middle, { x: middle.x - 14, y: middle.y });
  await expect.poll(shown, SOON).toEqual(['2027. 03. 12', '1']);
});

test('dates can be typed without a mouse, and the end date moves with the start date', async () => {
  await button(mina, '작업 추가').click();
  const [start, end] = ['시작일', '종료일'].map((label) => mina.getByRole('dialog').getByLabel(label)) as [
    Locator,
    Locator,
  ];
  await start.focus();
  await mina.keyboard.type('27/3/20');
  await mina.keyboard.press('Tab');
  // A new task lasts three days, counting both ends: from the 20th, that is the 20th, 21st and
  // 22nd.
  expect(await end.inputValue()).toBe('2027. 03. 22');
  // Tab has moved the focus to the end date. Six digits without separators are read as year, month
  // and day, and the start date must not follow.
  await mina.keyboard.type('270325');
  await mina.keyboard.press('Tab');
  expect([await start.inputValue(), await end.inputValue()]).toEqual(['2027. 03. 20', '2027. 03. 25']);
  // Leaves the dialog without saving, so no task is added.
  await mina.keyboard.press('Escape');
});

test('exports the chart as a PDF without loading anything from the internet', async () => {
  const file = join(await makeSharedFolder(), '일정표.pdf');
  // The answer must be prepared before the menu item opens the save dialog.
  program.dialogs.answer('save', file);
  await button(mina, '내보내기').click();
  await mina.getByRole('menuitem', { name: 'PDF로 저장' }).click();
  await mina.getByText('일정표를 PDF로 저장했어요.').waitFor();
  expect((await readFile(file)).subarray(0, 5).toString()).toBe('%PDF-');
  // Dialogs without a default path give `false` here, which does no harm to the search for the
  // name.
  const names = (await program.dialogs.shown()).map(({ options }) => 'defaultPath' in options && options.defaultPath);
  expect(names).toContain('새 프로젝트 - 일정표.pdf');
  const loaded = await mina.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => new URL(name)));
  // Looks at everything the page has loaded so far, not just during the export. Any host whose
  // name does not end in "localhost" fails the test and is listed in the message.
  expect(loaded.filter(({ hostname }) => !/localhost$/.test(hostname))).toEqual([]);
});
