/*
 * Checks the import conversion with real encoding by sharp, on small pictures generated for each
 * case. Both helpers call normalizeImportImage and differ only in the mode; without maxBytes, its
 * default limit applies. The cases cover what must survive a conversion, which code a refusal has,
 * how far an image shrinks, and what the handler answers to a page.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { prepareImportImage } from './importImageIpcHandlers.ts';
import { normalizeImportImage } from './importImageNormalizer.ts';
import {
  colorOf,
  drawing,
  noisePicture,
  picturePretendingToBe,
  plainPicture,
  RED,
  ycbcrPicture,
} from './testPictures.ts';

const convert = (source: Buffer, maxBytes?: number) => normalizeImportImage(source, { mode: 'convert', maxBytes });
const shrink = (source: Buffer, maxBytes?: number) => normalizeImportImage(source, { mode: 'shrink', maxBytes });

it('applies the EXIF orientation, and keeps the colors and the print size', async () => {
  // The profile is embedded first, and the second pass must keep it while adding orientation 6, a
  // quarter turn. So the 40 by 20 picture has to come out as 20 by 40.
  const profile = await plainPicture().withIccProfile('p3').tiff().toBuffer();
  const turned = await sharp(profile).keepIccProfile().withMetadata({ orientation: 6, density: 300 }).tiff().toBuffer();
  const { buffer, ...facts } = await convert(turned);
  expect(facts).toMatchObject({ mimeType: 'image/png', fileExt: 'png', width: 20, height: 40, resized: false });
  const metadata = await sharp(buffer).metadata();
  expect(metadata).toMatchObject({ density: 300, hasProfile: true });
  // A remaining orientation would make a viewer turn the upright pixels again.
  expect([undefined, 1]).toContain(metadata.orientation);
  for (const [index, value] of Object.values(RED).entries()) {
    expect(Math.abs((await colorOf(buffer))[index]! - value)).toBeLessThan(3);
  }
});

// Drawings are scaled by a density between 72 and 1200, divided by 72. For a width of 100, 1475 is
// cut to 1200, so 100 by 50 becomes 1667 by 833. For a width of 1000, 147 gives 2042 by 1021.
it.each([
  [
    'a vector drawing without running its script',
    async () => drawing('<script>alert(1)</script>'),
    { width: 1667, height: 833 },
  ],
  ['a drawing of screen size', async () => drawing('', 'width="1000" height="500"'), { width: 2042, height: 1021 }],
  ['a logo in millimeters', async () => drawing('', 'width="30mm" height="15mm"'), { width: 1417, height: 717 }],
  ['an animation to its first image', animation, { width: 30, height: 20 }],
  ['a truncated file', async () => (await animation()).subarray(0, -12), { width: 30, height: 20 }],
])('converts %s', async (_case, source, size) => {
  expect(await convert(await source())).toMatchObject({ mimeType: 'image/png', resized: false, ...size });
});

async function animation(): Promise<Buffer> {
  const frames = await Promise.all([0.2, 0.9].map((alpha) => plainPicture({ width: 30, alpha }).png().toBuffer()));
  const gif = await sharp(frames, { join: { animated: true } })
    .gif()
    .toBuffer();
  // Without this check, a GIF with a single image would let the animation case pass for the wrong
  // reason.
  expect((await sharp(gif).metadata()).pages).toBe(2);
  return gif;
}

// Empty input is refused before decoding. The other cases fail while the metadata is read, because
// the pixel limit already applies there.
it.each([
  ['nothing', async () => Buffer.alloc(0), 'import_image_source_invalid'],
  ['a text', async () => Buffer.from('BM, but no bitmap'), 'import_image_decode_failed'],
  ['a few bytes that are a huge picture', () => picturePretendingToBe(20_000), 'import_image_decode_failed'],
  ['a huge drawing', async () => drawing('', 'width="900000" height="900000"'), 'import_image_decode_failed'],
])('refuses %s', async (_case, source, code) => {
  await expect(convert(await source())).rejects.toMatchObject({ code });
});

it('converts the colors of TIFF images that store color differences', async () => {
  const { buffer } = await convert(await ycbcrPicture([81, 99, 213]));
  // PNG is lossless, so the color must match exactly: red is 81 + 1.402 * (213 - 128), which is
  // about 200.
  expect(await colorOf(buffer)).toEqual([200, 30, 30]);
});

it('never scales an image down unless requested', async () => {
  const photograph = await noisePicture().tiff().toBuffer();
  const maxBytes = 20_000;
  await expect(convert(photograph, maxBytes)).rejects.toMatchObject({ code: 'import_image_convert_too_large' });
  const smaller = await shrink(photograph, maxBytes);
  expect(smaller).toMatchObject({ mimeType: 'image/jpeg', resized: true });
  expect(smaller.resultBytes).toBeLessThanOrEqual(maxBytes);
  // Below 0.75 of the limit, shrink tries a larger size once but may keep the smaller result, so
  // this bound is slightly lower.
  expect(smaller.resultBytes).toBeGreaterThan(maxBytes * 0.7);
  expect(Math.abs(smaller.width - smaller.height * 1.5)).toBeLessThan(2);
  // All eight steps are used up without getting down to 100 bytes.
  await expect(shrink(photograph, 100)).rejects.toMatchObject({ code: 'import_image_shrink_failed' });
});

it('keeps a plan sharp if it fits without lossy compression', async () => {
  const plan = await plainPicture({ width: 400, height: 300 }).png({ compressionLevel: 0 }).toBuffer();
  expect(await shrink(plan)).toMatchObject({ mimeType: 'image/webp', width: 400, resized: false });
  // With transparency, PNG is tried before WebP, and JPEG is left out.
  const transparent = await plainPicture({ alpha: 0.5 }).png().toBuffer();
  expect(await shrink(transparent)).toMatchObject({ mimeType: 'image/png', resized: false });
});

it('returns errors as codes to a page', async () => {
  const bytes = await plainPicture().gif().toBuffer();
  expect(await prepareImportImage({ bytes, mode: 'convert' })).toMatchObject({ ok: true, mimeType: 'image/png' });
  expect(await prepareImportImage({ bytes, mode: 'resize' as 'shrink' })).toEqual({
    ok: false,
    code: 'import_image_mode_invalid',
  });
  expect(await prepareImportImage(null as never)).toEqual({ ok: false, code: 'import_image_failed' });
});
