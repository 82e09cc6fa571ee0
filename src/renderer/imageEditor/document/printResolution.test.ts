import sharp from 'sharp';
import { expect, test } from 'vitest';
import { withPrintResolution } from './printResolution.ts';

/** The start of the JPEG files that a canvas creates. Those of sharp have no resolution. */
const CANVAS_JPEG = Buffer.from('ffd8ffe000104a46494600010100000100010000', 'hex');

test.each(['png', 'jpeg'] as const)('writes 300 dpi into a %s file', async (format) => {
  const picture = sharp({ create: { width: 20, height: 10, channels: 3, background: '#c8b090' } });
  const encoded = await picture.toFormat(format).toBuffer();
  const bytes = format === 'jpeg' ? Buffer.concat([CANVAS_JPEG, encoded.subarray(2)]) : encoded;
  const file = withPrintResolution(new Blob([Uint8Array.from(bytes)], { type: `image/${format}` }));
  const written = sharp(await file.arrayBuffer());
  expect(await written.metadata()).toMatchObject({ width: 20, density: 300 });
  // A wrong checksum would only be noticed here.
  expect(await written.raw().toBuffer()).toHaveLength(600);
});
