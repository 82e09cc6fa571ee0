/** After each of these actions, the keys must go to the board, and not to the last clicked button or field. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { boxWhenStill, button, openCloud, openProgramFor } from './support/screens.ts';

const tab = (page: Page) => page.getByRole('tab', { selected: true });
const openAndEscape = (name: string | RegExp) => async (page: Page) => {
  await page.getByRole('button', { name }).first().click();
  await page.locator('[role="menu"], [role="dialog"]').first().waitFor();
  await page.keyboard.press('Escape');
  await page.locator('[role="menu"], [role="dialog"]').first().waitFor({ state: 'detached' });
};

const ACTIONS: Record<string, (page: Page) => Promise<void>> = {
  'clicks the tab': (page) => tab(page).click(),
  'renames the tab': async (page) => {
    await tab(page).dblclick();
    await page.keyboard.type('Hannam');
    await page.keyboard.press('Enter');
  },
  'renames the project in the menu of the board': async (page) => {
    await button(page, '이 프로젝트의 보드').click();
    await page.getByRole('menuitem', { name: '프로젝트 이름 바꾸기' }).click();
    await page.getByRole('textbox', { name: /이름/ }).fill('Seongsu');
    await page.keyboard.press('Enter');
  },
  'closes the account menu': openAndEscape(/^계정/),
  'cancels the export': openAndEscape('내보내기'),
  'closes the share dialog': openAndEscape('공유'),
  'leaves the search field': async (page) => {
    await page.keyboard.press('Control+k');
    await page.keyboard.press('Escape');
  },
  'closes a menu after searching': async (page) => {
    await page.keyboard.press('Control+k');
    await openAndEscape('이 프로젝트의 보드')(page);
  },
};

test('keeps the keyboard on the board after menus, dialogs and renaming', async () => {
  const [, page] = await openProgramFor(await openCloud(), { account: 'mina', displayName: 'Mina' });
  await page.getByRole('button', { name: '새 프로젝트' }).first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.keyboard.press('r');
  await page.mouse.click(700, 450);
  const node = page.locator('.react-flow__node');
  // A new shape waits for its text, and has the focus. A shape that is selected later leaves it to the board.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+a');
  const left = async () => Math.round((await boxWhenStill(node)).x);

  for (const [name, act] of Object.entries(ACTIONS)) {
    const before = await left();
    await act(page);
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.getAttribute('role')), { message: name })
      .toBe('application');
    await page.keyboard.press('ArrowRight');
    await expect.poll(left, { message: name }).toBe(before + 1);
  }

  // The tab can be reached with the Tab key, and must not close the project either.
  await tab(page).focus();
  await page.keyboard.press('Delete');
  await expect.poll(() => node.count()).toBe(0);
  expect(await tab(page).count()).toBe(1);

  // Enter opens a new page that has no title yet. Otherwise, its first words would choose tools of the board.
  await page.keyboard.press('n');
  await page.mouse.click(700, 450);
  await page.getByLabel('페이지 제목').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Enter');
  await page.locator('.bn-editor').waitFor();
});
