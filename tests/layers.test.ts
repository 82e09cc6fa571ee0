/** AI edits that become layers of an image on a board. */

import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { type LayerStackSnapshot, layersOf } from '../src/shared/layers/layerStack.ts';
import type { LocalCloud, Program } from './support/program.ts';
import { signIn, signUp } from './support/program.ts';
import { boxWhenStill, button, openCloud, openProgram } from './support/screens.ts';

/**
 * Used both by expect.poll and by waitFor of Playwright, which each read a timeout in milliseconds
 * from such an object.
 */
const SOON = { timeout: 120_000 };
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };

/**
 * Set once in beforeAll and shared by the tests of this file, which run in order in the same
 * window and account. Each test therefore creates a board with its own name.
 */
let cloud: LocalCloud;
let program: Program;
let page: Page;
let userId: string;

/** A photo that a phone has stored sideways, with a red and a blue object in front of a wall. */
async function phonePhoto(wall: string): Promise<Buffer> {
  // 30 stripes at steps of 40 pixels span the 1200 pixels of the wall. Each is 18 wide, so 22
  // pixels of the wall colour stay visible beside it.
  const stripes = Array.from({ length: 30 }, (_, i) => `<rect x="${i * 40}" width="18" height="800" fill="#b8b0a4"/>`);
  // The red square covers x 250 to 370 and the blue one x 800 to 920, both at y 300 to 420. The
  // erased points and the compared pixels below depend on these places.
  const things =
    '<rect x="250" y="300" width="120" height="120" fill="#c02010"/><rect x="800" y="300" width="120" height="120" fill="#1030c0"/>';
  const room = `<svg width="1200" height="800"><rect width="1200" height="800" fill="${wall}"/>${stripes.join('')}${things}</svg>`;
  // The pixels are turned to 800 × 1200, and orientation 6 tells a reader to turn them back
  // clockwise. Code that ignores the orientation would see the room lying on its side.
  return sharp(Buffer.from(room)).removeAlpha().rotate(-90).withMetadata({ orientation: 6 }).png().toBuffer();
}

beforeAll(async () => {
  cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '0' });
  [program, page] = await openProgram({ cloud });
  ({ userId } = await signUp(program, ACCOUNT));
  // createBoard puts its boards into this project, so it has to exist before the first test.
  await program.invoke('project:create-catalog', { expectedUserId: userId, projectId: 'proj_house', name: 'House' });
});

/**
 * Returns the asset id of the untouched photo, with which the tests recognise a picture without
 * layers. The board id comes from the name, for example Lobby gives board_lobby, and storedPicture
 * builds it in the same way.
 */
async function createBoard(name: string, wall: string): Promise<string> {
  const base64Data = (await phonePhoto(wall)).toString('base64');
  const { assetId } = await program.invoke('asset:save', { expectedUserId: userId, base64Data, mimeType: 'image/png' });
  // This is the upright size, although the stored pixels are 800 wide and 1200 high.
  const data = { assetId, mimeType: 'image/png', width: 1200, height: 800 };
  const node = {
    id: 'photo',
    type: 'referenceNode',
    position: { x: 0, y: 0 },
    style: { width: 600, height: 400 },
    data,
  };
  const board = { id: `board_${name.toLowerCase()}`, name, nodes: [node] };
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_house', board });
  return assetId;
}

/**
 * Ends with the picture selected, as eraseAsLayer needs it. The page is a parameter that hides the
 * shared variable, so that a second window can be passed. The reload makes the page start afresh
 * after the board was created outside it.
 */
async function openBoard(page: Page, name: string): Promise<void> {
  await page.evaluate(() => location.assign('#/home'));
  await page.reload();
  await page.getByRole('link', { name, exact: true }).first().click();
  await page.getByRole('heading', { name: '보드', exact: true }).waitFor();
  await page.getByRole('link', { name }).first().click();
  await selectPicture(page);
}

/**
 * The boards here have a single node, so the first one is the picture. With force, Playwright
 * clicks without checking first that nothing covers the node.
 */
