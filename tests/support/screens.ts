/** Set-up and steps that most end-to-end tests share. Whatever is opened here is closed after the tests of the file. */
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll } from 'vitest';
import {
  type LocalCloud,
  type Program,
  type ProgramOptions,
  signUp,
  startLocalCloud,
  startProgram,
} from './program.ts';

const cleanups: (() => Promise<unknown>)[] = [];
afterAll(async () => {
  // Programs before their cloud, and both before the files that they use.
  for (const cleanUp of cleanups.splice(0).reverse()) await cleanUp();
});

export async function openCloud(settings?: Record<string, string>): Promise<LocalCloud> {
  const cloud = await startLocalCloud(settings);
  cleanups.push(() => cloud.stop());
  return cloud;
}

/** Starts the program and returns it with its main window. Pass the `profile` of another one for a restart. */
export async function openProgram(options: ProgramOptions): Promise<[Program, Page]> {
  const program = await startProgram(options);
  cleanups.push(() => program.kill());
  const page = await program.page('main');
  await page.setViewportSize({ width: 1400, height: 900 });
  // A click or drag has no effect on what still moves, and on a busy computer that lasts long.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  return [program, page];
}

/** A program where a new account has signed in. */
export async function openProgramFor(
  cloud: LocalCloud,
  { account, displayName }: { account: string; displayName: string },
): Promise<[Program, Page]> {
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: `${account}@example.com`, password: 'correct horse 1' });
  await program.invoke('auth:update-display-name', { displayName });
  return [program, page];
}

/** The window loads a new page when its account leaves, and that can cut off the call's answer. */
export async function signOut(program: Program): Promise<void> {
  const page = await program.page('main');
  const reloaded = page.waitForEvent('load');
  await program.invoke('auth:signout').catch(() => undefined);
  await reloaded;
}

export async function switchToEnglish(page: Page): Promise<void> {
  await page.evaluate(() => localStorage.setItem('sorn.language', 'en'));
  await page.reload();
}

/** Shares the open board with somebody, who opens it in the other window. */
export async function shareBoard(board: Page, shared: Page, { account }: { account: string }): Promise<void> {
  const patience = { timeout: 240_000 };
  await button(board, '공유').click();
  await board.getByRole('combobox').fill(`${account}@example.com`);
  await board.getByRole('option', { name: new RegExp(account) }).waitFor();
  await board.keyboard.press('Enter');
  await button(shared, /받은 초대 1개/).click(patience);
  await button(shared, '참여하기').click();
  await shared.getByRole('link', { name: '보드 1' }).click();
  // The dialog, and the field in it that was written in.
  await board.keyboard.press('Escape');
  await board.keyboard.press('Escape');
}

/** From another window. The browser carries such a drag itself; here the test does. */
export async function dragToBoard(card: Locator, board: Page, at: { clientX: number; clientY: number }): Promise<void> {
  const carried = await card.evaluate((element) => {
    const dataTransfer = new DataTransfer();
    element.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer }));
    return dataTransfer.types.map((type) => [type, dataTransfer.getData(type)] as const);
  });
  await board.locator('[data-board-canvas]').evaluate(
    (element, [entries, place]) => {
      const dataTransfer = new DataTransfer();
      for (const [type, text] of entries) dataTransfer.setData(type, text);
      element.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer, ...place }));
    },
    [carried, at] as const,
  );
}

/** For files that a window opens. As root, the browser runs as another user, who must be able to read them. */
export async function makeSharedFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-files-'));
  cleanups.push(() => rm(folder, { recursive: true }));
  await chmod(folder, 0o755);
  return folder;
}

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

export const textOnBoard = (page: Page, text: string) =>
  page.locator('[data-board-canvas]').getByText(text, { exact: true });

export async function writeOnBoard(page: Page, text: string, x: number, y: number): Promise<void> {
  await page.keyboard.press('t');
  await page.mouse.click(x, y);
  await page.keyboard.type(text);
  // The first press ends the writing, the second one the selection.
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
