import { expect, test } from 'vitest';
import { type ConvertedImage, convertImportImage } from './convertImportImage.ts';

const picked = new File(['raw'], 'hall.day.heic', { type: 'image/heic', lastModified: 5 });
const bytes = new Uint8Array([1, 2]);

test('keeps the name and the time of a converted image', async () => {
  const answer = await convertImportImage(picked, 'board', async () => ({
    ok: true,
    bytes,
    mimeType: 'image/png',
    fileExt: 'png',
  }));
  expect(answer).toMatchObject({ success: true, file: { name: 'hall.day.png', type: 'image/png', lastModified: 5 } });
});

test.each<[string, () => Promise<ConvertedImage>, string]>([
  ['throws', () => Promise.reject(new Error('crashed')), 'import_image_failed'],
  ['names no extension', async () => ({ ok: true, bytes, mimeType: 'image/png' }), 'import_image_failed'],
  ['refuses', async () => ({ ok: false, code: 'image_too_large' }), 'image_too_large'],
])('reports a converter that %s', async (_, convert, error) => {
  expect(await convertImportImage(picked, 'board', convert)).toEqual({ success: false, error });
});
