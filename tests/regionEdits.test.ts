/** Editing parts of an image on the page for region edits. */
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { layersOf } from '../src/shared/layers/layerStack.ts';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { boxWhenStill, button, openCloud, openProgram } from './support/screens.ts';
import { seededRandom } from './support/seededRandom.ts';

/**
 * For whatever has to wait for an AI job, for saving or for a page that is loading. The checks go
 * on as soon as the condition holds, so the long limit costs time only on failure.
 */
const SOON = { timeout: 120_000 };
/**
 * The size of the photo when it is upright. The positions of all pixel checks below refer to it.
 */
const [WIDTH, HEIGHT] = [900, 600];

/**
 * A photo that a phone has stored sideways. The wall needs many shades, because a uniform color would count as a tint.
 */
function phonePhoto(): Promise<Buffer> {
  // The fixed seed gives the same pixels in each test.
  const chance = seededRandom('hall');
  const pixels = Buffer.alloc(WIDTH * HEIGHT * 3);
  // `at` counts bytes, three for each pixel. Byte 2703 is pixel 901, which is x = 1 and y = 1.
  for (let at = 0; at < pixels.length; at += 3) {
    const [x, y] = [(at / 3) % WIDTH, Math.floor(at / 3 / WIDTH)];
    const light = 120 + 60 * Math.sin(x / 90) * Math.cos(y / 70) + (x > 400 && x < 500 ? 40 : 0) + chance() * 24;
    // Red is 12 above green everywhere. The checks of the edited areas ask for a difference of
    // more than 20 in either direction, so the unedited wall passes neither of them.
    pixels.set([light + 12, light, light - 14], at);
  }
  const photo = sharp(pixels, { raw: { width: WIDTH, height: HEIGHT, channels: 3 } });
  // The pixels are stored turned to the left, 600 wide and 900 high. Orientation 6 tells readers
  // to turn them to the right again, which gives 900 by 600.
  return photo.rotate(-90).withMetadata({ orientation: 6 }).png().toBuffer();
}

async function openPhoto(): Promise<{ cloud: LocalCloud; program: Program; page: Page; assetId: string }> {
  const cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '0' });
  const [program, page] = await openProgram({ cloud });
  const { userId: expectedUserId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  const base64Data = (await phonePhoto()).toString('base64');
  const saved = await program.invoke('asset:save', { expectedUserId, base64Data, mimeType: 'image/png' });
  // The board gets the upright size, not the one in which the pixels are stored.
  const data = { assetId: saved.assetId, mimeType: 'image/png', width: WIDTH, height: HEIGHT };
  const place = { position: { x: 0, y: 0 }, style: { width: 600, height: 400 } };
  const board = { id: 'board_hall', name: 'Hall', nodes: [{ id: 'photo', type: 'referenceNode', ...place, data }] };
  await program.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  await program.invoke('board:create', { expectedUserId, projectId: 'proj_house', board });
  await page.evaluate(() => location.assign('#/home'));
  // The board was created through the program and not on the page. Changing the hash does not load
  // the page again, so the reload is what makes it read the new board.
  await page.reload();
  await page.getByRole('link', { name: 'Hall', exact: true }).first().click();
  await page.getByRole('link', { name: 'Hall' }).first().click();
  // `force` skips the checks that Playwright makes before a click, such as whether something
  // covers the node.
  await page.locator('.react-flow__node').first().click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '영역 편집' }).click();
  return { cloud, program, page, assetId: saved.assetId };
}

/**
 * Draws a vertical stroke and sends the request for it. `x` is a share of the width: 0.25 is pixel
 * 225 of the photo, and the stroke runs from 40% to 60% of the height, so from 240 to 360.
 */
async function startEdit(page: Page, x: number, request: string): Promise<void> {
  // The mouse moves to fixed coordinates, which would miss the image if the layout were still
  // shifting.
  const box = await boxWhenStill(page.getByLabel('선택 영역'));
  const top = box.y + box.height * 0.4;
  await page.mouse.move(box.x + box.width * x, top);
  await page.mouse.down();
  await page.mouse.move(box.x + box.width * x, top + box.height * 0.2, { steps: 5 });
  await page.mouse.up();
  await page.getByLabel('요청: 영역 1').fill(request);
  // Several buttons can have this name. The last one starts the edit.
  await button(page, '영역 편집').last().click();
}

