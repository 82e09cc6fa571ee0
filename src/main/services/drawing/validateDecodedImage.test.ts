import sharp from 'sharp';
import { expect, test } from 'vitest';
import { decodeSourceBuffer } from '../../../shared/drawing/sourcePictures.ts';
import { validateDecodedImage } from './validateDecodedImage.ts';

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#345' } })
    .png()
    .toBuffer();

test('returns the size of an intact image', async () => {
  expect(await validateDecodedImage(decodeSourceBuffer(await picture(30, 20)))).toEqual({ width: 30, height: 20 });
});

test('refuses damaged and oversized images', async () => {
  const whole = decodeSourceBuffer(await picture(300, 200));
  const cut = { ...whole, bytes: whole.bytes.subarray(0, 60) };
  await expect(validateDecodedImage(cut)).rejects.toThrow('drawing_document_source_decode_failed');
  const long = decodeSourceBuffer(await picture(16_385, 10));
  await expect(validateDecodedImage(long)).rejects.toThrow('drawing_document_source_dimensions_invalid');
  const large = decodeSourceBuffer(await picture(8000, 6000));
  await expect(validateDecodedImage(large)).rejects.toThrow('drawing_document_source_decode_failed');
  const renamed = { ...whole, mimeType: 'image/webp', extension: 'webp' } as const;
  await expect(validateDecodedImage(renamed)).rejects.toThrow('drawing_document_source_format_mismatch');
});
