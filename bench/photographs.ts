import sharp from 'sharp';

/** Returns a 24-megapixel photo. Each index results in a different one. */
export async function makePhotograph(index: number): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const background = { r: 40 * index, g: 120, b: 100 };
  const shapes = await sharp({ create: { width: 600, height: 400, channels: 3, background, noise } })
    .png()
    .toBuffer();
  return sharp(shapes).resize(6000, 4000).jpeg({ quality: 95 }).toBuffer();
}
