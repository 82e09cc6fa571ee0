/** Adds wooden planks to the floor in a photo of a room. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { collectAssetIdsDeep } from '../src/shared/board/assets/boardAssetIdCollector.ts';
import { layersOf } from '../src/shared/layers/layerStack.ts';
import type { Program } from './support/program.ts';
import { boxWhenStill, button, openCloud, openProgram, openProgramFor } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };
/**
 * The size of the drawn photo. It also scales the clicks in selectFloor and is spread into the
 * data of the node in the second test.
 */
const SIZE = { width: 900, height: 600 };
/** The corners of the floor, in pixels of the photo. */
const FLOOR = [
  [2, 598],
  [270, 420],
  [630, 420],
  [898, 598],
] as const;

/** A front view of a room with a dark floor, on which a white post stands. */
function photograph(): Promise<Buffer> {
  // The lines start at (450, 300), the point where the edges of the floor and the ceiling would
  // also meet. This gives the photo one clear vanishing point. They end at x 0 to 896 on the lower
  // edge.
  const boards = Array.from(
    { length: 9 },
    (_, i) => `<path d="M450 300 L${i * 112} 600" stroke="#3a1c12" stroke-width="2"/>`,
  );
  // The post covers x 500 to 512 and y 250 to 500. The floor begins at y 420, so the foot of the
  // post stands inside the selected area.
  const room = `<svg width="900" height="600">
    <rect width="900" height="600" fill="#8fa58a"/><path d="M0 600 L270 420 H630 L900 600 Z" fill="#6b3a28"/>
    <path d="M0 0 L270 180 H630 L900 0 M270 180 V420 M630 180 V420 M0 600 L270 420 H630 L900 600" stroke="#333" fill="none" stroke-width="3"/>
    <clipPath id="floor"><path d="M0 600 L270 420 H630 L900 600 Z"/></clipPath><g clip-path="url(#floor)">${boards.join('')}</g>
    <rect x="500" y="250" width="12" height="250" fill="#f4f4f4"/></svg>`;
  // Without alpha, a pixel has three bytes, as in the saved result. The comparison of bytes in the
  // first test needs the same layout.
  return sharp(Buffer.from(room)).removeAlpha().png().toBuffer();
}

/**
 * Also runs after the restart with the same bytes, where the tool has to recognise the photo and
 * bring back the earlier work.
 */
async function openPhotograph(page: Page, photo: Buffer): Promise<void> {
  await page.evaluate(() => location.assign('#/ai/materialVisualizer'));
  await button(page, '이미지 선택').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  await page.locator('input[type=file]').setInputFiles({ name: 'room.png', mimeType: 'image/png', buffer: photo });
  await page.getByRole('heading', { name: '바꿀 면' }).waitFor(PATIENCE);
}

/**
 * Needs a loaded photo. Draws a polygon around the floor, and then takes the furniture out of it,
 * which here is the post.
 */
async function selectFloor(page: Page): Promise<void> {
  await button(page, '다각형').click();
  const picture = await boxWhenStill(page.getByLabel('선택 영역'));
  // Converts pixels of the photo to places on the screen: the corner (270, 420) lies at 0.3 of the
  // width and 0.7 of the height. The outer corners are 2 pixels inside the photo, so that the
  // clicks still hit it.
  for (const [x, y] of FLOOR) {
    await page.mouse.click(
      picture.x + (x / SIZE.width) * picture.width,
      picture.y + (y / SIZE.height) * picture.height,
    );
  }
  // Closes the polygon. The four clicks alone only set its corners.
  await page.keyboard.press('Enter');
  await button(page, '가구 제외').click();
  await vi.waitFor(async () => expect(await button(page, '가구 제외').isEnabled()).toBe(true), PATIENCE);
}

async function chooseOak(page: Page): Promise<void> {
  await button(page, '자재 선택').click();
  await page.getByLabel('자재 검색').fill('오크 내추럴 마루');
  await page.getByRole('dialog').getByRole('button', { name: '오크 내추럴 마루' }).first().click(PATIENCE);
}

