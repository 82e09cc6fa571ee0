/** Adjusting images without AI: the pixels are the same with and without WebGL, in the preview and in the file. */
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { chromium, type Locator } from 'playwright-core';
import sharp from 'sharp';
import { build } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import type { retouchPixels } from '../src/renderer/ai/retouch/pixels/retouchPixels.ts';
import type { ensureWebglFilters } from '../src/renderer/ai/retouch/pixels/webgl.ts';
import { readRetouchSettings } from '../src/renderer/ai/retouch/settings.ts';
import { signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

/**
 * The test bundles both modules as one script under the name `retouch`, so their exports become
 * properties of a global in the page. This declaration gives that global its type for the code
 * inside `page.evaluate`.
 */
declare global {
  var retouch: { retouchPixels: typeof retouchPixels; ensureWebglFilters: typeof ensureWebglFilters };
}

/**
 * A poll or wait ends as soon as its condition holds, so this long limit costs time only when a
 * test fails.
 */
const SOON = { timeout: 240_000 };

test('renders the same image with WebGL and without it', async () => {
  const entry = ['retouchPixels', 'webgl'].map((name) => resolve(`src/renderer/ai/retouch/pixels/${name}.ts`));
  // Both modules are exported from one virtual entry, so the page gets a single script with shared
  // dependencies included once.
  const code = `export * from ${JSON.stringify(entry[0])}; export * from ${JSON.stringify(entry[1])};`;
  const built = await build({
    configFile: false,
    logLevel: 'error',
    plugins: [
      {
        name: 'entry',
        // `endsWith` also accepts the entry after it was turned into an absolute path. The `\0`
        // prefix is the Rollup convention for virtual modules and keeps other plugins from looking
        // for a file.
        resolveId: (id) => (id.endsWith('both-filters') ? '\0both-filters' : null),
        load: (id) => (id === '\0both-filters' ? code : null),
      },
    ],
    build: { write: false, lib: { entry: 'both-filters', formats: ['iife'], name: 'retouch' } },
  });
  // `build` returns one output, a list of outputs or a watcher. `flat` brings the first two to the
  // same shape, and the check for `output` below excludes the watcher.
  const [result] = [built].flat();
  // The flag allows WebGL on the processor, so the test also runs on machines without a graphics
  // card. `acceptsSoftware` below is its counterpart in the filters.
  const browser = await chromium.launch({ executablePath: locateBrowser(), args: ['--enable-unsafe-swiftshader'] });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.addScriptTag({ content: result && 'output' in result ? result.output[0].code : '' });

  const looks = [
    { exposure: 30, contrast: 40, temperature: 25, tint: -20, saturation: 35, vibrance: 50 },
    { blackAndWhite: true, highlights: -60, shadows: 70, vignette: 80 },
    { sharpness: 80, blur: 60, colorFringe: 100, vignette: -50 },
    { curves: { master: [{ x: 40, y: 0 }], red: [{ x: 128, y: 180 }] } },
  ].map(readRetouchSettings);
  // The function runs inside the page and sees no variables of this file, so the looks are passed
  // as an argument. It returns one result for each look.
  const differences = await page.evaluate((all) => {
    const [width, height] = [97, 61];
    const pixels = new ImageData(width, height);
    // Every fourth byte is the opacity and stays 255, so the canvas loses no colour through
    // transparency. The others repeat the same noise on each run: byte 33 is (33 * 37 + 1 * 11) %
    // 256 = 208.
    for (let at = 0; at < pixels.data.length; at += 1)
      pixels.data[at] = at % 4 === 3 ? 255 : (at * 37 + (at >> 5) * 11) % 256;
    const filters = globalThis.retouch.ensureWebglFilters({ acceptsSoftware: true });
    const pen = new OffscreenCanvas(width, height).getContext('2d');
    return all.map((settings) => {
      // Without a drawing, the result is a text. The numeric comparison at the end rejects it, so
      // missing WebGL fails the test instead of skipping it.
      const drawn = filters?.draw({ key: 'noise', pixels }, settings);
      if (!drawn || !pen) return 'not drawn';
      pen.drawImage(drawn, 0, 0);
      const card = pen.getImageData(0, 0, width, height).data;
      // `retouchPixels` changes the pixels it is given, so it gets a copy. Otherwise the next look
      // would start from an already adjusted image.
      const own = new ImageData(pixels.data.slice(), width, height);
      globalThis.retouch.retouchPixels(own, settings);
      return Math.max(...card.map((value, at) => Math.abs(value - (own.data[at] ?? 0))));
    });
  }, looks);
  // The two renderers round differently at each step.
  for (const difference of differences) expect(difference).toBeLessThanOrEqual(4);
});

/**
 * Reads the file behind an image inside the page, because its address may be valid only there.
 * Base64 survives the way out of the page and can be compared with `readFile(target, 'base64')`.
 */
const fileOf = (image: Locator) =>
  image.evaluate(async ({ src }: HTMLImageElement) =>
    new Uint8Array(await (await fetch(src)).arrayBuffer()).toBase64(),
  );

test('saves a phone photo upright and in full size as the preview showed it, and restores its settings', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.evaluate(() => location.assign('#/ai/retouch'));
  await button(page, '이미지 선택').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  // Phones store sideways photos with an orientation tag.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = sharp({ create: { width: 2600, height: 1800, channels: 3, background: '#808080', noise } });
  // Orientation 6 means that viewers turn the photo by 90 degrees. The stored 2600 × 1800 pixels
  // are therefore seen as 1800 × 2600, and the natural width of 1800 below shows an upright
  // preview in full size.
  const buffer = await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer();
  await page.locator('input[type=file]').setInputFiles({ name: 'room.jpg', mimeType: 'image/jpeg', buffer });

  // End moves a slider to its maximum. For this one it is 100, which the last check expects to
  // find again.
  await page.getByRole('slider', { name: '노출', exact: true }).press('End');
  await page.getByRole('slider', { name: '색온도', exact: true }).press('End');
  const preview = page.getByRole('img', { name: 'room', exact: true });
  // Low-resolution previews are drawn on a canvas instead of an image.
  await expect.poll(() => preview.evaluate(({ naturalWidth }: HTMLImageElement) => naturalWidth), SOON).toBe(1800);
  const shown = await fileOf(preview);
  await button(page, '결과 저장').click();
  await button(page, '보드에서 보기').waitFor(SOON);
  const target = join(program.userData, 'room.jpg');
  // The answer must be ready before the click, because the click opens the save dialog.
  program.dialogs.answer('save', target);
  await button(page, '다운로드').click();
  // The file may be absent or incomplete at first. A failed read counts as `null`, and polling
  // goes on until its bytes equal those of the preview.
  await expect.poll(() => readFile(target, 'base64').catch(() => null), SOON).toBe(shown);

  // The result is selected, so the toolbar shows its tools.
  await button(page, '보드에서 보기').click();
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '설정 편집' }).click();
  await expect
    .poll(() => page.getByRole('slider', { name: '노출', exact: true }).getAttribute('aria-valuenow'), SOON)
    .toBe('100');
});
