const MAX_PICTURE_SIDE = 4096;
/** The same limits as in the program, so that guests see every picture that members see. */
const DECODING = { limitInputPixels: 16_383 * 16_383, failOn: 'none' } as const;

/** Converts a picture to WebP. Without a valid size, only very large pictures are scaled. */
export async function scaleDown(original: Uint8Array, wanted: number): Promise<Uint8Array> {
  const side = wanted >= 1 && wanted <= MAX_PICTURE_SIDE ? Math.round(wanted) : MAX_PICTURE_SIDE;
  const { default: sharp } = await import('sharp');
  return sharp(original, DECODING)
    .autoOrient()
    .resize(side, side, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 88 })
    .toBuffer();
}

/** A part of a picture, in pixels. */
export interface PicturePart {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Smaller copies of a picture mix neighboring pixels, so the edges of a part need some pixels around them. */
const EDGE = 8;

/** Makes everything outside of the parts transparent. The picture keeps its size, because slides place it by its pixels. */
export async function keepParts(original: Uint8Array, parts: readonly PicturePart[]): Promise<Uint8Array> {
  const { default: sharp } = await import('sharp');
  const { autoOrient } = await sharp(original, DECODING).metadata();
  const { width, height } = autoOrient;
  const isWhole = parts.some((part) => {
    return (
      part.x <= EDGE && part.y <= EDGE && part.x + part.width >= width - EDGE && part.y + part.height >= height - EDGE
    );
  });
  if (isWhole) return original;
  const areas = parts.map((part) => {
    const [x, y] = [part.x - EDGE, part.y - EDGE];
    return `<rect x="${x}" y="${y}" width="${part.width + 2 * EDGE}" height="${part.height + 2 * EDGE}"/>`;
  });
  const mask = Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${areas.join('')}</svg>`,
  );
  return sharp(original, DECODING)
    .autoOrient()
    .ensureAlpha()
    .composite([{ input: mask, blend: 'dest-in' }])
    .webp({ quality: 95 })
    .toBuffer();
}
