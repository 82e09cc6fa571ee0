/** Actions of a user in the program's windows. They don't depend on a test runner. */
import type { Locator, Page } from 'playwright-core';
import type { Program } from './program.ts';

/** The window reloads after a sign-out, which can interrupt the answer to the call. So wait for the reload instead. */
export async function signOut(program: Program): Promise<void> {
  const page = await program.page('main');
  // The first screen can appear before the load event of its page. Otherwise, that event would count as the reload.
  await page.waitForLoadState();
  const reloaded = page.waitForEvent('load');
  await program.invoke('auth:signout').catch(() => undefined);
  await reloaded;
}

export async function switchToEnglish(page: Page): Promise<void> {
  await page.evaluate(() => localStorage.setItem('sorn.language', 'en'));
  await page.reload();
}

/** Shares the open board with an account, which then opens it in the other window. */
export async function shareBoard(board: Page, shared: Page, { account }: { account: string }): Promise<void> {
  await inviteToBoard(board, shared, { account });
  await shared.getByRole('link', { name: '보드 1' }).click();
}

/** Shares the open board with an account, which accepts the invitation in the other window. */
export async function inviteToBoard(board: Page, shared: Page, { account }: { account: string }): Promise<void> {
  const longTimeout = { timeout: 240_000 };
  await button(board, '공유').click();
  await board.getByRole('combobox').fill(`${account}@example.com`);
  await board.getByRole('option', { name: new RegExp(account) }).waitFor();
  await board.keyboard.press('Enter');
  await button(shared, /받은 초대 1개/).click(longTimeout);
  await button(shared, '참여하기').click();
  // The first press leaves the text field, the second one closes the dialog.
  await board.keyboard.press('Escape');
  await board.keyboard.press('Escape');
}

/**
 * Drags a card from another window to the board, or to another element. The automation can't drag between windows, so
 * this sends the events itself.
 */
export async function dragToBoard(
  card: Locator,
  board: Page,
  at: { clientX: number; clientY: number },
  onto = '[data-board-canvas]',
): Promise<void> {
  const carried = await card.evaluate((element) => {
    const dataTransfer = new DataTransfer();
    element.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer }));
    return dataTransfer.types.map((type) => [type, dataTransfer.getData(type)] as const);
  });
  await board.locator(onto).evaluate(
    (element, [entries, place]) => {
      const dataTransfer = new DataTransfer();
      for (const [type, text] of entries) dataTransfer.setData(type, text);
      element.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer, ...place }));
    },
    [carried, at] as const,
  );
}

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

export const textOnBoard = (page: Page, text: string) =>
  page.locator('[data-board-canvas]').getByText(text, { exact: true });

export async function writeOnBoard(page: Page, text: string, x: number, y: number): Promise<void> {
  await page.keyboard.press('t');
  await page.mouse.click(x, y);
  await page.keyboard.type(text);
  // The first press finishes the text, the second one clears the selection.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
}

/** Drops files on the window, as from the desktop. */
export async function dropFiles(page: Page, files: string[], at: { x: number; y: number }): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...at, data });
  }
}

/**
 * Returns the position of an element after it has stopped moving. For example, an image is fitted to its window shortly
 * after it appears.
 */
export async function boxWhenStill(target: Locator): Promise<{ x: number; y: number; width: number; height: number }> {
  return target.evaluate(async (element) => {
    const nextFrame = () => new Promise(requestAnimationFrame);
    for (let before = ''; ; ) {
      const { x, y, width, height } = element.getBoundingClientRect();
      const place = [x, y, width, height].join();
      if (place === before && width > 0) return { x, y, width, height };
      before = place;
      await nextFrame();
      await nextFrame();
    }
  });
}
