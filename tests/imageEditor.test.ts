/** The image editor: layers, tools, undo, and AI edits of a single layer. */
import { join } from 'node:path';
import { type PixelData, writePsdUint8Array } from 'ag-psd';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { boxWhenStill, button, dropFiles, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

const SOON = { timeout: 240_000 };
const BOARD = 'board_living';

/**
 * One program serves all tests in order. Each leaves the document or the start page as the next
 * one needs it, and the AI test assigns `program` and `page` anew after killing the program.
 */
let cloud: LocalCloud;
let program: Program;
let page: Page;

/**
 * The color has three values, and 255 is added as alpha, so each pixel is opaque.
 */
function plain(width: number, height: number, color: readonly [number, number, number]): PixelData {
  const data = new Uint8ClampedArray(width * height * 4);
  for (let at = 0; at < data.length; at += 4) data.set([...color, 255], at);
  return { width, height, data };
}

/**
 * A knot of a path has three points: the handle before it, the corner and the handle after it.
 * Here all three coincide, which makes the edges straight. The rectangle goes from (100, 220) to
 * (300, 300), so it cuts 20 rows off the top of the sofa.
 */
const SOFA_OUTLINE = [
  [100, 220],
  [300, 220],
  [300, 300],
  [100, 300],
].map((point) => ({ linked: false, points: [...point, ...point, ...point] }));

/** A sofa in a group above a wall. A painted mask hides its right half, and a vector mask hides its top. */
function livingRoom(): Buffer {
  // The layers are listed from bottom to top. The sofa covers x 100 to 300 and y 200 to 300. Its
  // painted mask shows x 100 to 200 and, with `defaultColor` 0, hides the rest. With the vector
  // mask, x 100 to 200 and y 220 to 300 remain visible.
  const file = writePsdUint8Array({
    width: 600,
    height: 400,
    imageData: plain(600, 400, [200, 190, 170]),
    children: [
      { name: '배경', left: 0, top: 0, imageData: plain(600, 400, [200, 190, 170]) },
      {
        name: '가구',
        opened: true,
        children: [
          {
            name: '소파',
            left: 100,
            top: 200,
            imageData: plain(200, 100, [90, 60, 40]),
            mask: {
              left: 100,
              top: 200,
              right: 200,
              bottom: 300,
              defaultColor: 0,
              imageData: plain(100, 100, [255, 255, 255]),
            },
            vectorMask: { paths: [{ open: false, operation: 'combine', fillRule: 'even-odd', knots: SOFA_OUTLINE }] },
          },
        ],
      },
    ],
  });
  return Buffer.from(file);
}

beforeAll(async () => {
  cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '2' });
  [program, page] = await openProgram({ cloud });
  const { userId: expectedUserId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await program.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  const board = { id: BOARD, name: 'Living', nodes: [] };
  await program.invoke('board:create', { expectedUserId, projectId: 'proj_house', board });
  // Without a board in the address, the editor shows its start page, which has the button that
  // `openFile` needs.
  await page.evaluate(() => location.assign('#/imageEditor'));
  await page.reload();
});

async function openFile(name: string, buffer: Buffer): Promise<void> {
  // The wait starts before the click and is awaited after it, so the event can neither be missed
  // nor block the click.
  const chooser = page.waitForEvent('filechooser');
  await button(page, /^파일 열기/).click(SOON);
  await (await chooser).setFiles({ name, mimeType: 'image/vnd.adobe.photoshop', buffer });
}

/** The layer names, starting with the top layer. */
const layerNames = () => page.locator('[data-layer]').allInnerTexts();

/** Returns the canvas color at a point of the document, given as fractions of its size. */
async function colorAt(x: number, y: number): Promise<string> {
  // The frame marks where the document is displayed, and the canvas has an origin of its own. The
  // point is thus computed from the frame and then converted to the canvas.
  return page.locator('[data-image-canvas]').evaluate(
    (room, [left, top]) => {
      const frame = room.querySelector(':scope > div')?.getBoundingClientRect();
      const canvas = room.querySelector('canvas');
      // An empty string equals no color, so a waiting caller tries again.
      if (!frame || !canvas) return '';
      const origin = canvas.getBoundingClientRect();
      const at = [frame.left - origin.left + frame.width * left, frame.top - origin.top + frame.height * top];
      // The bitmap has device pixels, while the boxes are measured in CSS pixels. If a frame 600
      // wide starts 50 to the right of the canvas, the fraction 0.25 is at 200, and with a ratio
      // of 2 it is column 400.
      const [column = 0, row = 0] = at.map((value) => Math.round(value * devicePixelRatio));
      // The result is text such as "200,190,170". Alpha is dropped, so a transparent pixel reads
      // "0,0,0", just like a black one.
      return [...(canvas.getContext('2d')?.getImageData(column, row, 1, 1).data ?? [])].slice(0, 3).join();
    },
    [x, y] as const,
  );
}

