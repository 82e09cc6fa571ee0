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
