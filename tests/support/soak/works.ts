/**
 * The kinds of documents in the soak run. Each one can add a mark, such as "[mina-12]", with mouse and keyboard, and
 * wait until the window shows it as saved. It can also read all marks on a new computer.
 */
import { randomBytes } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { newWorkbook } from '../../../src/shared/office/newWorkbook.ts';
import type { Program } from '../program.ts';
import { openAddress, type SoakComputer } from './computer.ts';

/** A text that is undone after the mark was written. It must not be there in the end. */
export const undoneTextOf = (mark: string) => mark.replace('[', '(undone ').replace(']', ')');

export interface Work {
  add(computer: SoakComputer, mark: string): Promise<void>;
  /** Opens the document once more after a crash, so that pending changes are sent. */
  putAway?(computer: SoakComputer): Promise<void>;
  /** Returns the texts of the document, with a separate text for each element that can contain a mark. */
  read(program: Program): Promise<string[]>;
}

const byLabel = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const isText = (value: unknown): value is string => typeof value === 'string';

/** Returns all texts in a stored document. */
export function textsIn(value: unknown): string[] {
  if (isText(value)) return [value];
  if (typeof value !== 'object' || value === null) return [];
  return Object.values(value).flatMap(textsIn);
}

/** In the soak run, the name of a board is its id. */
export async function openBoard(page: Page, boardId: string): Promise<void> {
  // Wait for the name, because the canvas may still show the previous board.
  const name = byLabel(page, '이 프로젝트의 보드').getByText(boardId, { exact: true });
  await openAddress(page, `#/board?id=${boardId}`, name);
  await page.locator('[data-board-canvas]').waitFor();
}

/** After several failed saves, the program waits up to a minute before the next one. */
const SAVE_LIMIT_MS = 300_000;

export async function waitUntilBoardIsSaved(page: Page): Promise<void> {
  await page.getByText('저장됨', { exact: true }).first().waitFor({ timeout: SAVE_LIMIT_MS });
}

/** Returns a place on the board with room for a text. A click on an existing text would edit it. */
export async function freePlace(page: Page): Promise<{ x: number; y: number }> {
  const find = () =>
    page.evaluate(() => {
      // `elementFromPoint` only finds toolbars and messages: items ignore the pointer, because the canvas handles clicks.
      const items = [...document.querySelectorAll('.react-flow__node')].map((item) => item.getBoundingClientRect());
      const isFree = (x: number, y: number) =>
        document.elementFromPoint(x, y)?.matches('.react-flow__pane') &&
        items.every(({ left, top, right, bottom }) => right < x || left > x + 240 || bottom < y - 14 || top > y + 14);
      const free: { x: number; y: number }[] = [];
      for (let y = 140; y < 720; y += 30) for (let x = 160; x < 1000; x += 250) if (isFree(x, y)) free.push({ x, y });
      // The colleague may be about to write in one of these places, too.
      return free[Math.floor(Math.random() * free.length)];
    });
  for (;;) {
    const place = await find();
    if (place) return place;
    await page.mouse.move(700, 450);
    await page.mouse.wheel(0, 500);
  }
}

/** The button can disappear by itself at any moment. */
export async function clickIfShown(target: Locator): Promise<void> {
  if (await target.isVisible()) await target.click({ timeout: 2_000 }).catch(() => {});
}

export function boardWork(boardId: string): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, boardId);
      await writeText(page, mark);
      await waitUntilBoardIsSaved(page);
    },
    read: (program) => textsOnBoard(program, boardId),
  };
}

/** Writes on a free place of the open board. */
export async function writeText(page: Page, text: string): Promise<void> {
  for (;;) {
    const { x, y } = await freePlace(page);
    await page.keyboard.press('t');
    await page.mouse.click(x, y);
    // The colleague may have written there in the meantime. Then the click edits that text instead of adding one.
    if ((await page.locator(':focus').innerText()).trim() === '') break;
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
  }
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.locator('[data-board-canvas]').getByText(text).waitFor();
}

/** Returns a text for each node. */
export async function textsOnBoard(program: Program, boardId: string): Promise<string[]> {
  return (await nodesOf(program, boardId)).map(({ data }) => textsIn(data).join(' '));
}

interface StoredNode {
  data: { assetId?: string; fileName?: string };
}