/**
 * Takes fractions of the document like `colorAt`. Equal points make a click, which several tools
 * below use.
 */
async function drag(from: readonly [number, number], to: readonly [number, number]): Promise<void> {
  const frame = await boxWhenStill(page.locator('[data-image-canvas] > div').first());
  const place = ([x, y]: readonly [number, number]) => [frame.x + frame.width * x, frame.y + frame.height * y] as const;
  await page.mouse.move(...place(from));
  await page.mouse.down();
  await page.mouse.move(...place(to), { steps: 6 });
  await page.mouse.up();
}

/**
 * Repeats the reading until it equals the expected value, because the editor renders some time
 * after the input.
 */
const becomes = (read: () => Promise<unknown>, expected: unknown) =>
  vi.waitFor(async () => expect(await read()).toEqual(expected), { ...SOON, interval: 100 });

const WALL = '200,190,170';

test('offers a way to continue after a damaged file', async () => {
  await openFile('broken.psd', livingRoom().subarray(0, 200));
  await page.getByText('PSD 파일이 손상됐거나').waitFor(SOON);
  // Leads back to the start page, where the next test opens its file.
  await button(page, '다른 문서 열기').click();
});

test('crops the document itself if its card is cropped on the board', async () => {
  await openFile('부엌.psd', livingRoom());
  await page.locator('[data-image-editor]').waitFor(SOON);
  const save = async () => {
    await button(page, '저장').click();
    await page.locator('[data-save-state=saved]').waitFor(SOON);
  };
  await save();
  await page.getByRole('link', { name: '보드로 돌아가기' }).click();
  // `force` clicks without first checking that nothing covers the card.
  await page.locator('.react-flow__node').click({ force: true });
  await button(page, '자르기').click();
  await page.locator('[data-image-editor]').waitFor(SOON);
  // Keeps the upper left quarter: half of 600 × 400 is 300 × 200.
  await drag([0, 0], [0.5, 0.5]);
  await page.keyboard.press('Enter');
  await save();
  const [canvas] = await cloud.sql<{ nodes_json: { data: object }[] }>(
    'select nodes_json from board_canvases where board_id = $1',
    [BOARD],
  );
  // `data` has the size of the document in pixels, and `style` that of the card on the board. Both
  // have the ratio 3 to 2, so the card is not distorted. The list has one node, so cropping
  // changed the card and added no other.
  const cropped = { style: { width: 360, height: 240 }, data: { width: 300, height: 200 } };
  expect(canvas?.nodes_json).toMatchObject([{ type: 'imageDocNode', ...cropped }]);
  await page.evaluate(() => location.assign('#/imageEditor'));
});

test('puts a large document on the board in its full size', async () => {
  // A very wide picture would show at once if the board got a reduced version instead of the full
  // 3000 pixels.
  const [width, height] = [3000, 60];
  const imageData = plain(width, height, [200, 190, 170]);
  const wide = writePsdUint8Array({ width, height, imageData, children: [{ name: '띠벽지', imageData }] });
  await openFile('띠벽지.psd', Buffer.from(wide));
  await page.locator('[data-image-editor]').waitFor(SOON);
  await button(page, '저장').click();
  await page.locator('[data-save-state=saved]').waitFor(SOON);
  // The card is found by its width. `->>` returns text, so the number is passed as text.
  const [shown] = await cloud.sql<{ id: string }>(
    `select node->'data'->>'assetId' as id from board_canvases, json_array_elements(nodes_json) as node
       where node->'data'->>'width' = $1`,
    [String(width)],
  );
  const stored = await program.invoke('asset:load', { assetId: shown?.id ?? '' });
  // Only a successful answer has `dataUrl`. Everything up to the comma is removed, and the rest is
  // the picture in base64. Without a picture the buffer is empty, and reading its metadata fails.
  const picture = Buffer.from('dataUrl' in stored ? stored.dataUrl.replace(/^.*,/, '') : '', 'base64');
  expect(await sharp(picture).metadata()).toMatchObject({ width, height });
  await page.evaluate(() => location.assign('#/imageEditor'));
});

