/** People without an account open a board through a link in a normal browser. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Browser, chromium, type Locator, type Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { makeVideo } from '../cloud/api/ai/drawing/video.ts';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import type { LocalCloud, Program } from './support/program.ts';
import {
  button,
  dropFiles,
  makeSharedFolder,
  openCloud,
  openProgram,
  openProgramFor,
  textOnBoard,
  writeOnBoard,
} from './support/screens.ts';
import { createTouchInput } from './support/touch.ts';

/**
 * One browser serves all tests. Each guest gets a separate context in it, so guests share neither
 * storage nor cookies.
 */
let browser: Browser;
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: locateBrowser() });
});
afterAll(() => browser.close());

async function dropPicture(page: Page): Promise<void> {
  const file = join(await makeSharedFolder(), 'picture.png');
  const image = sharp({ create: { width: 600, height: 400, channels: 3, background: '#c85028' } });
  // The file mode lets other users of the computer read the file, not only the one who runs the
  // test.
  await writeFile(file, await image.png().toBuffer(), { mode: 0o644 });
  await dropFiles(page, [file], { x: 900, y: 500 });
  await page.locator('[data-shown-picture] img').waitFor();
}

/** Creates a link in the share dialog. It is read from the server, because a headless window has no clipboard. */
async function createLink(page: Page, { name, mayEdit = false }: { name: string; mayEdit?: boolean }): Promise<void> {
  await button(page, '공유').click();
  await button(page, '게스트 링크 만들기').click();
  await page.getByRole('textbox', { name: '링크 이름' }).fill(name);
  if (mayEdit) await page.getByText('편집 가능', { exact: true }).click();
  await button(page, '링크 만들고 복사').click();
  // The link's own copy button appears only once the link is in the list, so the dialog isn't
  // closed too early.
  await button(page, `‘${name}’ 복사`).waitFor();
  await page.keyboard.press('Escape');
}

/** Returns the address of each link of the only board by its name. */
async function readLinks(cloud: LocalCloud, program: Program): Promise<(name: string) => string> {
  // Takes the first row without a condition, which works only as long as the test has a single
  // account and a single board.
  const [{ id: userId } = { id: '' }] = await cloud.sql<{ id: string }>('select id from auth.users');
  const [{ id: boardId } = { id: '' }] = await cloud.sql<{ id: string }>('select id from boards');
  const account = { expectedUserId: userId, expectedAccountScope: { userId, generation: 1 } };
  const state = await program.invoke('public-board-link:state', { ...account, boardId });
  if (!state.success) throw new Error(state.error);
  // Searches the state that was read above, so a link created afterwards isn't found. Call
  // readLinks after the last createLink. An unknown name gives an empty address.
  return (name) => state.canvases[0]?.links.find(({ label }) => label === name)?.url ?? '';
}

async function openAsGuest(url: string, { isOnOldPhone = false } = {}): Promise<Page> {
  const viewport = isOnOldPhone ? { width: 390, height: 700 } : { width: 1200, height: 800 };
  const context = await browser.newContext({ viewport, hasTouch: isOnOldPhone, locale: 'ko-KR' });
  // Has to be added before the page is opened, because it must run before the page's own scripts.
  // Only the function's source text is sent to the browser, so it can't use anything else from
  // this module.
  if (isOnOldPhone) await context.addInitScript(imitateOldPhone);
  const guest = await context.newPage();
  // Gathers uncaught errors and console errors from before the first navigation on, so that
  // problems during loading count too.
  const problems: string[] = [];
  guest.on('pageerror', ({ message }) => problems.push(message));
  guest.on('console', (message) => message.type() === 'error' && problems.push(message.text()));
  // The comparison happens only when the page closes, which is why each test closes its guests at
  // the end.
  guest.on('close', () => expect(problems).toEqual([]));
  await guest.goto(url);
  return guest;
}