export async function nodesOf(program: Program, boardId: string): Promise<StoredNode[]> {
  const { user } = await program.invoke('auth:get-session');
  const request = { expectedUserId: user?.id, boardId, forceRemote: true, allowShared: true, allowTeam: true };
  const board = await program.invoke('project:get-board-detail', request);
  if (!board || !('nodes' in board)) throw new Error(`The board can't be read: ${JSON.stringify(board)}`);
  return board.nodes as StoredNode[];
}

/** Images that are dropped on a board. */
export function uploadWork(boardId: string, folder: string): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, boardId);
      const file = join(folder, `${mark}.png`);
      const raw = { width: 90, height: 60, channels: 3 } as const;
      await writeFile(
        file,
        await sharp(randomBytes(90 * 60 * 3), { raw })
          .png()
          .toBuffer(),
      );
      // The board was shown as saved before, too. So first wait until the new image is selected: then its name is read
      // out, unlike those of a colleague's images.
      const selected = page.getByText(mark).first();
      // With a full disk, the user has to drop the image again. The notice stays until it is closed.
      const failure = page.getByRole('alert').filter({ hasText: '다시 추가해 주세요' }).first();
      while ((await selected.count()) === 0) {
        if (await failure.count()) await failure.getByRole('button').click();
        await failure.waitFor({ state: 'detached' });
        await dropFile(page, file);
        await selected.or(failure).first().waitFor({ state: 'attached' });
      }
      await waitUntilBoardIsSaved(page);
    },
    async read(program) {
      const found = (await nodesOf(program, boardId)).map(async ({ data: { assetId, fileName = '' } }) => {
        const loaded = assetId ? await program.invoke('asset:load', { assetId, sharedBoardId: boardId }) : null;
        if (!loaded || 'dataUrl' in loaded) return fileName;
        throw new Error(`${fileName} has no picture: ${JSON.stringify(loaded)}`);
      });
      return Promise.all(found);
    },
  };
}

async function dropFile(page: Page, file: string): Promise<void> {
  const place = await freePlace(page);
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, ...place, data });
}

export function pageWork(boardId: string, pageId: string): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      const words = page.locator('.bn-editor[contenteditable=true]');
      await openAddress(page, `#/pages?id=${boardId}&page=${pageId}`, words);
      await words.click();
      await page.keyboard.press('Control+End');
      await page.keyboard.type(mark);
      await page.keyboard.press('Enter');
      await words.getByText(mark).waitFor();
      await page.locator('[role=status][data-state=saved]').waitFor();
    },
    async read(program) {
      const answer = await program.invoke('pages:get', { pageId });
      if (!answer.success) throw new Error(`The page can't be read: ${answer.error}`);
      return textsIn(answer.page?.content);
    },
  };
}

export function sheetWork(boardId: string, sheetId: string): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      const ready = page.locator('[data-sheet-editor] [id^="__editor_"]:focus');
      await openAddress(
        page,
        `#/sheets?id=${boardId}&sheet=${sheetId}`,
        page.locator('[data-sheet-editor] canvas').last(),
      );
      await ready.waitFor({ state: 'attached' });
      const grid = await page.locator('[data-sheet-editor] canvas').last().boundingBox();
      // The first two cells are filled from the start, so go to the last filled cell and then down.
      await page.mouse.click((grid?.x ?? 0) + 90, (grid?.y ?? 0) + 32);
      await page.keyboard.press('Control+ArrowDown');
      await page.keyboard.press('ArrowDown');
      await page.keyboard.type(mark);
      await page.keyboard.press('Enter');
      await page.locator('[role=status][data-state=saved]').waitFor();
    },
    async read(program) {
      const answer = await program.invoke('sheets:get', { sheetId });
      if (!answer.success) throw new Error(`The sheet can't be read: ${answer.error}`);
      return textsIn(answer.sheet.snapshot?.sheets);
    },
  };
}

/** Texts are placed in a grid, because a click on an existing one would edit it. */
const COLUMNS = 4;

export function slideWork(boardId: string, documentId: string): Work {
  let count = 0;
  return {
    async add(computer, mark) {
      const page = await computer.page();
      const stage = page.locator('[data-slide-stage][aria-busy="false"]');
      await openAddress(page, `#/slides?id=${boardId}&document=${documentId}`, stage);
      const { x = 0, y = 0, width = 0, height = 0 } = (await stage.boundingBox()) ?? {};
      const place = count++;
      await page.keyboard.press('t');
      await page.mouse.click(
        x + width * (0.12 + (0.75 * (place % COLUMNS)) / COLUMNS),
        y + height * (0.15 + 0.06 * Math.floor(place / COLUMNS)),
      );
      await page.keyboard.type(mark);
      await page.keyboard.press('Escape');
      await page.keyboard.press('Escape');
      await page.locator('[data-drawing-status="saved"]').waitFor();
      await page.locator('[data-server-state="synced"]').waitFor();
    },
    async read(program) {
      const answer = await program.invoke('drawing-document:load', {
        documentSpace: { kind: 'personal' },
        id: documentId,
      });
      if (!answer.ok) throw new Error(`The slides can't be read: ${answer.error}`);
      return (answer.document.overlayJson.objects as object[]).map((object) => textsIn(object).join(' '));
    },
  };
}