/**
 * Saves and then reads the image file from the disk, so the test checks what was stored and not
 * the preview.
 */
async function resultOf(program: Program, page: Page) {
  await button(page, '저장').click();
  await button(page, '다운로드').waitFor(PATIENCE);
  const entries = await program.invoke('history:query', { type: 'MATERIAL_VISUALIZER' });
  const [entry] = Array.isArray(entries) ? entries : [];
  // The material and the selection must be stored in fields that are searched for asset ids.
  const saved = await program.invoke('history:get-by-id', { id: entry?.id ?? '' });
  expect(collectAssetIdsDeep(saved?.options, new Set())).toBe(2);
  const file = await readFile(join(program.userData, 'assets', 'images', `${entry?.resultAssetId}.png`));
  const { data, info } = await sharp(file).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  // Returns red, green and blue of a pixel. At a width of 900, (506, 470) starts at byte (470 ×
  // 900 + 506) × 3 = 1,270,518.
  const at = (x: number, y: number) => [...data.subarray((y * info.width + x) * 3, (y * info.width + x) * 3 + 3)];
  return { at, data };
}

test('covers only the floor with planks, and restores the selection and perspective after a restart', async () => {
  const cloud = await openCloud();
  const [first, page] = await openProgramFor(cloud, { account: 'mina', displayName: 'Mina' });
  const photo = await photograph();
  await openPhotograph(page, photo);
  await selectFloor(page);
  await chooseOak(page);
  await page.getByText('자재 한 장: 600 × 133 mm').waitFor();
  // Enter applies the width, but must not save the image.
  await page.getByLabel(/너비$/).press('Enter');
  // A running save would mark the button as busy.
  expect(await button(page, '저장').getAttribute('aria-busy')).toBeNull();
  await page.getByText('원근', { exact: true }).click();
  await page.locator('[data-material-processing-area="mask"] path').waitFor();
  // One key press is enough to turn the detected perspective into one set by hand. The text
  // awaited next says so, and must appear again after the restart.
  await page.getByRole('button', { name: '소실점' }).press('ArrowUp');
  await page.getByText('직접 맞춘 원근이에요', { exact: false }).waitFor();

  const { at, data } = await resultOf(first, page);
  const before = await sharp(photo).raw().toBuffer();
  // The area above the floor and the foot of the post must not change.
  const wall = 415 * SIZE.width * 3;
  // Compares the first 415 rows, which are 1,120,500 bytes. The 5 rows above the floor at y 420
  // are left out, as the edge may blend there.
  expect(data.subarray(0, wall).equals(before.subarray(0, wall))).toBe(true);
  // This point is on the post but inside the polygon. It keeps its value 244 only if the furniture
  // was really excluded.
  expect(at(506, 470)).toEqual([244, 244, 244]);
  // The floor has a red value of 107 and its lines have 58, so more than 130 can only come from
  // the planks. The column is the message, to show which point failed.
  for (const x of [200, 420, 700]) expect(at(x, 560)[0], String(x)).toBeGreaterThan(130);

  await button(page, '설정으로 돌아가기').click();
  const rotation = page.getByRole('slider', { name: '방향' });
  await rotation.press('ArrowRight');
  await expect.poll(() => rotation.getAttribute('aria-valuenow')).toBe('91');
  // Looking at a result keeps the work on the page. Taking over its settings can be undone.
  await page.getByRole('button', { name: /: 보기$/ }).click();
  await button(page, '설정으로 돌아가기').click();
  expect(await rotation.getAttribute('aria-valuenow')).toBe('91');
  await page.getByRole('button', { name: /: 보기$/ }).click();
  await button(page, '설정 편집').click();
  // The result was saved at 90, before the slider moved to 91. Taking over its settings goes back
  // to 90, and the undo returns to 91.
  await expect.poll(() => rotation.getAttribute('aria-valuenow'), PATIENCE).toBe('90');
  await page.keyboard.press('Control+z');
  await expect.poll(() => rotation.getAttribute('aria-valuenow'), PATIENCE).toBe('91');
  await first.kill();

  const [, again] = await openProgram({ cloud, profile: first.profile });
  await openPhotograph(again, photo);
  // Neither selectFloor nor chooseOak runs after the restart, so the material and the button that
  // can save must come from the stored work.
  await again.getByText('오크 내추럴 마루').first().waitFor(PATIENCE);
  await vi.waitFor(async () => expect(await button(again, '저장').isEnabled()).toBe(true), PATIENCE);
  await again.getByText('원근', { exact: true }).click();
  await again.getByText('직접 맞춘 원근이에요', { exact: false }).waitFor();
});