/**
 * Waits for the element first, since its position is of use only once it is visible. An element
 * without a box gives the corner of the window.
 */
async function placeOf(element: Locator): Promise<{ x: number; y: number }> {
  await element.waitFor();
  return (await element.boundingBox()) ?? { x: 0, y: 0 };
}

/** Removes functions that phones from 2017 lack, and blocks the storage like a browser that blocks all cookies. */
function imitateOldPhone(): void {
  const missing: [object, string][] = [
    [Map, 'groupBy'],
    [Promise, 'withResolvers'],
    [Set.prototype, 'difference'],
    [Set.prototype, 'isSubsetOf'],
    [Document.prototype, 'caretPositionFromPoint'],
    [Intl, 'Segmenter'],
    [String.prototype, 'isWellFormed'],
    [URL, 'parse'],
    [URL, 'canParse'],
    [Uint8Array, 'fromBase64'],
    [Uint8Array.prototype, 'toBase64'],
  ];
  // Deleting a property that the browser doesn't have does no harm, so the list may be longer than
  // what the installed browser supports.
  for (const [owner, name] of missing) Reflect.deleteProperty(owner, name);
  // Reading the property itself fails, not just a call such as getItem. Even a check like "typeof
  // localStorage" throws, so code has to catch the error around the first access.
  const get = () => {
    throw new DOMException('The operation is insecure.', 'SecurityError');
  };
  for (const name of ['localStorage', 'sessionStorage']) Object.defineProperty(window, name, { get });
}

test('shows a board live to clients, and lets a guest edit it under a name', async () => {
  const cloud = await openCloud();
  const [program, mina] = await openProgramFor(cloud, { account: 'mina', displayName: '미나' });
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'lobby', 500, 300);
  await dropPicture(mina);
  await mina.evaluate(() => {
    // A headless window has no clipboard, so the paste is imitated. The event bubbles and can be
    // cancelled like a real one, and its text is set before it is sent.
    const paste = new ClipboardEvent('paste', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    paste.clipboardData?.setData('text/plain', 'https://lamps.example/oak');
    document.querySelector('[data-board-canvas]')?.dispatchEvent(paste);
  });
  await createLink(mina, { name: '건축주' });
  await createLink(mina, { name: '시공팀', mayEdit: true });
  const urlOf = await readLinks(cloud, program);

  // A link for viewing opens the board at once, whereas the link for editing below first asks for
  // a name.
  const client = await openAsGuest(urlOf('건축주'));
  await textOnBoard(client, 'lobby').waitFor();
  await client.locator('[data-shown-picture] img').waitFor();
  expect(await client.locator('[data-missing-picture]').count()).toBe(0);
  // Someone who may only look gets no tool for writing text.
  await button(client, '텍스트').waitFor({ state: 'detached' });
  // Set for the whole context and not for one page, because the address opens in a new window. The
  // answer comes from the test, so no request leaves the computer.
  await client.context().route('https://lamps.example/**', (route) => route.fulfill({ body: 'Oak lamp' }));
  // Listens before the double click, as the window could otherwise open before anyone waits for
  // it.
  const opened = client.waitForEvent('popup');
  const link = await placeOf(textOnBoard(client, 'lamps.example').first());
  await client.mouse.dblclick(link.x + 5, link.y + 5);
  expect((await opened).url()).toBe('https://lamps.example/oak');

  // Opened without openAsGuest, because the aborted request logs an error that would count as a
  // problem there.
  const interrupted = await browser.newPage({ locale: 'ko-KR' });
  // Blocks the script that contains the board, as a broken connection would. The page then has to
  // offer another attempt.
  await interrupted.route('**/GuestBoard-*.js', (route) => route.abort());
  await interrupted.goto(urlOf('건축주'));
  await button(interrupted, '다시 시도').waitFor();
  // With the block gone, the button alone must load the board, without a reload of the page.
  await interrupted.unrouteAll();
  await button(interrupted, '다시 시도').click();
  await textOnBoard(interrupted, 'lobby').waitFor();
  await interrupted.close();

  const guest = await openAsGuest(urlOf('시공팀'));
  await guest.getByLabel('이름').fill('준호');
  await button(guest, '보드 열기').click();
  await textOnBoard(guest, 'lobby').waitFor();
  await writeOnBoard(guest, 'stairs', 600, 650);
  // Both the owner and the client with the other link have to see the guest's text without
  // reloading.
  await Promise.all([mina, client].map((page) => textOnBoard(page, 'stairs').waitFor()));
  // Moving the mouse shows each side the other's name on the board: first the guest's to the
  // owner, then the owner's to the guest.
  await guest.mouse.move(640, 420);
  await mina.getByText('게스트 준호', { exact: true }).waitFor();
  await mina.mouse.move(640, 440);
  await guest.getByText('미나', { exact: true }).waitFor();
  // The edit has to be saved before the owner's program is killed, so that the restart shows what
  // was stored.
  await guest.getByText('저장됨').waitFor();

  // The owner sees the guest's edits after a restart, and revokes the link.
  await program.kill();
  const [, again] = await openProgram({ cloud, profile: program.profile });
  await textOnBoard(again, 'stairs').waitFor();
  await button(again, '공유').click();
  await again.getByText('지금 참여 중: 준호').waitFor();
  await button(again, '‘시공팀’ 메뉴').click();
  await again.getByRole('menuitem', { name: '링크 취소' }).click();
  await button(again, '링크 취소').click();
  // The open page of the guest learns of the revocation by itself. The client came through the
  // other link and keeps the board.
  await guest.getByText('취소된 링크예요').waitFor();
  await textOnBoard(client, 'stairs').waitFor();
  // Closing the pages triggers the check for errors that openAsGuest has set up.
  await Promise.all([client.close(), guest.close()]);
});