/** Returns everything that undo restores: the layer names, the image, and the outline of the selection. */
async function undoableState(): Promise<string> {
  // Runs in the page and returns a short text, since the pixels themselves would be far too much
  // to send and compare.
  const picture = await page.locator('[data-image-canvas]').evaluate(async (room) => {
    // After two frames, all previous changes are rendered.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    const canvas = room.querySelector('canvas');
    const pixels = canvas?.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height).data;
    // The digest covers all pixels of the canvas. Its first eight bytes are enough to tell states
    // apart and keep the message of a failure readable.
    const digest = await crypto.subtle.digest('SHA-256', pixels ?? new Uint8Array());
    // The selection is drawn as SVG above the canvas and is not part of its pixels, so its paths
    // are added.
    const outlines = [...room.querySelectorAll('svg [data-dashes]')].map((path) => path.getAttribute('d'));
    return [...new Uint8Array(digest).slice(0, 8), ...outlines].join();
  });
  return `${await layerNames()} ${picture}`;
}

test('undoes and redoes every tool', async () => {
  await openFile('거실.psd', livingRoom());
  await page.locator('[data-image-editor]').waitFor(SOON);
  // The list starts at the top, the reverse of the order in the file.
  await becomes(layerNames, ['가구', '소파', '배경']);
  // The document has 600 × 400 pixels. The point (240, 240) is hidden by the painted mask, (150,
  // 240) shows the sofa, and (150, 208) is hidden by the vector mask.
  await becomes(() => colorAt(0.4, 0.6), WALL);
  await becomes(() => colorAt(0.25, 0.6), '90,60,40');
  await becomes(() => colorAt(0.25, 0.52), WALL);
  // The tools act on the selected layer, so this makes them change the wall.
  await button(page, /^배경$/).click();

  // From (360, 80) to (480, 160): plain wall, away from the sofa.
  const stroke = () => drag([0.6, 0.2], [0.8, 0.4]);
  async function press(...keys: string[]): Promise<void> {
    for (const key of keys) await page.keyboard.press(key);
  }
  // Pressing the same key again selects the next tool of its group.
  const tools: readonly (readonly [key: string, use: () => Promise<unknown>])[] = [
    ['b', stroke],
    ['e', stroke],
    ['g', () => drag([0.5, 0.9], [0.5, 0.9])],
    ['g', stroke],
    ['u', stroke],
    ['u', stroke],
    ['u', stroke],
    ['t', () => drag([0.6, 0.2], [0.6, 0.2]).then(() => press('A', 'Escape'))],
    ['m', stroke],
    ['w', () => drag([0.5, 0.1], [0.5, 0.1])],
    ['v', () => press('ArrowLeft')],
    ['v', () => press('Control+t', 'ArrowLeft', 'Enter')],
    ['c', () => stroke().then(() => press('Enter'))],
  ];
  // A tool must be a single step of undo: one Control+z leads exactly back to the state before it,
  // and redo exactly to the state after it. The second undo leaves the document as it was, so each
  // tool starts from the same state.
  for (const [key, use] of tools) {
    const before = await undoableState();
    await press(key);
    await use();
    // Waits for the first visible change before the state is recorded. The name of the key tells
    // which tool failed.
    await vi.waitFor(async () => expect(await undoableState(), key).not.toBe(before), SOON);
    const after = await undoableState();
    await press('Control+z');
    await becomes(undoableState, before);
    await press('Control+Shift+Z');
    await becomes(undoableState, after);
    await press('Control+z');
    await becomes(undoableState, before);
  }

  // On the button "Cancel", Enter must not crop the image.
  const before = await undoableState();
  await press('c');
  await stroke();
  // Tab moves the focus from the image to the button, and Enter then presses it.
  await press('Tab', 'Enter');
  await button(page, '취소').waitFor({ state: 'detached' });
  expect(await undoableState()).toBe(before);
});

