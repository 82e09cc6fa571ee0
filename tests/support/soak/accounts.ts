/** Work of the soak run in which two people use the same computer, each with an account. */
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { nodesOn } from '../carriedItems/items.ts';
import { button, textOnBoard } from '../pageActions.ts';
import { ACCOUNT_PASSWORD } from './computer.ts';
import { openBoard, textsIn, textsOnBoard, type Work, waitUntilBoardIsSaved, writeText } from './works.ts';

const POLL_MS = 200;
/** The time after which a user would press the button again. */
const RETRY_AFTER_MS = 20_000;

export interface SecondAccount {
  name: string;
  boardId: string;
}

/** Signs in with the account, and signs out another one first. Repeats it until it succeeds. */
export async function changeAccount(page: Page, name: string): Promise<void> {
  const password = page.locator('input[type=password]');
  const menu = button(page, /^계정: /);
  for (;;) {
    await password.or(menu).first().waitFor();
    if (await password.isVisible()) await enterPassword(page, name).catch(ignoreTimeout);
    else if (await button(page, `계정: ${name}@example.com`).isVisible()) return;
    else await signOut(page).catch(ignoreTimeout);
  }
}

/** Also when the program asks to sign in again. Then the e-mail address is fixed. */
async function enterPassword(page: Page, name: string): Promise<void> {
  const email = page.locator('input[type=email]');
  const limit = { timeout: RETRY_AFTER_MS };
  if (await email.isVisible()) await email.fill(`${name}@example.com`, limit);
  await page.locator('input[type=password]').fill(ACCOUNT_PASSWORD, limit);
  await page.keyboard.press('Enter');
  const signedIn = page.locator('input[type=password]').waitFor({ state: 'detached', ...limit });
  // Several requests in a row may fail. With a long wait after each, the step would exceed its limit.
  await Promise.race([signedIn, page.getByRole('alert').first().waitFor(limit)]);
}

/** The form and the menu disappear by themselves when the program has signed in or out. */
function ignoreTimeout(error: Error): void {
  if (error.name !== 'TimeoutError') throw error;
}

/** Uses the menu, because the program only saves and asks there. */
async function signOut(page: Page): Promise<void> {
  const limit = { timeout: RETRY_AFTER_MS };
  await button(page, /^계정: /).click(limit);
  await page.getByRole('menuitem', { name: '로그아웃' }).click(limit);
  const dialog = page.getByRole('alertdialog').or(page.getByRole('dialog'));
  for (const endAt = Date.now() + RETRY_AFTER_MS; Date.now() < endAt; await wait(POLL_MS)) {
    if (await page.locator('input[type=email]').isVisible()) return;
    if (!(await dialog.isVisible())) continue;
    // Wait for the server if the text would be lost.
    const isLost = await dialog.getByText('변경 내용이 사라져요').isVisible();
    await button(page, isLost ? '취소' : /로그아웃/)
      .last()
      .click();
    if (isLost) return;
  }
}

/** Signs out right after writing. The text is saved at the latest when the account signs in again. */
export function signOutWork(boardId: string, second: SecondAccount): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, boardId);
      await writeText(page, mark);
      await changeAccount(page, second.name);
      await changeAccount(page, computer.account);
      await openBoard(page, boardId);
      await textOnBoard(page, mark).waitFor();
      await waitUntilBoardIsSaved(page);
    },
    read: (program) => textsOnBoard(program, boardId),
  };
}

/** Texts of the second account. The first one signs in again before they are saved. */
export function secondAccountWork({ name, boardId }: SecondAccount): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await changeAccount(page, name);
      await openBoard(page, boardId);
      await writeText(page, mark);
      await changeAccount(page, computer.account);
      await changeAccount(page, name);
      await openBoard(page, boardId);
      await textOnBoard(page, mark).waitFor();
      await waitUntilBoardIsSaved(page);
      await changeAccount(page, computer.account);
    },
    read: async ({ cloud }) => (await nodesOn(cloud, boardId)).map(({ data }) => textsIn(data).join(' ')),
  };
}
