/** For tests: small images, each with one special property. */
import { crc32 } from 'node:zlib';
import sharp from 'sharp';

export const RED = { r: 200, g: 60, b: 30 };

export function plainPicture({ width = 40, height = 20, alpha = 1 } = {}) {
  const background = alpha === 1 ? RED : { ...RED, alpha };
  return sharp({ create: { width, height, channels: alpha === 1 ? 3 : 4, background } });
}

/** Returns a TIFF image of one pixel that stores brightness and color differences instead of red, green and blue. */
export async function ycbcrPicture([y, blue, red]: [number, number, number]): Promise<Buffer> {
  const pixel = sharp(Uint8Array.of(y, blue, red), { raw: { width: 1, height: 1, channels: 3 } });
  const tiff = await pixel.tiff({ compression: 'none' }).toBuffer();
  const directory = tiff.readUInt32LE(4);
  const entries = Array.from({ length: tiff.readUInt16LE(directory) }, (_, index) => directory + 2 + index * 12);
  const photometric = entries.find((entry) => tiff.readUInt16LE(entry) === 262) ?? 0;
  tiff.writeUInt16LE(6, photometric + 8);
  // Replaces the last tag, which only repeats the default format, with the resolution of the colors.
  const last = entries.at(-1) ?? 0;
  for (const [index, value] of [530, 3, 2, 0, 1, 1].entries()) tiff.writeUInt16LE(value, last + index * 2);
  return tiff;
}

/** Returns an image that can hardly be compressed. */
export function noisePicture(width = 300, height = 200) {
  return sharp({
    create: { width, height, channels: 3, background: RED, noise: { type: 'gaussian', mean: 128, sigma: 60 } },
  });
}

/** Returns a few bytes whose header declares a square of this size. */
export async function picturePretendingToBe(side: number): Promise<Buffer> {
  const png = await plainPicture({ width: 1, height: 1 }).png().toBuffer();
  const header = 12;
  png.writeUInt32BE(side, header + 4);
  png.writeUInt32BE(side, header + 8);
  png.writeUInt32BE(crc32(png.subarray(header, header + 17)), header + 17);
  return png;
}

export function drawing(content = '', size = 'width="100" height="50"'): Buffer {
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${content}<rect width="100%" height="100%" fill="red"/></svg>`,
  );
}

/** Returns the color of the first pixel as it is displayed. */
export async function colorOf(picture: Uint8Array): Promise<number[]> {
  return [...(await sharp(picture).toColourspace('srgb').removeAlpha().raw().toBuffer()).subarray(0, 3)];
}