const selectPicture = (page: Page) => page.locator('.react-flow__node').first().click({ force: true });

/** Erases at a point of the image, given as fractions of its size. */
async function eraseAsLayer(page: Page, x: number, y: number): Promise<void> {
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '매직 지우개' }).click();
  await page.getByText('이미지 위에 레이어로 추가').click();
  const box = await boxWhenStill(page.locator('canvas').last());
  const [left, top] = [box.x + box.width * x, box.y + box.height * y];
  await page.mouse.move(left, top);
  await page.mouse.down();
  // On a picture of 1200 × 800, the point (0.22, 0.4) gives a stroke from (264, 320) over (384,
  // 360) and (384, 400) to (384, 440).
  for (const step of [1, 2, 3]) await page.mouse.move(left + box.width * 0.1, top + (box.height * 0.15 * step) / 3);
  await page.mouse.up();
  // Returns without waiting for the result, so callers poll storedPicture.
  await button(page, '지우기').click();
}

/**
 * Reads the row in the database and not the window, so a change shows up here after it has been
 * saved. A board that is not found gives undefined values and null layers, and a poll can simply
 * try again.
 */
async function storedPicture(name: string) {
  const [canvas] = await cloud.sql<{ nodes_json: { data: { assetId: string; width: number; height: number } }[] }>(
    'select nodes_json from board_canvases where board_id = $1',
    [`board_${name.toLowerCase()}`],
  );
  const [node] = canvas?.nodes_json ?? [];
  const { assetId, width, height } = node?.data ?? {};
  return { assetId, size: [width, height], layers: node ? layersOf(node) : null };
}

const idsOf = (stack: LayerStackSnapshot | null) => stack?.layers.map(({ layerId }) => layerId) ?? [];

test('adds each edit of a sideways photo as a layer, and shows the original without them', async () => {
  const photoId = await createBoard('Lobby', '#d8d0c4');
  await openBoard(page, 'Lobby');
  await eraseAsLayer(page, 0.22, 0.4);
  await expect.poll(async () => idsOf((await storedPicture('Lobby')).layers).length, SOON).toBe(1);
  await selectPicture(page);
  await eraseAsLayer(page, 0.68, 0.4);
  await expect.poll(async () => idsOf((await storedPicture('Lobby')).layers).length, SOON).toBe(2);

  const { assetId, layers } = await storedPicture('Lobby');
  expect(layers?.frame).toEqual({ width: 1200, height: 800 });
  const read = async (id: string | undefined) => {
    const loaded = await program.invoke('asset:load', { assetId: String(id) });
    // The base64 text follows the comma of the data URL. An answer without a data URL leaves an
    // empty buffer, which sharp rejects, so the test fails here.
    const bytes = Buffer.from('dataUrl' in loaded ? (loaded.dataUrl.split(',')[1] ?? '') : '', 'base64');
    // Turns both pictures upright before the comparison. Otherwise the same offset could mean
    // different places in the photo and in the merged image.
    return sharp(bytes).autoOrient().removeAlpha().raw().toBuffer();
  };
  const [composite, photo] = [await read(assetId), await read(photoId)];
  const isSame = (x: number, y: number) => {
    // Three bytes per pixel and 1200 pixels per row: (300, 350) starts at byte (350 × 1200 + 300)
    // × 3 = 1,260,900.
    const at = (y * 1200 + x) * 3;
    return composite.subarray(at, at + 3).equals(photo.subarray(at, at + 3));
  };
  // Two corners and a point between the objects lie outside both strokes and must equal the photo
  // byte for byte. The next two points lie inside the red and the blue square.
  expect([isSame(20, 20), isSame(600, 400), isSame(1180, 780)]).toEqual([true, true, true]);
  expect([isSame(300, 350), isSame(860, 350)]).toEqual([false, false]);

  await selectPicture(page);
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '레이어', exact: true }).click();
  // This reverts the change that is still being saved, not the newest layer.
  await button(page, '레이어 숨기기').first().click();
  await button(page, '실행 취소').click();
  await expect.poll(() => button(page, '레이어 숨기기').count(), SOON).toBe(2);
  // The first button is clicked twice, because a hidden layer no longer counts among the buttons
  // for hiding. The next layer then comes first.
  for (const _ of [1, 2]) await button(page, '레이어 숨기기').first().click();
  // With no layer visible, the node must point to the photo itself again and not to a merged copy
  // that looks the same.
  await expect.poll(async () => (await storedPicture('Lobby')).assetId, SOON).toBe(photoId);
  await page.keyboard.press('Escape');
  await button(page, '실행 취소').click();
  await expect.poll(async () => (await storedPicture('Lobby')).assetId, SOON).not.toBe(photoId);

  await selectPicture(page);
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '레이어', exact: true }).click();
  // One undo reverts both changes, unless the computer was so slow that they were saved separately.
  await button(page, '레이어 숨기기').first().waitFor();
  // May be 1 or 2, as the undo brings back one or both layers. The count does not wait by itself,
  // which is why the first button is awaited before.
  const visible = await button(page, '레이어 숨기기').count();
  for (let layer = 0; layer < visible; layer += 1) await button(page, '레이어 숨기기').first().click();
  // Closing the board waits until the merged image is saved.
  await button(page, /닫기.*Lobby|Lobby.*닫기/).click();
  await expect.poll(async () => (await storedPicture('Lobby')).assetId, SOON).toBe(photoId);
});

