import sharp from 'sharp';
import { expect, test } from 'vitest';
import { normalizeDrawingImageBuffer } from './drawingImages.ts';

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#a9794b' } });

test('stores every image upright and with at most 4096 pixels on its longer side', async () => {
  const turned = await picture(5000, 2500).jpeg().withMetadata({ orientation: 6 }).toBuffer();
  const { media, buffer } = await normalizeDrawingImageBuffer(turned);
  expect(media).toMatchObject({ width: 2048, height: 4096, mimeType: 'image/webp', fileName: `${media.id}.webp` });
  expect(await sharp(buffer).metadata()).toMatchObject({ format: 'webp', width: 2048, height: 4096 });
  const small = await normalizeDrawingImageBuffer(await picture(300, 200).png().toBuffer());
  expect(small.media).toMatchObject({ width: 300, height: 200 });
});

test('refuses other formats, damaged files and extremely large images', async () => {
  const cut = (await picture(900, 900).png({ compressionLevel: 0 }).toBuffer()).subarray(0, 90_000);
  for (const [bytes, code] of [
    [await picture(30, 20).tiff().toBuffer(), 'drawing_document_source_type_unsupported'],
    [cut, 'drawing_document_source_decode_failed'],
    [await picture(16_000, 10_001).png().toBuffer(), 'drawing_document_source_decode_failed'],
  ] as const) {
    await expect(normalizeDrawingImageBuffer(bytes)).rejects.toThrow(code);
  }
});