test('continues the text after each control beside it', async () => {
  const size = page.getByRole('textbox', { name: '크기' });
  await page.keyboard.press('t');
  await drag([0.6, 0.2], [0.6, 0.2]);
  await page.keyboard.type('1');
  // Each entry uses a control that takes the focus from the text, by keyboard, by click or through
  // a menu. Typing afterwards must still reach the text.
  const options: readonly (() => Promise<unknown>)[] = [
    () => size.fill('60').then(() => size.press('Enter')),
    () => size.fill('50').then(() => button(page, '굵게').click()),
    () =>
      page
        .getByRole('combobox', { name: '글꼴' })
        .click()
        .then(() => page.getByRole('option').last().click()),
    () => button(page, /^글자 색/).click(),
    () =>
      page
        .getByRole('combobox', { name: '혼합 모드' })
        .click()
        .then(() => page.getByRole('option').last().click()),
    () => button(page, '화면에 맞추기').click(),
    () =>
      button(page, '레이어')
        .click()
        .then(() => page.getByRole('menuitem').first().press('Escape')),
  ];
  for (const choose of options) {
    await choose();
    // The space would press the button again, or an entry of the menu.
    await page.keyboard.type(' 2');
  }
  // Undo reverts the last control, and not the last letter.
  await button(page, '굵게').click();
  await page.keyboard.press('Control+z');
  // The layer is named after its text. The seven controls are each followed by " 2", so the name
  // is "1 2 2 2 2 2 2 2".
  await becomes(async () => (await layerNames()).includes(`1${' 2'.repeat(options.length)}`), true);
  // The size was set before the last control, so undoing that control must not touch it.
  expect(await size.inputValue()).toBe('50');
  // Ends the editing of the text first, so that Delete removes the layer and not a letter.
  for (const key of ['Escape', 'Escape', 'Delete']) await page.keyboard.press(key);
  await becomes(layerNames, ['가구', '소파', '배경']);
  await button(page, /^배경$/).click();
});

test('moves and transforms only the selected part of a layer', async () => {
  const before = await undoableState();
  // The same movement in two ways: directly with the arrow keys, and within a transform.
  for (const start of ['Shift+ArrowRight', 'Control+t']) {
    await page.keyboard.press('m');
    // Selects x 300 to 540 and y 40 to 160 of the wall.
    await drag([0.5, 0.1], [0.9, 0.4]);
    // Control+d removes the selection without an Enter, so it also has to complete the open
    // transform of the second round.
    for (const key of ['v', start, 'Shift+ArrowRight', 'Control+d']) await page.keyboard.press(key);
    // The point (303, 80) is just inside the old left edge of the selection. Once the pixels have
    // moved right, it is transparent and reads "0,0,0".
    await becomes(() => colorAt(0.505, 0.2), '0,0,0');
    // The point (3, 80) is outside the selection. If the whole layer had moved, it would be
    // transparent as well.
    expect(await colorAt(0.005, 0.2)).toBe(WALL);
    // Three steps lead back: the selection, the movement and its removal. Repeated arrow keys must
    // therefore count as one movement.
    for (let step = 0; step < 3; step += 1) await page.keyboard.press('Control+z');
    await becomes(undoableState, before);
  }
});

test('restores what moved pixels have covered when their position is corrected', async () => {
  const before = await undoableState();
  await page.keyboard.press('m');
  // Selects x 60 to 120 and y 40 to 120, which the next drag moves 360 pixels to the right.
  await drag([0.1, 0.1], [0.2, 0.3]);
  await page.keyboard.press('v');
  await drag([0.15, 0.2], [0.75, 0.2]);
  await becomes(() => colorAt(0.15, 0.2), '0,0,0');
  // Moves the same pixels down by 80. They were dropped on the wall at their first place, and that
  // part must come back.
  await drag([0.75, 0.2], [0.75, 0.4]);
  await page.keyboard.press('Shift+ArrowRight');
  await page.keyboard.press('Enter');
  // The point (423, 160) was covered after the second drag and is free again after the arrow key.
  await becomes(() => colorAt(0.705, 0.4), WALL);
  // The point (450, 60) was covered only by the first drag. A hole here would mean that the moved
  // pixels took the wall with them.
  expect(await colorAt(0.75, 0.15)).toBe(WALL);
  for (let step = 0; step < 4; step += 1) await page.keyboard.press('Control+z');
  await becomes(undoableState, before);
});

