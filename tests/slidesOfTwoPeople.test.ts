/** Two people open the same slides in their programs. Whoever edits first keeps the other out, and no edit is lost. */
import type { Page } from 'playwright-core';
import { beforeAll, expect, test, vi } from 'vitest';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { button, inviteToBoard, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };
/**
 * Matches only after the slides have finished loading. Input before that could be lost.
 */
const READY = '[data-slide-stage][aria-busy="false"]';

/**
 * The tests share these and run in order: the second one continues with the slides and texts that
 * the first one leaves.
 */
let cloud: LocalCloud;
let mina: Page;
let jun: Page;
let junsProgram: Program;
let slides: string;

beforeAll(async () => {
  cloud = await openCloud();
  const opened = await Promise.all([openProgram({ cloud }), openProgram({ cloud })]);
  [mina, jun] = opened.map(([, page]) => page) as [Page, Page];
  junsProgram = opened[1][0];
  for (const [index, name] of ['mina', 'jun'].entries()) {
    await signUp(opened[index]?.[0] as Program, { email: `${name}@example.com`, password: 'correct horse 1' });
  }
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '텍스트').waitFor(PATIENCE);
  await inviteToBoard(mina, jun, { account: 'jun' });
  await mina.evaluate(() => {
    location.hash = location.hash.replace('#/board', '#/project');
  });
  await button(mina, '새 슬라이드').first().click(PATIENCE);
  await mina.getByRole('menuitem', { name: '빈 슬라이드' }).click();
  await mina.locator(READY).waitFor(PATIENCE);
  // The same address opens the slides in both programs.
  slides = new URL(mina.url()).hash;
  // New slides are edited slides, so their author starts with a window that has only opened them.
  await leave(mina);
  // The other person can open the slides only after they have reached the server, so the setup
  // waits for a stored page.
  const isOnServer = async () => (await cloud.sql('select id from api.drawing_pages')).length > 0;
  await vi.waitUntil(isOnServer, PATIENCE);
  // Both have the slides open now, and neither has edited them. The first test needs this state.
  for (const page of [mina, jun]) await open(page);
});

async function open(page: Page): Promise<void> {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, slides);
  await page.locator(READY).waitFor(PATIENCE);
}

async function leave(page: Page): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/home';
  });
  // Waits until the slides are really gone, since only then can the other person be expected to
  // take over.
  await page.locator('[data-slide-stage]').waitFor({ state: 'detached', ...PATIENCE });
}

/**
 * Adds a text at the given distance from the top of the canvas. The calls use different heights
 * for texts on the same slides, because a click on an existing text could edit it instead. Escape
 * ends the text, so the next shortcut is not typed into it.
 */
async function write(page: Page, text: string, top: number): Promise<void> {
  const stage = await page.locator('[data-slide-stage]').boundingBox();
  await page.keyboard.press('t');
  await page.mouse.click((stage?.x ?? 0) + 300, (stage?.y ?? 0) + top);
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
}

/** Returns the texts of all slides on the server by title. */
async function stored(): Promise<Record<string, string[]>> {
  // The master page is left out, as it holds no text of the slides. Sorting by creation puts the
  // original before its copy.
  const rows = await cloud.sql<{ title: string; body: string }>(
    `select d.title, p.body::text as body from api.drawing_documents d join api.drawing_pages p on p.document_id = d.id
     where p.id <> 'master' order by d.created_at`,
  );
  // Picks the text values straight from the JSON. The optional space covers both ways of writing
  // it. A text with a quotation mark would be cut there, and of two rows with the same title only
  // the last would remain, so the tests use plain words and one page.
  return Object.fromEntries(
    rows.map(({ title, body }) => [title, Array.from(body.matchAll(/"text": ?"([^"]*)"/g), ([, text = '']) => text)]),
  );
}

const notice = (page: Page) => page.getByText('지금은 보기만 할 수 있어요.');

test('shows the second person who edits, and lets them edit after the first has closed the slides', async () => {
  await write(mina, 'Sofa', 200);
  await notice(jun).waitFor(PATIENCE);
  await expect.poll(async () => Object.values(await stored()), PATIENCE).toEqual([['Sofa']]);
  // Whoever edited first must not get the notice. It is checked after the edit has reached the
  // server, so a late notice would have had time to show.
  expect(await notice(mina).count()).toBe(0);
  await leave(mina);
  await notice(jun).waitFor({ state: 'detached', ...PATIENCE });
  await jun.locator(READY).waitFor(PATIENCE);
  await write(jun, 'Lamp', 300);
  await expect.poll(async () => Object.values(await stored()), PATIENCE).toEqual([['Sofa', 'Lamp']]);
  // The roles are now reversed: Jun has edited, so Mina only gets to view. The next test starts
  // from here.
  await open(mina);
  await notice(mina).waitFor(PATIENCE);
});

test('keeps the later edits in a copy if both have edited without a connection, even after a kill', async () => {
  // Jun closes and reopens the slides, which ends his turn. Afterwards both have them open again
  // without having edited.
  await leave(jun);
  await notice(mina).waitFor({ state: 'detached', ...PATIENCE });
  await open(jun);
  // With these requests refused, neither program can find out that the other one is editing, so
  // both accept the text.
  await cloud.fault({ path: '/rest/v1/rpc/rpc_markup', effect: 'refuse' });
  await write(mina, 'Oak', 400);
  await write(jun, 'Walnut', 400);
  for (const page of [mina, jun]) {
    // Both edits must be stored on their own computers before the kill. Without this wait, Jun's
    // text could be lost for a reason that is not tested here.
    await page.locator('[data-drawing-status="saved"][data-server-state="offline"]').waitFor(PATIENCE);
  }
  // The order decides who is later. Jun's program ends before the connection returns, so Mina's
  // text reaches the server first and his becomes the conflict.
  await junsProgram.kill();
  await cloud.clearFaults();
  await expect.poll(async () => Object.values(await stored()), PATIENCE).toEqual([['Sofa', 'Lamp', 'Oak']]);
  // The old profile holds the unsent text. The variable is replaced because the former page ended
  // with its program.
  [, jun] = await openProgram({ cloud, profile: junsProgram.profile });
  await open(jun);
  await jun.getByText('동시에 바뀐 내용이 있어서').waitFor(PATIENCE);
  // The first title is that of the original, even if the copy exists by now.
  const [title = ''] = Object.keys(await stored());
  // Both versions keep the shared texts and differ in the last one: Oak stays in the original,
  // Walnut goes to the copy.
  const both = { [title]: ['Sofa', 'Lamp', 'Oak'], [`${title} (충돌 사본)`]: ['Sofa', 'Lamp', 'Walnut'] };
  await expect.poll(stored, PATIENCE).toEqual(both);
});