test('keeps the crop of an image whose AI edit finishes later', async () => {
  await createBoard('Hall', '#d0c4d8');
  await openBoard(page, 'Hall');
  // Holds back the answers about the edit for longer than the crop needs, so that the result
  // arrives after the size has changed.
  await cloud.fault({ path: '/api/ai/', method: 'GET', effect: 'delay', ms: 240_000 });
  await eraseAsLayer(page, 0.22, 0.4);
  // The row of the job shows that the edit has started before the picture is cropped.
  await expect.poll(() => cloud.sql("select id from jobs where board_id = 'board_hall'"), SOON).toHaveLength(1);
  await selectPicture(page);
  await button(page, '자르기').click();
  await button(page, /^남길 영역/).press('Shift+ArrowLeft');
  await button(page, '자르기').last().click();
  const cropped = async () => (await storedPicture('Hall')).size;
  // The key press narrows the area by 12 pixels: 1200 − 12 = 1188. The height stays.
  await expect.poll(cropped, SOON).toEqual([1188, 800]);
  await cloud.clearFaults();
  // The notice shows that the late result has been dealt with. Checking the size before it would
  // prove nothing.
  await page.getByText('편집이 끝나기 전에 이미지를 자르거나 바꿔서').waitFor(SOON);
  expect(await cropped()).toEqual([1188, 800]);
});

test('merges the layers when two computers add the first one to an image at the same time', async () => {
  const photoId = await createBoard('Kitchen', '#c4d8d0');
  const [other, otherPage] = await openProgram({ cloud });
  await signIn(other, ACCOUNT);
  await Promise.all([openBoard(page, 'Kitchen'), openBoard(otherPage, 'Kitchen')]);
  // Both windows have the board open without layers and start together, so neither edit can build
  // on the layer of the other.
  await Promise.all([eraseAsLayer(page, 0.22, 0.4), eraseAsLayer(otherPage, 0.68, 0.4)]);
  await expect.poll(async () => idsOf((await storedPicture('Kitchen')).layers).length, SOON).toBe(2);
  const stacks = await cloud.sql<{ id: string; layers: object[] }>(
    'select id, layers from api.layer_stacks where source_asset_id = $1',
    [photoId],
  );
  // One stack with two layers must remain for the photo, and it must be the one that the node
  // refers to. A second stack would add a row here.
  expect(stacks.map(({ id, layers }) => [id, layers.length])).toEqual([
    [(await storedPicture('Kitchen')).layers?.stackId, 2],
  ]);
});
