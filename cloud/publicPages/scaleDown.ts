const MAX_PICTURE_SIDE = 4096;
/** The same limits as in the program, so that guests see every picture that members see. */
const DECODING = { limitInputPixels: 16_383 * 16_383, failOn: 'none' } as const;

/** Smaller copies of a picture mix neighboring pixels, so the edges of a part need some pixels around them. */
const EDGE = 8;

/** A part of a picture, in pixels. */
export interface PicturePart {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * Converts a picture to WebP. Without a valid size, only very large pictures are scaled. If `parts` are given, everything
 * outside of them becomes transparent.
 */
export async function scaleDown(
  original: Uint8Array,
  wanted: number,
  parts: readonly PicturePart[] | null = null,
): Promise<Uint8Array> {
  const side = wanted >= 1 && wanted <= MAX_PICTURE_SIDE ? Math.round(wanted) : MAX_PICTURE_SIDE;
  const { default: sharp } = await import('sharp');
  const picture = sharp(original, DECODING).autoOrient();
  const { width, height } = (await picture.metadata()).autoOrient;
  if (!parts || parts.some((part) => isWhole(part, { width, height }))) {
    picture.resize(side, side, { fit: 'inside', withoutEnlargement: true });
  } else {
    // Apply the mask to the scaled picture: in the full size of a scan, it takes much longer.
    const scale = Math.min(1, side / Math.max(width, height));
    const size = { width: Math.ceil(width * scale), height: Math.ceil(height * scale) };
    const areas = parts.map((part) => {
      const [x, y] = [part.x - EDGE, part.y - EDGE];
      return `<rect x="${x}" y="${y}" width="${part.width + 2 * EDGE}" height="${part.height + 2 * EDGE}"/>`;
    });
    const mask = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}"
      viewBox="0 0 ${width} ${height}" preserveAspectRatio="none">${areas.join('')}</svg>`;
    picture
      .resize({ ...size, fit: 'fill' })
      .ensureAlpha()
      .composite([{ input: Buffer.from(mask), blend: 'dest-in' }]);
  }
  return picture.webp({ quality: 88 }).toBuffer();
}

function isWhole(part: PicturePart, { width, height }: { width: number; height: number }): boolean {
  return (
    part.x <= EDGE && part.y <= EDGE && part.x + part.width >= width - EDGE && part.y + part.height >= height - EDGE
  );
}
