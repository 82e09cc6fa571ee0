/** Office files on a board: each save is a version that a second computer gets, and no saved text is lost. */
import { copyFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { writeDocx } from '../server/shared/officeFormats/docxWrite.ts';
import { writeHwpx } from '../server/shared/officeFormats/hwpxWrite.ts';
import { type Program, signIn, signUp } from './support/program.ts';
import { button, dropFiles, makeSharedFolder, openCloud, openProgram, signOut } from './support/screens.ts';

const PATIENCE = { timeout: 120_000 };
const ACCOUNT = { email: 'files@example.com', password: 'correct horse 1' };

const hangul = (text: string) =>
  writeHwpx({ title: text, blocks: [{ type: 'paragraph', content: [{ type: 'text', text }] }] });

const cardOf = (page: Page, title: string): Locator => page.locator('.react-flow__node').filter({ hasText: title });

/** Retries, because a window that has just signed in may still navigate to the home page. */
async function showBoard(page: Page, address: string): Promise<void> {
  await page.evaluate((hash) => location.assign(hash), address);
  await cardOf(page, '일정').waitFor(PATIENCE);
}

/** The card shows the versions of another computer when the user returns to the window. */
async function returnTo(page: Page, title: string, version: string): Promise<void> {
  const isShown = async () => {
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    return cardOf(page, title).getByText(version).isVisible();
  };
  await expect.poll(isShown, { ...PATIENCE, interval: 1_000 }).toBe(true);
}

/** Opens the file from its card and returns the path where the external program saves it. */
async function openCard(program: Program, card: Locator): Promise<string> {
  const before = (await program.opened()).length;
  await card.dblclick({ force: true });
  await card.getByText('편집 중').waitFor(PATIENCE);
  const [opened] = (await program.opened()).slice(before);
  return opened?.target ?? '';
}

test('edits a dropped file in its own program', async () => {
  const cloud = await openCloud();
  const folder = await makeSharedFolder();
  const names = ['계약서.docx', '일정.hwpx', 'new.hwpx', 'last.hwpx', 'later.hwpx'];
  const paths = names.map((name) => join(folder, name));
  const [contract, plan, newText, lastText, laterText] = paths as [string, string, string, string, string];
  await writeFile(contract, writeDocx({ title: 'x', blocks: [] }));
  await writeFile(plan, hangul('첫 버전'));
  await writeFile(newText, hangul('둘째 버전'));
  await writeFile(lastText, hangul('연결이 끊긴 뒤'));
  await writeFile(laterText, hangul('프로그램을 닫은 뒤'));
  const damaged = join(folder, '깨진 문서.docx');
  await writeFile(damaged, 'PK\x03\x04 and nothing else');

  const [program, page] = await openProgram({ cloud });
  await signUp(program, ACCOUNT);
  await button(page, '건너뛰기').click(PATIENCE);
  await button(page, '새 프로젝트').first().click(PATIENCE);
  await page.locator('[data-board-canvas]').waitFor(PATIENCE);
  await dropFiles(page, [contract, plan, damaged], { x: 400, y: 450 });
  await cardOf(page, '계약서').getByText('Word · 버전 1').waitFor(PATIENCE);
  await page.getByText('파일이 손상되어 읽을 수 없어요.').waitFor(PATIENCE);
  await page.getByText('저장됨').waitFor(PATIENCE);

  const [second, elsewhere] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
  const address = await page.evaluate(() => location.hash);
  await showBoard(elsewhere, address);
  await returnTo(elsewhere, '일정', '버전 1');

  const copy = await openCard(program, cardOf(page, '일정'));
  await copyFile(newText, copy);
  await returnTo(elsewhere, '일정', '버전 2');

  // From here on, no request reaches the server.
  await cloud.fault({ path: '/api/office-files', effect: 'refuse' });
  await cloud.fault({ path: '/rest/v1/rpc/rpc_office', effect: 'refuse' });
  await copyFile(lastText, copy);
  await page.getByText(/이 컴퓨터에만 저장돼요|업로드 대기 중/).waitFor(PATIENCE);
  await button(page, '편집 마치기').first().click(PATIENCE);
  await page.getByText(copy).waitFor(PATIENCE);
  await cloud.clearFaults();
  await button(page, '이 편집본 사용').click(PATIENCE);
  await returnTo(elsewhere, '일정', '버전 3');

  const again = await openCard(program, cardOf(page, '일정'));
  expect(again).not.toBe(copy);

  // After signing out and in again, the user can continue to edit the file.
  await signOut(program);
  await signIn(program, ACCOUNT);
  await showBoard(page, address);
  const afterSignIn = await openCard(program, cardOf(page, '일정'));
  expect(afterSignIn).not.toBe(again);
  await copyFile(newText, afterSignIn);
  program.dialogs.answer('message', 0);
  expect(await program.quit()).toBe(0);
  await returnTo(elsewhere, '일정', '버전 4');

  // The other program is still open, and the user continues to save.
  await copyFile(laterText, afterSignIn);
  const [next, nextDay] = await openProgram({ cloud, profile: program.profile });
  await nextDay.getByText('‘일정’ 파일에 업로드하지 않은 편집본이 있어요').waitFor(PATIENCE);
  await button(nextDay, '이 편집본 사용').click(PATIENCE);
  await returnTo(elsewhere, '일정', '버전 5');

  // A colleague deletes the file while the last edits are only on this computer.
  await showBoard(nextDay, address);
  const unsynced = await openCard(next, cardOf(nextDay, '일정'));
  await cloud.fault({ path: '/api/office-files', effect: 'refuse' });
  await copyFile(newText, unsynced);
  await button(nextDay, '편집 마치기').first().click(PATIENCE);
  await nextDay.getByText(unsynced).waitFor(PATIENCE);
  await cloud.clearFaults();
  await cloud.sql("delete from api.office_files where title = '일정'");
  await button(nextDay, '이 편집본 사용').click(PATIENCE);
  await button(nextDay, '새 파일로 추가').click(PATIENCE);
  await returnTo(elsewhere, '일정', '버전 1');
}, 600_000);
