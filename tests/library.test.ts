/**
 * Two windows of one program: an item that is saved from one board is dragged from the library window to another board,
 * which a colleague also has open. The library survives a kill, works offline, and belongs to one account.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { makeModel } from '../cloud/api/ai/drawing/model.ts';
import { makeVideo } from '../cloud/api/ai/drawing/video.ts';
import { type LocalCloud, signIn, signUp } from './support/program.ts';
import {
  button,
  dragToBoard,
  dropFiles,
  makeSharedFolder,
  openCloud,
  openProgram,
  shareBoard,
  signOut,
  writeOnBoard,
} from './support/screens.ts';

const PASSWORD = 'correct horse 1';
const PATIENCE = { timeout: 240_000 };
/**
 * A single empty page of 800 × 400 points, enough for a card on the board and for the import as a
 * slide.
 */
const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 800 400]>>endobj
trailer<</Root 1 0 R>>
%%EOF`;

let cloud: LocalCloud;
/**
 * Holds the files that the first test writes and then drops on a board.
 */
let folder: string;
beforeAll(async () => {
  folder = await makeSharedFolder();
  cloud = await openCloud();
});

/**
 * Items are named after their files without the extension, so 참나무.jpg is found as 참나무.
 */
const item = (library: Page, name: string) => button(library, name);
/**
 * The second test has a local array of the same name, and therefore writes out this selector.
 */
const nodes = (page: Page) => page.locator('.react-flow__node');

/**
 * Returns when the canvas is there, since callers go on to drop files on it or share it.
 */
async function newProject(page: Page): Promise<void> {
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
}

test('adds a library item to another board, where other users see it too', async () => {
  const [oak, plan] = [join(folder, '참나무.jpg'), join(folder, '평면도.pdf')];
  // sharp chooses JPEG from the extension of the path.
  await sharp({ create: { width: 1200, height: 800, channels: 3, background: '#a9794b' } }).toFile(oak);
  await writeFile(plan, PDF);

  const [first, kitchen] = await openProgram({ cloud });
  await signUp(first, { email: 'mina@example.com', password: PASSWORD });
  await newProject(kitchen);
  await dropFiles(kitchen, [oak, plan], { x: 700, y: 420 });
  // Control+A selects the nodes that exist at that moment, so both files must have arrived first.
  await expect.poll(() => nodes(kitchen).count(), PATIENCE).toBe(2);
  await kitchen.keyboard.press('Control+a');
  await button(kitchen, '라이브러리에 담기').click();
  await kitchen.getByText('2개를 라이브러리에 담았어요.').waitFor();
  // Saving the same nodes again must add nothing, and is answered with another notice.
  await button(kitchen, '라이브러리에 담기').click();
  await kitchen.getByText('이미 라이브러리에 있어요.').waitFor();
  // Killed without a chance to save on exit. What the next start of this profile shows must have
  // been on the disk by now.
  await first.kill();

  // The first program takes over the profile of the killed one and needs no sign-in. The second
  // has a profile of its own and belongs to the colleague.
  const [[second, board], [colleague, shared]] = await Promise.all([
    openProgram({ cloud, profile: first.profile }),
    openProgram({ cloud }),
  ]);
  await signUp(colleague, { email: 'jun@example.com', password: PASSWORD });
  await board.evaluate(() => {
    location.hash = '#/home';
  });
  await newProject(board);
  await shareBoard(board, shared, { account: 'jun' });

  await button(board, '라이브러리').click();
  await board.getByRole('menuitem', { name: /^내 라이브러리/ }).click();
  const library = await second.page('library');
  // Wait inside the page, because the notice disappears after a moment.
  await Promise.all([
    library.waitForFunction(() => document.body.textContent.includes('1개를 보드에 놓았어요.'), null, PATIENCE),
    item(library, '참나무').dblclick(),
  ]);
  // The other way to place an item: select it and press the button. With the double click before,
  // the empty board gets two nodes.
  await item(library, '평면도').click();
  await button(library, '보드에 놓기').click();
  await expect.poll(() => nodes(board).count(), PATIENCE).toBe(2);
  await expect.poll(() => nodes(shared).count(), PATIENCE).toBe(2);
  await board.getByText('평면도.pdf').waitFor();
  await item(library, '평면도').click({ button: 'right' });
  await library.getByRole('menuitem', { name: '슬라이드로 만들기' }).click();
  await library.getByRole('dialog').getByRole('menuitem').first().click();
  const slides = await second.page('slideDocument');
  await button(slides, '1쪽 가져오기').click(PATIENCE);
  await slides.waitForFunction(() => location.hash.includes('document=drawing_'), null, PATIENCE);
  // A disabled undo button means that the new document has no step to revert yet. When it becomes
  // enabled below, the drop must have caused it.
  await expect.poll(() => button(slides, '실행 취소').isDisabled(), PATIENCE).toBe(true);
  // The last argument aims the drop at the stage of the slide instead of the board.
  await dragToBoard(item(library, '참나무'), slides, { clientX: 500, clientY: 400 }, '[data-slide-stage]');
  await expect.poll(() => button(slides, '실행 취소').isEnabled(), PATIENCE).toBe(true);
  await slides.close();
  // The colleague gets copies of the files.
  await shared.bringToFront();
  await shared.locator('[data-board-canvas]').focus();
  await shared.keyboard.press('Control+a');
  await button(shared, '라이브러리에 담기').click();
  await shared.getByText('2개를 라이브러리에 담았어요.').waitFor();

  // Offline, for example on a train.
  await cloud.fault({ path: '/', effect: 'refuse', times: 10_000 });
  // Requests are refused now, so the picture has to come from the files on this computer.
  await dragToBoard(item(library, '참나무'), board, { clientX: 700, clientY: 750 });
  await expect.poll(() => nodes(board).count(), PATIENCE).toBe(3);
  await cloud.clearFaults();
  // The third node reaches the colleague only after the faults are cleared, which shows that the
  // offline change was kept and sent later.
  await expect.poll(() => nodes(shared).count(), PATIENCE).toBe(3);

  await item(library, '참나무').press('Delete');
  // After a deletion the focus must move to the neighbour, so that the keyboard can go on from
  // there.
  await item(library, '평면도').and(library.locator(':focus')).waitFor();
  await button(library, '되돌리기').click();
  // Right after a deletion, the key is ignored.
  await pause(300);
  // The oak was restored, so this leaves one item in the library. The last check of this test
  // counts on it.
  await item(library, '평면도').press('Delete');
  // The item is deleted when the undo notice has expired. The notice stays while the pointer is over it, so move the
  // pointer away.
  await library.mouse.move(20, 20);
  await expect.poll(() => item(library, '평면도').count(), PATIENCE).toBe(0);

  // The next account on this computer must not see any of it, and the library window closes at the sign-out.
  const clipboard = () => board.evaluate(() => navigator.clipboard.readText());
  // The browser lets a page read the clipboard only while its document has the focus.
  await board.bringToFront();
  await board.locator('[data-board-canvas]').focus();
  await writeOnBoard(board, '비밀', 900, 250);
  await board.keyboard.press('Control+a');
  await board.keyboard.press('Control+c');
  // Proves that the copy worked. Without this, the check after the sign-out could pass although
  // nothing had ever been copied.
  expect(await clipboard()).toContain('비밀');
  // Registered before the sign-out, because the window may close during it and the event would be
  // missed.
  const closed = library.waitForEvent('close');
  await signOut(second);
  await closed;
  expect(await clipboard()).toBe('');
  await signIn(second, { email: 'jun@example.com', password: PASSWORD });
  // This account saved two items on the other computer, yet it has none here: a library stays in
  // the profile where it was filled.
  expect(await second.invoke('library:item-counts')).toMatchObject({ itemCount: 0 });
  await button(board, '새 프로젝트').first().waitFor();
  await signOut(second);
  await signIn(second, { email: 'mina@example.com', password: PASSWORD });
  // Signing in with another account in between must not have removed the item that was left.
  expect(await second.invoke('library:item-counts')).toMatchObject({ itemCount: 1 });
});

test('saves videos and 3D models of a board, also for a colleague who sees them on a shared board', async () => {
  const photo = await sharp({ create: { width: 320, height: 180, channels: 3, background: '#a9794b' } })
    .png()
    .toBuffer();
  // The model is built from raw pixels with four bytes each, so 320 × 180 pixels give 230,400
  // bytes.
  const { data, info } = await sharp(photo).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  const camera = { seconds: 1, resolution: 180, aspect: null, prompt: 'static' };
  const video = await makeVideo({ start: photo, end: null, ...camera });
  const { model } = await makeModel({ pixels: data, width: info.width, height: info.height });

  const [owner, board] = await openProgram({ cloud });
  const { userId: expectedUserId } = await signUp(owner, { email: 'hana@example.com', password: PASSWORD });
  async function store(bytes: Uint8Array, mimeType: string): Promise<string> {
    const base64Data = Buffer.from(bytes).toString('base64');
    const request = { expectedUserId, base64Data, mimeType, includeRemoteMetadata: true };
    return String((await owner.invoke('asset:save', request)).assetId);
  }
  const thumbnailAssetId = await store(photo, 'image/png');
  // The video must come first, since the nodes below take their type from the index.
  const assetIds = [await store(video.bytes, video.mime), await store(model.bytes, model.mime)];
  const nodes = assetIds.map((assetId, index) => ({
    id: `media_${index}`,
    type: 'mediaNode',
    position: { x: index * 400, y: 0 },
    style: { width: 320, height: 180 },
    data: {
      isGhost: false,
      assetId,
      thumbnailAssetId,
      width: 320,
      height: 180,
      ...(index === 0 ? { mimeType: video.mime, assetType: 'video' } : { mimeType: model.mime, assetType: 'model_3d' }),
    },
  }));
  await owner.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_media', name: 'House' });
  const record = { id: 'board_media', name: '보드 1', nodes };
  await owner.invoke('board:create', { expectedUserId, projectId: 'proj_media', board: record });
  // The board was created through invoke and not in this window, so the page is loaded again
  // before it opens the board.
  await board.reload();
  await board.evaluate(() => location.assign('#/board?id=board_media'));
  await board.locator('[data-board-canvas]').waitFor();
  const [colleague, shared] = await openProgram({ cloud });
  await signUp(colleague, { email: 'yuna@example.com', password: PASSWORD });
  await shareBoard(board, shared, { account: 'yuna' });

  // The same steps run for both accounts. The colleague never had the files locally and can get
  // them only through the shared board.
  for (const [program, page] of [
    [owner, board],
    [colleague, shared],
  ] as const) {
    await page.bringToFront();
    await expect.poll(() => page.locator('.react-flow__node').count(), PATIENCE).toBe(2);
    await page.locator('[data-board-canvas]').focus();
    await page.keyboard.press('Control+a');
    await button(page, '라이브러리에 담기').click();
    await page.getByText('2개를 라이브러리에 담았어요.').waitFor();
    const { items } = await program.invoke('library:get-all');
    // Sorted, so that the test does not depend on the order in which the library returns its
    // items.
    expect(items.map(({ assetType, fileExt }) => `${assetType} ${fileExt}`).sort()).toEqual([
      'model_3d .glb',
      'video .mp4',
    ]);
    for (const { assetId, fileExt } of items) {
      const read = await program.invoke('library:read-asset', { assetId, fileExt });
      // The size must be that of the whole video or model. A library that had kept just the
      // thumbnail would fail here.
      expect(read).toMatchObject({ success: true, size: (fileExt === '.glb' ? model : video).bytes.length });
    }
  }
});
