/*
 * Checks when scaleDownImage makes a copy and when it returns null so that the window shows the
 * file itself, and which images isTooLargeToShow reports. Pictures are generated with sharp,
 * except for the huge ones, which blackPng assembles by hand. The real image library is used,
 * apart from one simulated load failure.
 */
import { crc32, deflateSync } from 'node:zlib';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import * as imageLibrary from './imageLibrary.ts';
import { isTooLargeToShow, scaleDownImage } from './scaleDownImage.ts';

// The spies still call the real functions, so one test can replace a single call without affecting
// the others.
vi.mock('./imageLibrary.ts', { spy: true });

const paint = (width: number, height: number, alpha = 1) =>
  sharp({ create: { width, height, channels: alpha < 1 ? 4 : 3, background: { r: 9, g: 99, b: 9, alpha } } });

// The longest side is 100, so 400 by 300 becomes 100 by 75, or 75 by 100 once orientation 6 is
// applied. Images of 40 by 30 are not enlarged; they are copied only because of their format or
// CMYK colors.
it.each([
  ['a photograph', () => paint(400, 300).jpeg(), { mimeType: 'image/jpeg', width: 100, height: 75 }],
  [
    'one that was taken upright',
    () => paint(400, 300).jpeg().withMetadata({ orientation: 6 }),
    { mimeType: 'image/jpeg', width: 75, height: 100 },
  ],
  ['one with transparent parts', () => paint(400, 300, 0.5).png(), { mimeType: 'image/webp', width: 100, height: 75 }],
  ['a small one in a format that not every window reads', () => paint(40, 30).tiff(), { width: 40, height: 30 }],
  ['a small one', () => paint(40, 30).png(), null],
  ['a small CMYK photo', () => paint(40, 30).toColourspace('cmyk').jpeg(), { width: 40, height: 30 }],
  [
    'a WebP file whose orientation browsers ignore',
    () => paint(400, 300).webp().withMetadata({ orientation: 6 }),
    { width: 100, height: 75 },
  ],
])('creates a smaller copy of %s', async (_case, picture, expected) => {
  const copy = await scaleDownImage(await picture().toBuffer(), 100);
  if (expected) expect(copy).toMatchObject(expected);
  else expect(copy).toBeNull();
});

it.each(['gif', 'webp'] as const)('lets a moving %s go on moving, and makes a still one lighter', async (format) => {
  const frames = await Promise.all([paint(400, 300), paint(400, 300).negate()].map((frame) => frame.png().toBuffer()));
  const moving = sharp(frames, { join: { animated: true } }).toFormat(format);
  expect(await scaleDownImage(await moving.toBuffer(), 100)).toBeNull();
  expect(await scaleDownImage(await paint(400, 300).toFormat(format).toBuffer(), 100)).toMatchObject({ width: 100 });
});

it('lets the window handle images that the library cannot read', async () => {
  expect(await scaleDownImage(Buffer.from('BM no picture'), 100)).toBeNull();
});

it('recognizes a small file that contains a huge image', async () => {
  // The limit lies between these two: 16,384 squared is 268,435,456 pixels, and 16,376 squared is
  // 268,173,376. Both sides are multiples of 8, as blackPng needs.
  expect(await isTooLargeToShow(blackPng(16_384))).toBe(true);
  expect(await isTooLargeToShow(blackPng(16_376))).toBe(false);
  expect(await isTooLargeToShow(Buffer.from('BM no picture'))).toBe(false);
});

it('lets the window show images if the library cannot be loaded', async () => {
  vi.mocked(imageLibrary.loadImageLibrary).mockRejectedValueOnce(new Error('The library is missing.'));
  expect(await isTooLargeToShow(Buffer.from('BM'))).toBe(false);
});

/** Creates the file without the image library, which would need seconds. Each pixel has one bit. */
function blackPng(side: number): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  header[8] = 1;
  // Each row is a filter byte plus one byte per 8 pixels, so 16,384 pixels take 2,049 bytes. The
  // order of the keys is the order of the chunks in the file.
  const parts = { IHDR: header, IDAT: deflateSync(Buffer.alloc(side * (1 + side / 8))), IEND: Buffer.alloc(0) };
  const chunks = Object.entries(parts).map(([type, data]) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    // A PNG checksum covers the type and the data, but not the length.
    checksum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, checksum]);
  });
  return Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), ...chunks]);
}
