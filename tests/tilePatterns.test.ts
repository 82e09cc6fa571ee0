/** Tile patterns repeat without seams and look the same in the preview, in the file and on other computers. */
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import sharp from 'sharp';
import { build } from 'vite';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import type { paintTiles } from '../src/renderer/ai/tiles/paintTiles.ts';
import { normalizeTileManagerSettings } from '../src/shared/tiles/tileManagerSettings.ts';
import { TILE_PATTERN_PRESETS } from '../src/shared/tiles/tilePatternPresets.ts';
import { signIn, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

declare global {
  // Has to be var: TypeScript adds only var declarations, not let or const, to the type of
  // globalThis, through which the page code below reaches the painter.
  var tilePainter: { paintTiles: typeof paintTiles };
}

const SOON = { timeout: 240_000 };
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const PREVIEW = { name: '타일로 반복한 텍스처', exact: true };

/** Returns how many edge pixels differ clearly from their neighbors in the next copy of the image. */
function seamPixels(pixels: Uint8Array, side: number, channels: number): number {
  // Continues on the opposite side of the image. With a side of 512, -1 becomes 511 and 512
  // becomes 0. Adding side first keeps the remainder from being negative.
  const wrap = (index: number) => (index + side) % side;
  // The channel that differs most decides. Only the first three count, so a difference in alpha is
  // ignored.
  const difference = (from: number, to: number) =>
    Math.max(...[0, 1, 2].map((channel) => Math.abs((pixels[from + channel] ?? 0) - (pixels[to + channel] ?? 0))));
  let count = 0;
  // The first pass compares the right edge with the left one, the second the bottom edge with the
  // top one. Together they check 2 * side places, 1024 for a side of 512.
  for (const isRow of [false, true]) {
    // Returns the offset of a pixel's first byte. 'across' runs over the border and 'along' runs
    // beside it, so the same loops serve both directions. For x = 511 and y = 2 with side 512 and
    // 4 channels, it is (2 * 512 + 511) * 4 = 6140.
    const at = (across: number, along: number) => {
      const [x, y] = isRow ? [wrap(along), wrap(across)] : [wrap(across), wrap(along)];
      return (y * side + x) * channels;
    };
    for (let along = 0; along < side; along += 1) {
      // Joints and tile edges may cross the border. In that case, a similar change exists nearby.
      let near = 0;
      for (let step = -3; step <= 3; step += 1) {
        // Each number starts a pair of neighbors, such as -4 and -3. The value -1 is left out
        // because the pair -1 and 0 is the border itself: with it, near would be at least as large
        // as the tested difference, and nothing would be counted.
        for (const across of [-4, -3, -2, 0, 1, 2]) {
          near = Math.max(near, difference(at(across, along + step), at(across + 1, along + step)));
        }
      }
      // The border may exceed the strongest change nearby by up to 16. With near at 10, a
      // difference of 26 passes and 27 counts as a seam.
      if (difference(at(-1, along), at(0, along)) > near + 16) count += 1;
    }
  }
  return count;
}

describe('an image of tiles repeats without seams', () => {
  const SIDE = 512;
  let page: Page;
  let close: () => Promise<void>;

  beforeAll(async () => {
    const entry = resolve('src/renderer/ai/tiles/paintTiles.ts');
    // An iife bundle puts its exports on a global variable with this name, so it must match the
    // tilePainter declared above. The page can then run the painter from a plain script tag.
    const lib = { entry, formats: ['iife' as const], name: 'tilePainter' };
    const built = await build({ configFile: false, logLevel: 'error', build: { write: false, lib } });
    // Vite returns either one result or an array of them, and flat makes both a list. The check
    // for 'output' below also tells a result from a watcher, which has none.
    const [result] = [built].flat();
    const code = result && 'output' in result ? result.output[0].code : '';
    const browser = await chromium.launch({ executablePath: locateBrowser() });
    page = await browser.newPage();
    await page.addScriptTag({ content: code });
    close = () => browser.close();
  });
  // The arrow function reads close when the tests are over. Passing close directly would read it
  // here, before beforeAll has set it.
  afterAll(() => close());

  const LOOKS = {
    'one material per tile': { brightnessVariation: 0.3, textureRotationMode: 'random-90', groutSize: 24 },
    'one material for all': {
      mappingMode: 'general',
      textureScale: 0.7,
      offsetX: 30,
      textureRotation: 90,
      groutSize: 24,
    },
  };

  test.each(TILE_PATTERN_PRESETS)('$pattern', async ({ pattern, cols, rows, ...own }) => {
    for (const [name, look] of Object.entries(LOOKS)) {
      const counts = { groutPattern: pattern, groutCols: cols, groutRows: rows };
      // Later spreads win: the look replaces values of the preset that have the same name. The
      // preset's pattern, cols and rows are passed under the names that the settings use.
      const settings = normalizeTileManagerSettings({ ...own, ...counts, ...look });
      // The function runs in the browser page and can't see variables of this test, so the
      // settings and the side are handed over as arguments.
      const drawn = await page.evaluate(
        async ([wanted, side]) => {
          // A seamless material without two identical places.
          const material = new ImageData(256, 256);
          for (let index = 0; index < 256 * 256; index += 1) {
            const [x, y] = [(index % 256) / 256, Math.floor(index / 256) / 256];
            // The waves complete whole turns over the width and the height, so opposite edges of
            // the material fit together and a counted seam comes from the painting. The values run
            // from 38 to 218, so none is cut off at 0 or 255.
            const wave = (turns: number) => 128 + 90 * Math.sin(2 * Math.PI * turns);
            material.data.set([wave(x + y), wave(x - 2 * y), wave(y), 255], index * 4);
          }
          const surface = new OffscreenCanvas(side, side);
          const pen = surface.getContext('2d');
          if (!pen) throw new Error('no canvas');
          globalThis.tilePainter.paintTiles(pen, [await createImageBitmap(material)], wanted, side);
          return new Uint8Array(pen.getImageData(0, 0, side, side).data).toBase64();
        },
        [settings, SIDE] as const,
      );
      // 512 / 50 is 10.24, so at most 10 of the 1024 checked places may differ. The name of the
      // look appears in the message of a failure.
      expect(seamPixels(Buffer.from(drawn, 'base64'), SIDE, 4), name).toBeLessThan(SIDE / 50);
    }
  });
});

test('shows a herringbone floor identically in the preview, the file and on another computer, with its settings', async () => {
  const cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  const { userId } = await signUp(first, ACCOUNT);
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  // Changing only the hash moves to the tool without loading the document again.
  await page.evaluate(() => location.assign('#/ai/tiles'));
  await page.getByText('헤링본', { exact: true }).click();
  await page.getByRole('slider', { name: '너비', exact: true }).press('End');

  await button(page, '이미지 선택').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  // The noise gives the photo uneven detail, so a shifted or turned material changes the pixels
  // compared below. One flat color would hide that.
  const photo = sharp({ create: { width: 640, height: 640, channels: 3, background: '#b08050', noise: NOISE } });
  const buffer = await photo.png().toBuffer();
  await page.locator('input[type=file]').setInputFiles({ name: 'oak.png', mimeType: 'image/png', buffer });
  const preview = page.getByRole('img', PREVIEW);
  // Low-resolution previews are drawn on a canvas instead of an image.
  await expect.poll(() => preview.evaluate((image: HTMLImageElement) => image.naturalWidth), SOON).toBe(2048);
  // The page fetches the source of the image it shows, so these are the bytes of the preview
  // itself. They travel to the test as base64 text.
  const shown = await preview.evaluate(async (image: HTMLImageElement) => {
    const file = await (await fetch(image.src)).arrayBuffer();
    return new Uint8Array(file).toBase64();
  });

  await button(page, '타일 이미지 만들기').click();
  await button(page, '보드에서 보기').waitFor();
  const target = join(first.userData, 'herringbone.png');
  first.dialogs.answer('save', target);
  await button(page, '다운로드').click();
  // Reading fails until the file exists. The failure becomes null, which keeps the poll going.
  await expect.poll(() => readFile(target).catch(() => null), SOON).not.toBeNull();
  // Both images are decoded to raw RGB, so a different compression or an opaque alpha channel
  // doesn't matter, while a single different pixel does.
  const saved = await sharp(target).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const drawn = await sharp(Buffer.from(shown, 'base64')).removeAlpha().raw().toBuffer();
  expect(saved.info).toMatchObject({ width: 2048, height: 2048 });
  // Comparing with equals gives one boolean. The buffers hold 2048 * 2048 * 3 = 12,582,912 bytes,
  // too many for a readable list of differences.
  expect(saved.data.equals(drawn)).toBe(true);
  // The image is on the saved board, so no job is left.
  await expect.poll(() => first.invoke('job:list', { expectedUserId: userId }), SOON).toEqual([]);

  // Started without the first program's profile, so the same account has to sign in, and the board
  // and its settings have to come from the cloud.
  const [second, other] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
  const [board] = await cloud.sql<{ id: string }>('select id from boards');
  await other.evaluate((id) => location.assign(`#/board?id=${id}`), board?.id);
  const floor = other.locator('.react-flow__node img').first();
  await floor.click({ force: true });
  await button(other, 'AI').click();
  await other.getByRole('menuitem', { name: '설정 편집' }).click();
  await other.getByRole('img', PREVIEW).waitFor();
  expect(await other.getByRole('radio', { name: '헤링본', exact: true }).isChecked()).toBe(true);
  await other.getByText('40 px', { exact: true }).waitFor();
  await button(other, '타일 배치 메뉴').waitFor();

  await button(other, '홈으로').click();
  await button(other, '팀 만들기').click();
  await other.getByLabel('팀 이름').fill('스튜디오');
  await button(other, '만들기').click();
  await other.getByRole('combobox', { name: '이름이나 이메일로 초대' }).waitFor();
  await other.keyboard.press('Escape');
  await other.getByRole('link', { name: '일반' }).last().click();
  await button(other, '새 프로젝트').first().click();
  await button(other, '텍스트').waitFor();
  await other.evaluate(() => location.assign('#/ai/tiles'));
  await other.getByLabel('결과를 추가할 곳').first().click();
  await other.getByRole('option', { name: '새 프로젝트 2' }).click();
  await button(other, '타일 이미지 만들기').click();
  await button(other, '보드에서 보기').waitFor();
  // The operator -> keeps JSON so that the next step can look inside it, while ->> returns the
  // pattern as text.
  const ofTeam = "select recipe -> 'settings' ->> 'groutPattern' as pattern from organization_history";
  // Expects exactly one row, so the image that was made before the team existed must not appear in
  // the team's history.
  expect(await cloud.sql(ofTeam)).toEqual([{ pattern: 'herringbone' }]);
  await expect.poll(() => second.invoke('job:list', { expectedUserId: userId }), SOON).toEqual([]);
});

/**
 * Declared below its use, which works because the test body runs after the whole module has been
 * evaluated.
 */
const NOISE = { type: 'gaussian', mean: 128, sigma: 30 } as const;
