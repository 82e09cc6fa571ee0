/** A designer's first day, with mouse and keyboard: boards look the same after a restart and on another computer. */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { type LocalCloud, type Program, startProgram } from './support/program.ts';
import { button, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';
import { followToProgram, newestMail } from './support/signInProcess.ts';

const EMAIL = 'sora@example.com';
const PASSWORD = 'correct horse 1';
const WORDS = '참나무 바닥과 따뜻한 벽';
/** Walls, floors and a plan, which differ in their color. */
const PICTURES = [
  { colour: '#a9794b', width: 1200, height: 1200 },
  { colour: '#6d7b6a', width: 1600, height: 1000 },
  { colour: '#d8cfc0', width: 900, height: 1200 },
] as const;

const PATIENCE = { timeout: 240_000 };
let cloud: LocalCloud;
let folder: string;

async function signUpOnScreen(program: Program, page: Page): Promise<void> {
  await button(page, '계정 만들기').click();
  await page.getByLabel('이메일').fill(EMAIL);
  await page.getByLabel('비밀번호', { exact: true }).fill(PASSWORD);
  await page.locator('button[type=submit]').click();
  await page.getByText('이메일을 확인해 주세요').first().waitFor();
  const link = await followToProgram((await newestMail(cloud, EMAIL)).link);
  await expect(startProgram({ profile: program.profile, cloud, args: [link] })).rejects.toThrow('ended with code 0');
  await button(page, '건너뛰기').click();
}

/** Drops them as files from the desktop. */
async function dropPictures(page: Page, x: number, y: number): Promise<void> {
  folder = await makeSharedFolder();
  const files = PICTURES.map((_, index) => join(folder, `사진-${index}.jpg`));
  await Promise.all(
    PICTURES.map(({ colour, width, height }, index) =>
      sharp({ create: { width, height, channels: 3, background: colour } }).toFile(files[index] as string),
    ),
  );
  const session = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x, y, data: { items: [], files, dragOperationsMask: 1 } });
}

/** Returns the type and position of everything on the board, as it is rendered. */
async function renderedNodes(page: Page): Promise<unknown[]> {
  await page.keyboard.press('Shift+1');
  const read = () =>
    page.locator('.react-flow__node').evaluateAll((nodes) =>
      nodes.map((node) => {
        const { transform, width, height } = (node as HTMLElement).style;
        const picture = node.querySelector('img, canvas');
        const surface = new OffscreenCanvas(1, 1).getContext('2d');
        if (picture) surface?.drawImage(picture as HTMLImageElement, 0, 0, 1, 1);
        const colour = picture ? [...(surface?.getImageData(0, 0, 1, 1).data ?? [])].map((value) => value >> 4) : null;
        return { id: (node as HTMLElement).dataset.id, transform, width, height, text: node.textContent, colour };
      }),
    );
  let before: unknown[] = [];
  await vi.waitFor(
    async () => {
      const now = await read();
      const isAtRest = now.length > 0 && JSON.stringify(now) === JSON.stringify(before);
      before = now;
      expect(isAtRest).toBe(true);
    },
    { timeout: 240_000, interval: 1_000 },
  );
  return before;
}

async function showBoard(page: Page, entry: 'menuitem' | 'menuitemradio', name: string, title = name): Promise<void> {
  const shown = button(page, '이 프로젝트의 보드');
  await shown.click();
  await page.getByRole(entry, { name }).click();
  await shown.filter({ hasText: title }).waitFor();
}

async function drag(page: Page, from: [number, number], to: [number, number]): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 5 });
  await page.mouse.up();
}

test('shows boards unchanged after a restart and on a second computer', async () => {
  cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  const nodes = page.locator('.react-flow__node');
  await signUpOnScreen(first, page);
  await page.getByRole('button', { name: '새 프로젝트' }).first().click();
  await page.locator('[data-board-canvas]').waitFor();

  await dropPictures(page, 700, 420);
  await expect.poll(() => nodes.count(), PATIENCE).toBe(3);
  await page.keyboard.press('t');
  await page.mouse.click(700, 720);
  await page.keyboard.type(WORDS);
  await page.keyboard.press('Escape');
  await page.keyboard.press('f');
  await drag(page, [110, 180], [1290, 800]);
  await page.mouse.click(310, 420);
  await page.keyboard.down('Shift');
  await page.mouse.click(700, 420);
  await page.mouse.click(1070, 420);
  await page.keyboard.up('Shift');
  await page.keyboard.press('Alt+w');
  const plan = await renderedNodes(page);
  expect(plan).toHaveLength(5);

  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  await showBoard(page, 'menuitem', '새 보드', '보드 2');
  await page.keyboard.press('Control+v');
  await expect.poll(() => nodes.count(), PATIENCE).toBe(5);
  const copy = await renderedNodes(page);
  await page.keyboard.press('Shift+ArrowRight');
  await page.keyboard.press('Control+d');
  await expect.poll(() => nodes.count(), PATIENCE).toBe(10);
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  expect(await first.quit()).toBe(0);

  const [, again] = await openProgram({ cloud, profile: first.profile });
  await expectBoards(again, plan, copy);

  const [, elsewhere] = await openProgram({ cloud });
  await elsewhere.getByLabel('이메일').fill(EMAIL);
  await elsewhere.getByLabel('비밀번호', { exact: true }).fill(PASSWORD);
  await elsewhere.locator('button[type=submit]').click();
  await elsewhere.getByRole('link', { name: '새 프로젝트', exact: true }).click();
  await elsewhere.getByRole('link', { name: '보드 2' }).click();
  await expectBoards(elsewhere, plan, copy);
});

/** The window already shows the second board. */
async function expectBoards(page: Page, plan: unknown[], copy: unknown[]): Promise<void> {
  await button(page, '이 프로젝트의 보드').filter({ hasText: '보드 2' }).waitFor();
  // The images are downloaded from the server, which can take some time.
  await vi.waitFor(async () => expect(await renderedNodes(page)).toEqual(copy), PATIENCE);
  await showBoard(page, 'menuitemradio', '보드 1');
  await vi.waitFor(async () => expect(await renderedNodes(page)).toEqual(plan), PATIENCE);
}