test('a guest sees the cells of a sheet, and its new title after it was renamed', async () => {
  const cloud = await openCloud();
  const [program, mina] = await openProgramFor(cloud, { account: 'mina', displayName: '미나' });
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '추가').click();
  await mina.getByRole('menuitem', { name: '시트' }).click();
  await button(mina, '새 시트').click();
  await mina.locator('.react-flow__node').waitFor();
  const [{ id: sheetId } = { id: '' }] = await cloud.sql<{ id: string }>('select id from api.sheets');
  // Renaming a sheet requires the lease for editing it, as deleting one does.
  await program.invoke('sheets:acquire-edit', { sheetId });
  expect(await program.invoke('sheets:rename', { sheetId, title: '견적' })).toMatchObject({ success: true });
  // Looks for the sheet's id anywhere in the stored nodes, which shows that its card has reached
  // the server.
  const hasCard = `select 1 from board_canvases where nodes_json::text like '%' || $1 || '%'`;
  await vi.waitFor(async () => expect(await cloud.sql(hasCard, [sheetId])).toHaveLength(1), { timeout: 120_000 });
  // The title was changed by a direct call and not in this window. The reload has to wait for the
  // stored card, or the board could come back without it.
  await mina.reload();
  await textOnBoard(mina, '견적').waitFor();

  await createLink(mina, { name: '건축주' });
  const urlOf = await readLinks(cloud, program);
  const client = await openAsGuest(urlOf('건축주'));
  await textOnBoard(client, '견적').waitFor();
  // The sheet has no content, so its card shows the text for an empty sheet to the guest as well.
  await textOnBoard(client, '빈 시트').waitFor();
  await client.close();
});