test('changes only the selected areas of a sideways photo in two edits, and hides both again', async () => {
  const { cloud, program, page, assetId } = await openPhoto();
  const editAt = async (x: number, request: string) => {
    await startEdit(page, x, request);
    // The button appears with the result. Clicking it makes the next edit build on this one.
    await button(page, '계속 편집').click(SOON);
  };
  await editAt(0.25, '초록색 벽');
  await editAt(0.75, '빨간색 벽');

  const stored = async () => {
    const [canvas] = await cloud.sql<{ nodes_json: { data: { assetId: string } }[] }>(
      "select nodes_json from board_canvases where board_id = 'board_hall'",
    );
    return canvas?.nodes_json[0] ?? { data: { assetId: '' } };
  };
  // The board is saved some time after the page shows the result.
  await expect.poll(async () => layersOf(await stored())?.layers.length, SOON).toBe(2);
  const pixelsOf = async (id: string) => {
    const loaded = await program.invoke('asset:load', { assetId: id });
    const bytes = Buffer.from('dataUrl' in loaded ? (loaded.dataUrl.split(',')[1] ?? '') : '', 'base64');
    // Turns the pixels upright and removes transparency, so that both images have 900 pixels in a
    // row and three bytes for each. Pixel (225, 300) begins at byte (300 * 900 + 225) * 3 =
    // 810675.
    const pixels = await sharp(bytes).autoOrient().removeAlpha().raw().toBuffer();
    return (x: number, y: number) => [...pixels.subarray((y * WIDTH + x) * 3, (y * WIDTH + x) * 3 + 3)];
  };
  const [after, before] = await Promise.all([(await stored()).data.assetId, assetId].map(pixelsOf));
  // The middle of the first stroke, which should have turned green. The second at x = 675 should
  // be red.
  const [red = 0, green = 0] = after?.(225, 300) ?? [];
  expect(green).toBeGreaterThan(red + 20);
  const [otherRed = 0, otherGreen = 0] = after?.(675, 300) ?? [];
  expect(otherRed).toBeGreaterThan(otherGreen + 20);
  // Points beside and between the strokes. They must be equal to the last digit, so the result has
  // to keep the original pixels there and not those the AI returned.
  for (const x of [10, 120, 330, 450, 570, 780, 890]) expect(after?.(x, 300)).toEqual(before?.(x, 300));
  // The same column as the first stroke, above and below it.
  for (const y of [10, 150, 450, 590]) expect(after?.(225, y)).toEqual(before?.(225, y));

  for (const _ of [1, 2]) await button(page, '레이어 숨기기').first().click();
  // With both layers hidden, the board refers to the original asset itself and not to a copy that
  // looks the same.
  await expect.poll(async () => (await stored()).data.assetId, SOON).toBe(assetId);
});

test('replaces an edit that is changed, instead of editing its result again', async () => {
  const { cloud, page, assetId } = await openPhoto();
  const visibleLayers = async () => {
    const [canvas] = await cloud.sql<{ nodes_json: { data: object }[] }>(
      "select nodes_json from board_canvases where board_id = 'board_hall'",
    );
    const stack = layersOf({ data: { ...canvas?.nodes_json[0]?.data } });
    // One value for each layer, in the order of the stack. Without a stack the result is
    // undefined, and polling goes on.
    return stack?.layers.map(({ layerId }) => stack.view.visibleLayerIds.includes(layerId));
  };
  await startEdit(page, 0.25, '초록색 벽');
  await button(page, '요청 수정').click(SOON);
  await button(page, '새 편집 시작').waitFor(SOON);
  await page.getByLabel('요청: 영역 1').fill('빨간색 벽');
  await button(page, '영역 편집').last().click();
  // The changed request adds a layer and hides the one it replaces. The old layer stays in the
  // stack.
  await expect.poll(visibleLayers, SOON).toEqual([false, true]);

  await button(page, '계속 편집').click(SOON);
  await button(page, '영역 편집 메뉴').first().click();
  await page.getByRole('menuitem', { name: '설정 편집' }).click();
  await button(page, '새 편집 시작').waitFor(SOON);
  // The field is filled only once the settings are loaded, so its value has to be polled before
  // the edit is started again.
  await expect.poll(() => page.getByLabel('요청: 영역 1').inputValue(), SOON).toBe('빨간색 벽');
  await button(page, '영역 편집').last().click();
  await expect.poll(visibleLayers, SOON).toEqual([false, false, true]);

  const jobs = await cloud.sql<{ body: { sourceAssetId: string } }>('select body from api.job_requests');
  // All three jobs start from the original photo. If an edit were applied to an earlier result,
  // the id of that result would appear here.
  expect(jobs.map(({ body }) => body.sourceAssetId)).toEqual([assetId, assetId, assetId]);
});

test('reopens an edit without its selection if the photo was cropped since', async () => {
  const { page } = await openPhoto();
  await startEdit(page, 0.25, '초록색 벽');
  await button(page, '계속 편집').click(SOON);
  const reopen = async () => {
    await page.evaluate(() => location.assign('#/history'));
    await page.locator('[data-entry="0"]').click();
    await button(page, '설정 편집').click();
    await expect.poll(() => page.getByLabel('요청: 영역 1').inputValue(), SOON).toBe('초록색 벽');
  };
  // A locator looks up its button anew at each use, so this one still works after the page has
  // changed.
  const run = button(page, '영역 편집').last();
  await reopen();
  // The selection is restored along with the request, so the edit could be started again.
  await expect.poll(() => run.isEnabled(), SOON).toBe(true);
  await page.evaluate(() => location.assign('#/board?id=board_hall'));
  await page.locator('.react-flow__node').first().click({ force: true });
  await button(page, '자르기').click();
  // Makes the crop smaller with the keyboard. The name is matched by its beginning only.
  await button(page, /^남길 영역/).press('Shift+ArrowLeft');
  await button(page, '자르기').last().click();
  await page.getByText('레이어가 하나로 합쳐져').waitFor(SOON);
  await reopen();
  // The request is still there, but a selection drawn on the uncropped photo no longer fits.
  // Without a selection, the edit can not be started.
  await expect.poll(() => run.isEnabled(), SOON).toBe(false);
});

