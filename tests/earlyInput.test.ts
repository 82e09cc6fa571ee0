/**
 * A designer on a slow computer doesn't wait: whatever is typed, pasted or dropped while an editor is still opening is
 * there when it is ready.
 */
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { recordOf } from '../src/shared/records/looseValues.ts';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { button, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';
import { createTypist } from './support/typing/typist.ts';

const PATIENCE = { timeout: 240_000 };
const SLOW_ANSWERS = { path: '/', effect: 'delay', ms: 700, times: 100_000 } as const;

let cloud: LocalCloud;
let program: Program;
let page: Page;
let photos: string[];

beforeAll(async () => {
  const folder = await makeSharedFolder();
  photos = ['oak.png', 'walnut.png'].map((name) => join(folder, name));
  for (const [index, photo] of photos.entries()) {
    const background = index ? 'sienna' : 'tan';
    await sharp({ create: { width: 60, height: 40, channels: 3, background } })
      .png()
      .toFile(photo);
  }
  cloud = await openCloud();
  [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '건너뛰기').click();
});

beforeEach(async () => {
  // Nothing may be loaded already, as after a start.
  await cloud.clearFaults();
  const project = await page.evaluate(() => new URLSearchParams(location.hash.split('?')[1]).get('id'));
  await page.evaluate((id) => {
    location.hash = id ? `#/project?id=${id}` : '#/home';
  }, project);
  await page.reload();
  await page.getByRole('banner').first().waitFor();
});

/**
 * Drops the photos in one step. Between the events of a simulated drag, the page may change on a busy computer, and the
 * browser then sends `drop` to an element that no longer exists.
 */
async function dropPhotos(): Promise<void> {
  const files = photos.map((path) => ({ name: basename(path), bytes: [...readFileSync(path)] }));
  await page.evaluate((dropped) => {
    const dataTransfer = new DataTransfer();
    for (const { name, bytes } of dropped)
      dataTransfer.items.add(new File([new Uint8Array(bytes)], name, { type: 'image/png' }));
    const at = { bubbles: true, cancelable: true, clientX: 700, clientY: 450, dataTransfer };
    const target = document.elementFromPoint(at.clientX, at.clientY);
    const isAccepted = target?.dispatchEvent(new DragEvent('dragover', at)) === false;
    if (isAccepted) target?.dispatchEvent(new DragEvent('drop', at));
  }, files);
}
const single = async <Row>(query: string) => (await cloud.sql<Row>(query))[0];

async function boardPictures(): Promise<string[]> {
  const rows = await cloud.sql<{ nodes_json: { data: { fileName?: string } }[] }>(
    'select nodes_json from board_canvases order by created_at desc limit 1',
  );
  return rows.flatMap(({ nodes_json }) => nodes_json.flatMap(({ data }) => data.fileName ?? [])).sort();
}

async function slidePictures(): Promise<number> {
  const id = await page.evaluate(() => new URLSearchParams(location.hash.split('?')[1]).get('document') ?? '');
  const answer = await program.invoke('drawing-document:load', { documentSpace: { kind: 'personal' }, id });
  return answer.ok ? (answer.document.overlayJson.objects as unknown[]).length : 0;
}

const pageContent = () =>
  single<{ title: string; text: string }>(
    'select title, content::text as text from pages order by created_at desc limit 1',
  );

async function firstCells(): Promise<unknown[]> {
  const row = await single<{ cells: Record<string, Record<string, unknown>> }>(
    `select snapshot -> 'sheets' -> 'sheet1' -> 'cellData' as cells from api.sheets order by created_at desc limit 1`,
  );
  return [0, 1].map((line) => recordOf(row?.cells?.[line]?.[0]).v);
}

/** What the user does right after clicking the button, and what must be stored in the end. */
const PLACES: { create: string; act: () => Promise<void>; stored: () => Promise<unknown>; expected: unknown }[] = [
  { create: '새 프로젝트', act: dropPhotos, stored: boardPictures, expected: ['oak.png', 'walnut.png'] },
  { create: '새 보드', act: dropPhotos, stored: boardPictures, expected: ['oak.png', 'walnut.png'] },
  { create: '새 슬라이드', act: dropPhotos, stored: slidePictures, expected: 2 },
  {
    create: '새 페이지',
    async act() {
      await page.keyboard.type('Kitchen');
      await page.keyboard.press('Enter');
      await page.keyboard.type('Oak floor', { delay: 50 });
      await dropPhotos();
    },
    stored: pageContent,
    expected: { title: 'Kitchen', text: expect.stringMatching(/Oak floor.*asset.*asset/s) },
  },
  {
    create: '새 시트',
    async act() {
      await page.keyboard.type('Chairs');
      await page.keyboard.press('Enter');
      // The editor takes the focus during this text, which must not split a syllable.
      const typist = await createTypist(page, () => 0.7);
      await typist.send([{ text: '품명과 수량과 단가와 금액' }, 'Enter']);
    },
    stored: firstCells,
    expected: ['Chairs', '품명과 수량과 단가와 금액'],
  },
];

for (const { create, act, stored, expected } of PLACES) {
  test(`keeps what is done right after "${create}"`, async () => {
    const isFirst = create === '새 프로젝트';
    if (!isFirst) await button(page, create).first().waitFor(PATIENCE);
    await cloud.fault(SLOW_ANSWERS);
    await button(page, create).first().click();
    if (create === '새 슬라이드') await page.getByRole('menuitem').first().click();
    await act();
    await expect.poll(stored, PATIENCE).toEqual(expected);
  });
}

test('repeats a key, a click and a word on an opening board in this order', async () => {
  await cloud.fault(SLOW_ANSWERS);
  await page.evaluate(() => {
    location.hash = location.hash.replace('#/project', '#/board');
  });
  await page.keyboard.press('t');
  await page.mouse.click(700, 300);
  await page.keyboard.type('Sofa');
  await page
    .locator('[data-board-canvas] [contenteditable="true"]')
    .filter({ hasText: /^Sofa$/ })
    .waitFor(PATIENCE);
});

test('writes the title of a second page there, and not into the open page', async () => {
  const create = button(page, '새 페이지').first();
  await create.click(PATIENCE);
  await page.keyboard.type('Kitchen');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Oak floor');
  await expect.poll(pageContent, PATIENCE).toEqual({ title: 'Kitchen', text: expect.stringContaining('Oak floor') });
  await cloud.fault(SLOW_ANSWERS);
  await create.click();
  await page.keyboard.type('Bathroom', { delay: 50 });
  await page.keyboard.press('Enter');
  await page.keyboard.type('Tiles', { delay: 50 });
  await expect.poll(pageContent, PATIENCE).toEqual({ title: 'Bathroom', text: expect.stringContaining('Tiles') });
  const [first] = await cloud.sql<{ text: string }>(
    `select content::text as text from pages where title = 'Kitchen' order by created_at desc limit 1`,
  );
  expect(first?.text).toContain('"Oak floor"');
});

test('keeps what is typed into the first sheet after a start while its cells are drawn', async () => {
  const sheet = await single<{ id: string; board: string }>(
    'select id, board_id as board from api.sheets order by created_at desc limit 1',
  );
  await page.evaluate((one) => {
    location.hash = `#/sheets?id=${one?.board}&sheet=${one?.id}`;
  }, sheet);
  await page
    .locator('[data-sheet-editor] canvas')
    .first()
    .waitFor({ state: 'attached', ...PATIENCE });
  // The first cell, which a placeholder still covers.
  await page.locator('[data-sheet-editor]').click({ position: { x: 80, y: 100 } });
  await page.keyboard.type('Sofas');
  await page.keyboard.press('Tab');
  await page.keyboard.type('12');
  // After a pause, in which the editor takes over the text, the next letters belong to the same cell.
  await page.locator('[id^="__editor_"]:focus').waitFor({ state: 'attached', ...PATIENCE });
  await page.keyboard.type('%');
  await page.keyboard.press('Enter');
  const stored = () =>
    single(
      `select json_array_length(snapshot -> 'sheetOrder') as sheets, snapshot #>> '{sheets,sheet1,cellData,0,0,v}' as name,
         snapshot #>> '{sheets,sheet1,cellData,0,1,v}' as count
       from api.sheets order by created_at desc limit 1`,
    );
  await expect.poll(stored, PATIENCE).toEqual({ sheets: 1, name: 'Sofas', count: '0.12' });
});

test('starts a text on a slide page that is still being added', async () => {
  await button(page, '새 슬라이드').first().click(PATIENCE);
  await page.getByRole('menuitem').first().click();
  await page.locator('[data-slide-stage][aria-busy="false"]').waitFor(PATIENCE);
  const slowness = await page.context().newCDPSession(page);
  await slowness.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  await button(page, '쪽 추가').first().click();
  await page.keyboard.press('t');
  await page.mouse.click(600, 400);
  await page.keyboard.type('Kitchen');
  await slowness.detach();
  await page.getByRole('heading', { name: '텍스트', exact: true }).waitFor(PATIENCE);
  await page.keyboard.press('Escape');
  const written = () => cloud.sql(`select from api.drawing_pages where body::text like '%"Kitchen"%'`);
  await expect.poll(async () => (await written()).length, PATIENCE).toBe(1);
});
