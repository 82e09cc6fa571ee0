/*
 * Checks with generated pictures in which format images are stored. `encodeForStorage` chooses by
 * role and transparency and returns a result even for what it leaves alone.
 * `normalizeImportedImageForStorage` returns null to keep the file and converts only what would be
 * shown wrongly. Where orientation or colour matters, the stored bytes are decoded again, so the
 * test sees the real result and not just the reported format.
 */
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { encodeForStorage, normalizeImportedImageForStorage } from './imageStorageEncoder.ts';
import { picturePretendingToBe, plainPicture } from './testPictures.ts';

// Keeps the output quiet, as some cases use files that can't be converted.
vi.spyOn(console, 'warn').mockImplementation(() => {});

const opaque = () => plainPicture().png().toBuffer();
const transparent = () => plainPicture({ alpha: 0.5 }).png().toBuffer();
/**
 * A height of 40 with pages of 20 makes two frames.
 */
const animation = () =>
  sharp({
    create: {
      width: 20,
      height: 40,
      pageHeight: 20,
      channels: 3,
      background: 'red',
      noise: { type: 'gaussian', mean: 128, sigma: 60 },
    },
  });
/**
 * Orientation 6 asks the viewer for a quarter turn, so the stored pixels lie on their side.
 */
const turnedPhotograph = () => plainPicture().withMetadata({ orientation: 6 }).jpeg().toBuffer();

// The same opaque PNG becomes WebP as a mask, stays PNG as a material and becomes JPEG in another
// role, where only transparency leads to WebP. The video and the huge picture must pass through
// without an error.
it.each([
  ['a mask', 'mask', opaque, 'image/png', { format: 'webp', ext: 'webp', converted: true }],
  ['a material', 'pbr', opaque, 'image/png', { format: 'png', ext: 'png', converted: false }],
  [
    'a photograph without its background',
    'bgRemove',
    turnedPhotograph,
    'image/jpeg',
    { format: 'png', converted: true },
  ],
  ['something else', 'other', opaque, 'image/png', { format: 'jpeg', ext: 'jpg', mime: 'image/jpeg' }],
  ['something transparent', 'other', transparent, 'image/png', { format: 'webp', hasAlpha: true }],
  [
    'a video',
    'mask',
    async () => Buffer.from('no picture'),
    'video/mp4',
    { format: 'mp4', mime: 'video/mp4', converted: false },
  ],
  ['a huge picture', 'mask', () => picturePretendingToBe(20_000), 'image/png', { mime: 'image/png', converted: false }],
])('stores %s in the format for its role', async (_case, role, source, mimeType, expected) => {
  const bytes = await source();
  const stored = await encodeForStorage(bytes, { role, mimeType });
  expect(stored).toMatchObject(expected);
  // Compares identity, not content: unconverted input must come back as the same buffer.
  if (!stored.converted) expect(stored.buffer).toBe(bytes);
});

it('applies the EXIF orientation, because the new file has no metadata', async () => {
  const { buffer } = await encodeForStorage(await turnedPhotograph(), { role: 'bgRemove', mimeType: 'image/jpeg' });
  // The pixels are stored as 40 × 20; after the quarter turn they must be 20 × 40.
  expect(await sharp(buffer).metadata()).toMatchObject({ width: 20, height: 40 });
});

it('keeps an imported file unchanged unless a board could not show it', async () => {
  const gif = await plainPicture().gif().toBuffer();
  // Spaces and capitals in the MIME type must not prevent the conversion.
  expect(await normalizeImportedImageForStorage(gif, ' Image/GIF ')).toMatchObject({ mime: 'image/png', ext: 'png' });
  expect(await normalizeImportedImageForStorage(await opaque(), 'image/png')).toBeNull();
  // These bytes are no real bitmap, so null shows that the file is kept and not reported as
  // broken.
  expect(await normalizeImportedImageForStorage(Buffer.from('BM, as only a window reads it'), 'image/bmp')).toBeNull();
  expect(await normalizeImportedImageForStorage(Buffer.from('%PDF'), 'application/pdf')).toBeNull();
});

// Null stands for a file that is kept. Of the turned files, only the still WebP is converted; the
// animation and the JPEG stay as they are, as does an upright WebP with orientation 1.
it.each([
  ['a CMYK photo', () => plainPicture().toColourspace('cmyk').jpeg(), { space: 'srgb', width: 40, height: 20 }],
  ['a turned WebP file', () => plainPicture().withMetadata({ orientation: 6 }).webp(), { width: 20, height: 40 }],
  ['an upright WebP file', () => plainPicture().withMetadata({ orientation: 1 }).webp(), null],
  ['a turned animation', () => animation().withMetadata({ orientation: 6 }).webp(), null],
  ['a turned JPEG photo', () => plainPicture().withMetadata({ orientation: 6 }).jpeg(), null],
])('converts %s only if browsers and the image library show it differently', async (_case, picture, expected) => {
  const { data, info } = await picture().toBuffer({ resolveWithObject: true });
  // The MIME type comes from the format that was really written, so it always fits the bytes.
  const stored = await normalizeImportedImageForStorage(data, `image/${info.format}`);
  if (expected) expect(await sharp(stored?.buffer).metadata()).toMatchObject(expected);
  else expect(stored).toBeNull();
});