test('copies only the part of a layer that its mask shows', async () => {
  const before = await undoableState();
  await button(page, /^소파$/).click();
  await page.keyboard.press('m');
  // The selection reaches beyond the sofa on all sides, so only the masks limit what is copied.
  await drag([0.1, 0.4], [0.6, 0.8]);
  await page.keyboard.press('Control+j');
  await becomes(async () => (await layerNames()).length, 4);
  // The result is not used. The call waits for two frames, so the colors below belong to the new
  // layer.
  await undoableState();
  // The visible half has the color of the sofa. The hidden half must still show the wall, or the
  // copy would have lost the effect of the mask.
  expect([await colorAt(0.25, 0.6), await colorAt(0.4, 0.6)]).toEqual(['90,60,40', WALL]);
  for (let step = 0; step < 2; step += 1) await page.keyboard.press('Control+z');
  await becomes(undoableState, before);
  // Later tests paint on the wall, so it has to be the selected layer again.
  await button(page, /^배경$/).click();
});

test('adds a dropped image where it was dropped', async () => {
  const before = await undoableState();
  const file = join(await makeSharedFolder(), 'lamp.png');
  await sharp({ create: { width: 40, height: 40, channels: 3, background: '#3050a0' } }).toFile(file);
  const { x, y, width, height } = await boxWhenStill(page.locator('[data-image-canvas] > div').first());
  // The drop point is given in the window, and `colorAt` checks the same fractions of the
  // document. The color #3050a0 is 48, 80, 160.
  await dropFiles(page, [file], { x: x + width * 0.8, y: y + height * 0.2 });
  await becomes(() => colorAt(0.8, 0.2), '48,80,160');
  await page.keyboard.press('Control+z');
  await becomes(undoableState, before);
});

test('paints under the pointer of a mirrored image, and on only one of two pasted layers', async () => {
  const before = await undoableState();
  await button(page, '이미지').click();
  await page.getByRole('menuitem', { name: '이미지 좌우 뒤집기' }).click();
  await page.keyboard.press('b');
  // The image is mirrored, but the pointer is not: the stroke must appear at [0.7, 0.1] and not at
  // its mirrored place.
  await drag([0.6, 0.1], [0.8, 0.1]);
  await becomes(() => colorAt(0.7, 0.1), '0,0,0');

  // Select all, copy and paste twice. Three layers become five.
  for (const key of ['a', 'c', 'v', 'v']) await page.keyboard.press(`Control+${key}`);
  await becomes(async () => (await layerNames()).length, 5);
  await drag([0.1, 0.1], [0.3, 0.1]);
  await becomes(() => colorAt(0.2, 0.1), '0,0,0');
  // The new layers are below the group with the sofa.
  await button(page, '레이어 숨기기').nth(2).click();
  // `nth` counts from 0, so this hides the third layer from the top, the upper pasted one. With it
  // the stroke disappears, so the layer below has not been painted.
  await becomes(() => colorAt(0.2, 0.1), WALL);

  // Seven steps: mirroring, the first stroke, selecting all, two pastes, the second stroke and
  // hiding the layer.
  for (let step = 0; step < 7; step += 1) await page.keyboard.press('Control+z');
  await becomes(undoableState, before);
});

test('adds an AI result as a layer exactly once, even if the program is killed in the meantime', async () => {
  await page.keyboard.press('b');
  // The stroke on the right side shows later whether the mirrored state was restored.
  await drag([0.6, 0.2], [0.8, 0.2]);
  await button(page, '소파').click();
  await page.getByRole('tab', { name: 'AI 도구' }).click();
  await page.getByText('현재 레이어').click();
  await page.getByLabel('바꿀 내용').fill('파란 패브릭');
  await button(page, '편집하기').click();
  // The job has to be on the server before the program is killed, so that its result can arrive
  // after the restart.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(1), SOON);
  // The result must follow the sofa, which is on the other side afterwards.
  await button(page, '이미지').click();
  await page.getByRole('menuitem', { name: '이미지 좌우 뒤집기' }).click();
  // Waits until the working copy contains the mirrored image. Killing the program earlier would
  // test the loss of that change instead.
  await vi.waitFor(
    async () => expect(await page.locator('[data-save-state]').getAttribute('data-kept')).toBe('true'),
    SOON,
  );
  await program.kill();

  // The same profile brings back the working copy, which the start page offers as recovered work.
  [program, page] = await openProgram({ cloud, profile: program.profile });
  await page.evaluate(() => location.assign('#/imageEditor'));
  await page.reload();
  await page.getByRole('region', { name: '복구된 작업' }).getByRole('button', { name: /^거실/ }).click(SOON);
  // The new layer is named after the request and lies directly above the sofa. The exact list also
  // fails if the result was added twice.
  const expected = ['가구', '파란 패브릭', '소파', '배경'];
  await vi.waitFor(async () => expect(await layerNames()).toEqual(expected), SOON);
  // The job must be confirmed once the layer exists. An unconfirmed result could be delivered
  // again.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs where not ack')).toHaveLength(0), SOON);
  // Mirroring moves the stroke from 0.7 to 0.3.
  await vi.waitFor(async () => expect(await colorAt(0.3, 0.2)).toBe('0,0,0'), SOON);
  // The sofa was here before the mirroring. If the result had stayed at the old place, it would
  // cover the wall.
  expect(await colorAt(0.25, 0.6)).toBe(WALL);

  await button(page, '저장').click();
  await page.locator('[data-save-state=saved]').waitFor(SOON);
  // The layers must now come from the saved document, still with one result.
  await page.reload();
  await vi.waitFor(async () => expect(await layerNames()).toEqual(expected), SOON);
});