test('keeps the selections of a photo that is rotated on its board, and replaces its layer when it is saved again', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgramFor(cloud, { account: 'jun', displayName: 'Jun' });
  const { user } = await program.invoke('auth:get-session');
  const expectedUserId = String(user?.id);
  const base64Data = (await photograph()).toString('base64');
  const { assetId } = await program.invoke('asset:save', { expectedUserId, base64Data, mimeType: 'image/png' });
  const place = { position: { x: 0, y: 0 }, style: { width: 600, height: 400 } };
  const photo = { id: 'photo', type: 'referenceNode', ...place, data: { assetId, mimeType: 'image/png', ...SIZE } };
  await program.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  const board = { id: 'board_hall', name: 'Hall', nodes: [photo] };
  await program.invoke('board:create', { expectedUserId, projectId: 'proj_house', board });
  await page.evaluate(() => location.assign('#/home'));
  await page.reload();
  await page.getByRole('link', { name: 'Hall', exact: true }).first().click();
  await page.getByRole('link', { name: 'Hall' }).first().click();
  await page.locator('.react-flow__node').first().click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '자재 시뮬레이션' }).click();
  // This click waits until the tool has loaded, for which the click in selectFloor has no long
  // timeout.
  await button(page, '다각형').click(PATIENCE);
  await selectFloor(page);
  // Keeps the address of the tool as it was opened from the board, so that the test can return to
  // the same picture after rotating it.
  const tool = page.url();

  await page.goBack();
  await page.locator('.react-flow__node').first().click({ force: true });
  await button(page, '오른쪽으로 90° 회전').click();
  await page.evaluate((address) => location.assign(address), tool);
  // Nothing is selected again after the rotation, so the button depends on the selection that was
  // kept.
  await vi.waitFor(async () => expect(await button(page, '가구 제외').isEnabled()).toBe(true), PATIENCE);

  await chooseOak(page);
  await page.getByText('레이어', { exact: true }).click();
  await button(page, '저장').click();
  const results = () => program.invoke('history:query', { type: 'MATERIAL_VISUALIZER' });
  // The pattern is an array with one element, so exactly one entry must exist, and it must belong
  // to the node on the board.
  await expect.poll(results, PATIENCE).toMatchObject([{ sourceNodeId: 'photo', status: 'success' }]);

  // The next layer replaces this one. Otherwise, the picture would still show materials that were removed since.
  await button(page, '설정으로 돌아가기').click(PATIENCE);
  // Moves the slider to its lowest value, so that the second layer is made with another direction.
  await page.getByRole('slider', { name: '방향' }).press('Home');
  await button(page, '저장').click(PATIENCE);
  const visibleLayers = async () => {
    const [canvas] = await cloud.sql<{ nodes_json: { data: object }[] }>(
      "select nodes_json from board_canvases where board_id = 'board_hall'",
    );
    const stack = layersOf({ data: { ...canvas?.nodes_json[0]?.data } });
    return stack?.layers.map(({ layerId }) => stack.view.visibleLayerIds.includes(layerId));
  };
  // The older layer stays in the stack but is hidden, and the newer one is shown.
  await expect.poll(visibleLayers, PATIENCE).toEqual([false, true]);
});