test('sends people and a sketch with the request, and reopens them', async () => {
  const { cloud, program, page } = await openPhoto();
  await button(page, '사람·자동차 추가').click();
  await button(page, '걷는 사람').click();
  await page.getByRole('radiogroup', { name: '방향' }).getByText('왼쪽').click();
  await page.getByRole('radiogroup', { name: '물건에 가려지는 부분' }).getByText('아래').click();
  await button(page, '걷는 사람').last().press('ArrowLeft');
  await button(page, '스케치 추가').click();
  const sketch = page.locator('canvas[data-tool]');
  const box = await boxWhenStill(sketch);
  const at = (x: number, y: number) => [box.x + box.width * x, box.y + box.height * y] as const;
  // Keys choose the tools of the sketch: 'a' draws an arrow and 't' places text.
  await page.keyboard.press('a');
  await page.mouse.move(...at(0.8, 0.8));
  await page.mouse.down();
  await page.mouse.move(...at(0.7, 0.3), { steps: 4 });
  await page.mouse.up();
  await page.keyboard.press('t');
  await page.mouse.click(...at(0.7, 0.85));
  await page.keyboard.type('화');
  // Changing the color in the middle of a word must not end the text. Both syllables arrive below
  // as the single text '화분'.
  await page.getByLabel('파란색').click();
  await page.keyboard.type('분');
  await page.keyboard.press('Enter');
  await button(page, '영역 편집').last().click(SOON);
  await button(page, '요청 수정').waitFor(SOON);

  const [job] = await cloud.sql<{ body: { img2imgEdit: object; preparedReferenceImages: { role: string }[] } }>(
    'select body from api.job_requests',
  );
  expect(job?.body.img2imgEdit).toMatchObject({
    sketch: [{ kind: 'arrow' }, { kind: 'text', text: '화분' }],
    peopleInsert: {
      enabled: true,
      regions: [
        {
          stampType: 'walking',
          sornStampFacing: 'left',
          sornStampOcclusion: [{ edge: 'bottom', share: 0.4 }],
          sornStampSizeSample: { footY: 920, height: 500 },
          placementGuideMannequin: true,
        },
      ],
    },
  });
  const roles = job?.body.preparedReferenceImages.map(({ role }) => role);
  // The order counts as well: the mask for the people comes before the image with the sketch.
  expect(roles).toEqual(['people-placement-mask', 'annotated-selection']);

  // A new program with the same profile has nothing left in memory, so the settings must come from
  // what was stored.
  await program.kill();
  const [, again] = await openProgram({ cloud, profile: program.profile });
  await again.evaluate(() => location.assign('#/ai/detailEdit'));
  await button(again, '영역 편집 메뉴').click();
  await again.getByRole('menuitem', { name: '설정 편집' }).click();
  await button(again, '걷는 사람').first().click(SOON);
  const chosen = again.getByRole('radiogroup').getByRole('radio', { checked: true });
  await expect.poll(() => chosen.evaluateAll((all) => all.map((one) => Object(one).value)), SOON).toContain('left');
  await button(again, '스케치').click();
  // Playwright waits until the button can be clicked, which needs a sketch that was restored.
  await button(again, '스케치 모두 지우기').click();
});

test('does not offer an edit again that finished while the page was closed', async () => {
  const { cloud, page } = await openPhoto();
  await startEdit(page, 0.25, '초록색 벽');
  // The job can be faster than the page, so any of the three states counts as accepted. `first` is
  // needed because more than one can be visible.
  await page.getByText('요청 접수됨').or(page.getByText('생성 중')).or(button(page, '요청 수정')).first().waitFor(SOON);
  await page.evaluate(() => location.assign('#/home'));
  // Waits until the job is completed and acknowledged while another page is open.
  await expect.poll(() => cloud.sql("select id from jobs where ack and status = 'completed'"), SOON).toHaveLength(1);

  await page.evaluate(() => location.assign('#/ai/detailEdit'));
  await button(page, '레이어 숨기기').waitFor(SOON);
  // The finished edit is shown with its layer, but running it again without a change is not
  // offered.
  expect(await button(page, '영역 편집').last().isDisabled()).toBe(true);
  await button(page, '계속 편집').click(SOON);
  await expect.poll(() => page.getByLabel('요청: 영역 1').count(), SOON).toBe(0);
});