test('says when an AI result is ready after the user has left the document', async () => {
  await page.getByRole('tab', { name: 'AI 도구' }).click();
  await page.getByLabel('바꿀 내용').fill('흰 벽');
  // Otherwise, the result could arrive before the user has left.
  await cloud.fault({ path: '/api/ai/', method: 'GET', effect: 'delay', ms: 240_000 });
  await button(page, '편집하기').click();
  // The job of the previous test is counted too, hence two.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(2), SOON);
  await page.getByRole('link', { name: '보드로 돌아가기' }).click();
  await page.locator('[data-board-canvas]').waitFor();
  // The user is on the board by now. From here on the program can learn that the result is ready.
  await cloud.clearFaults();
  await page.getByText('결과가 완성됐어요.').waitFor(SOON);
  // The button of the notice leads back to the document, where the result must have been added.
  await button(page, '보기').click();
  await vi.waitFor(async () => expect(await layerNames()).toContain('흰 벽'), SOON);
});

test('sends an unedited picture once, and keeps it for the result if the user leaves during the upload', async () => {
  // Otherwise, the notice about the previous result would return after the reload.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs where not ack')).toHaveLength(0), SOON);
  // The address names the board but no document, so the test starts a new one.
  await page.evaluate((hash) => location.assign(hash), `#/imageEditor?id=${BOARD}`);
  await page.reload();
  await page.locator('#project-home-imageEditor-start-pictures').click(SOON);
  await page.getByText('내 컴퓨터', { exact: true }).click();
  const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#c8b090' } });
  const buffer = await picture.png().toBuffer();
  await page.locator('input[type=file]').setInputFiles({ name: '벽지.png', mimeType: 'image/png', buffer });
  await page.locator('[data-layer]').getByText('벽지').waitFor(SOON);
  // Holds the upload, so there is time to act while the picture is being sent.
  await cloud.fault({ path: '/api/assets/upload-session/begin', effect: 'delay', ms: 240_000 });
  await page.getByRole('tab', { name: 'AI 도구' }).click();
  await page.getByLabel('바꿀 내용').fill('초록 벽');
  await button(page, '편집하기').click();
  await page.getByText('이미지를 보내고 있어요').waitFor(SOON);
  // Leaving the tab and returning must not forget the running request. The busy button shows that
  // the picture is not offered for sending again.
  await page.getByRole('tab', { name: '레이어' }).click();
  await page.getByRole('tab', { name: 'AI 도구' }).click();
  expect(await button(page, '편집하기').getAttribute('aria-busy')).toBe('true');

  await page.getByRole('link', { name: '보드로 돌아가기' }).click();
  await page.locator('[data-board-canvas]').waitFor(SOON);
  // The upload can finish only now, after the user has left. The picture has no edits, yet it must
  // still exist when the result arrives.
  await cloud.clearFaults();
  await vi.waitFor(async () => {
    // The first notice can be that of the previous result.
    const view = button(page, '보기').last();
    // `isVisible` answers at once instead of waiting. The waiting comes from the repetition around
    // it, which looks for the notice and checks the layers again until both names are there.
    if (await view.isVisible()) await view.click();
    expect(await layerNames()).toEqual(['초록 벽', '벽지']);
  }, SOON);
});