test('a guest deletes a text and adds a symbol on an old phone that blocks the storage', async () => {
  const cloud = await openCloud();
  const [program, mina] = await openProgramFor(cloud, { account: 'mina', displayName: '미나' });
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'lobby', 500, 300);
  await createLink(mina, { name: '시공팀', mayEdit: true });
  const urlOf = await readLinks(cloud, program);

  const guest = await openAsGuest(urlOf('시공팀'), { isOnOldPhone: true });
  // Sends touches instead of mouse events, so the page reacts as it does to fingers.
  const fingers = await createTouchInput(guest);
  await guest.getByLabel('이름').fill('준호');
  await fingers.tap(button(guest, '보드 열기'));
  const text = await placeOf(textOnBoard(guest, 'lobby'));
  // A tap just inside the text selects it, which brings up the toolbar.
  await fingers.tapAt({ x: text.x + 10, y: text.y + 10 });
  // The toolbar is wider than the phone, so the guest scrolls it.
  const toolbar = await placeOf(guest.getByRole('toolbar'));
  // It ignores touches at first, so that a double tap on the text doesn't press its buttons.
  await guest.evaluate(() => Promise.all(document.getAnimations().map(({ finished }) => finished)));
  // Drags 350 pixels to the left across a screen that is 390 pixels wide, which brings the button
  // for deleting into view.
  await fingers.drag({ x: 370, y: toolbar.y + 20 }, { x: 20, y: toolbar.y + 20 });
  await fingers.tap(button(guest, '삭제'));
  // The deletion has to reach the owner's window, not just disappear on the phone.
  await textOnBoard(mina, 'lobby').waitFor({ state: 'detached' });

  await fingers.tap(button(guest, '추가'));
  await fingers.tap(guest.getByRole('menuitem', { name: '심볼' }));
  await fingers.tap(button(guest, '승인'));
  // The symbols covered this place.
  await guest.getByRole('toolbar').waitFor({ state: 'detached' });
  // The chosen symbol is placed where the guest taps next. The tap has to wait until the panel
  // with the symbols is gone, or it would hit the panel.
  await fingers.tapAt({ x: 250, y: 400 });
  await textOnBoard(mina, '승인').waitFor();
  await guest.close();
});

test('a client plays a video that was sent from a phone', async () => {
  const cloud = await openCloud();
  const [program, mina] = await openProgramFor(cloud, { account: 'mina', displayName: '미나' });
  await button(mina, '팀 만들기').click();
  await mina.getByRole('textbox', { name: '팀 이름' }).fill('Studio');
  await button(mina, '만들기').click();
  await mina.getByRole('combobox', { name: '이름이나 이메일로 초대' }).waitFor();
  await button(mina, '닫기').click();
  // The link's name occurs more than once, and the last one belongs to the new team, so the
  // project is created there.
  await mina.getByRole('link', { name: '일반' }).last().click();
  await button(mina, '새 프로젝트').first().click();
  await createLink(mina, { name: '건축주' });
  const urlOf = await readLinks(cloud, program);

  // The video is made from a single still picture, one second long and 180 pixels high, which
  // keeps it quick to make.
  const background = sharp({ create: { width: 320, height: 180, channels: 3, background: '#c85028' } });
  const start = await background.png().toBuffer();
  const film = await makeVideo({ start, end: null, seconds: 1, resolution: 180, aspect: null, prompt: '' });
  const file = join(await makeSharedFolder(), 'walk.mp4');
  await writeFile(file, film.bytes, { mode: 0o644 });
  // At the size of a phone, the same window shows the phone's layout, which has the button for
  // photos.
  await mina.setViewportSize({ width: 390, height: 844 });
  await button(mina, '사진').click();
  // The wait starts before the click and is awaited after it, so the file dialog can't be
  // overlooked.
  const chooser = mina.waitForEvent('filechooser');
  await button(mina, '사진 보내기').click();
  await (await chooser).setFiles(file);
  await mina.getByText('파일 1개를 보냈어요.').waitFor();

  const client = await openAsGuest(urlOf('건축주'));
  await button(client, '재생').click();
  // A time above zero proves that the video really plays and isn't just shown. As long as the page
  // has no video element, the time counts as zero and the wait goes on.
  await client.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0);
  await client.close();
});