export function imageDocumentWork(boardId: string, documentId: string, expectedUserId: string): Work {
  let count = 0;
  return {
    async add(computer, mark) {
      const page = await computer.page();
      const canvas = page.locator('[data-image-canvas] > div').first();
      await openAddress(page, `#/imageEditor?id=${boardId}&document=${documentId}`, canvas);
      const { x = 0, y = 0, width = 0, height = 0 } = (await canvas.boundingBox()) ?? {};
      const place = count++;
      await page.keyboard.press('t');
      await page.mouse.click(
        x + width * (0.05 + 0.23 * (place % COLUMNS)),
        y + height * (0.05 + 0.09 * Math.floor(place / COLUMNS)),
      );
      await page.keyboard.type(mark);
      await page.keyboard.press('Escape');
      const state = page.locator('[data-save-state]');
      for (
        let shown: string | null = 'unsaved';
        shown !== 'saved';
        shown = await state.getAttribute('data-save-state')
      ) {
        if (shown === 'conflict') throw new Error('The document conflicts with itself.');
        // Save manually, and repeat it if it failed.
        if (shown !== 'saving') await page.keyboard.press('Control+s');
        await wait(500);
      }
    },
    async read(program) {
      const request = { operation: 'get', docId: documentId, expectedUserId } as const;
      const answer = await program.invoke('image-doc:request', request);
      if (!answer.ok) throw new Error(`The image document can't be read: ${answer.code}`);
      const { layers } = (answer.result as { doc: { layers: { text?: string }[] } }).doc;
      return layers.map(({ text = '' }) => text);
    },
  };
}

export function tourWork(title: string, tourId: string): Work {
  async function open(computer: SoakComputer): Promise<Page> {
    const main = await computer.page();
    await openAddress(main, '#/home', byLabel(main, 'VR 투어'));
    await byLabel(main, 'VR 투어').click();
    const page = await computer.program.page('vrBuilder');
    const panel = page.getByRole('complementary', { name: '설정' }).getByRole('button', { name: '메뉴', exact: true });
    const entry = byLabel(page, title);
    await entry.or(panel).first().waitFor();
    if (await entry.isVisible()) await entry.click();
    await panel.click();
    // If the tour was opened while offline, it is read-only until the user checks the connection again.
    const addLink = byLabel(page, '링크 추가');
    const check = byLabel(page, '다시 확인');
    await addLink.waitFor();
    while (
      await check
        .or(addLink.and(page.locator(':disabled')))
        .first()
        .isVisible()
    ) {
      if (await check.isVisible()) await check.click();
      await wait(1_000);
    }
    return page;
  }

  return {
    async add(computer, mark) {
      const page = await open(computer);
      await byLabel(page, '링크 추가').click();
      await page.getByRole('textbox', { name: '링크 이름' }).last().fill(mark);
      await page.getByRole('status').getByText('저장됨', { exact: true }).waitFor();
    },
    // Edits of tours are saved on this computer, and are only sent to the cloud while the tour is open.
    putAway: async (computer) => void (await open(computer)),
    async read(program) {
      const page = await openTours(program);
      const answer = (await page.evaluate(async (projectId) => {
        await globalThis.tarvexbrdBridge?.invoke('vr-builder:list-projects');
        return globalThis.tarvexbrdBridge?.invoke('vr-builder:load-project', { projectId });
      }, tourId)) as { success: boolean; project?: { menu: { links: { label: string }[] } } };
      if (!answer.success) throw new Error(`The tour can't be read: ${JSON.stringify(answer)}`);
      return (answer.project?.menu.links ?? []).map(({ label }) => label);
    },
  };
}

export async function openTours(program: Program): Promise<Page> {
  await program.invoke('vr-builder:open-window');
  return program.page('vrBuilder');
}

export const firstWorkbook = () => newWorkbook('Sheet1', [['first'], ['second']]);
