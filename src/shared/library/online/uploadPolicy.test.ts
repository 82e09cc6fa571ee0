import { expect, test } from 'vitest';
import { assertOriginalUpload, assertThumbnailUpload, decodeOnlineLibraryBase64 } from './uploadPolicy.ts';

const buffer = new Uint8Array([1]);
const original = (fileName: string, fileType: string, fileMime?: string) => () =>
  assertOriginalUpload({ buffer, fileName, fileType, ...(fileMime && { fileMime }) });

test('accepts only files whose name, kind and type match', () => {
  expect(original('Chair.GLB', '3d')()).toEqual({ ext: '.glb', fileType: '3d', mime: 'application/octet-stream' });
  expect(original('a.png', 'image', 'image/png; x=1')().mime).toBe('image/png');
  expect(original('a.png', 'image')).toThrow('file mime does not match extension');
  expect(original('a..jpg', 'image', 'image/jpeg')).toThrow('unsupported online library file type or extension');
  expect(original('a.webp', '3d', 'image/webp')).toThrow('unsupported online library file type or extension');
  expect(original('a.glb', 'model_3d')).toThrow('unsupported online library file type');
});

test('decodes Base64 with and without a data URL prefix and rejects other text', () => {
  expect(decodeOnlineLibraryBase64('data:image/png;base64,AQI')).toEqual(new Uint8Array([1, 2]));
  expect(() => decodeOnlineLibraryBase64('data:image/png;base64,')).toThrow('online library file is empty');
  for (const text of ['AQ\nI=', 'AQ===']) expect(() => decodeOnlineLibraryBase64(text)).toThrow('base64 is invalid');
  expect(() => decodeOnlineLibraryBase64('A'.repeat(27_962_044))).toThrow('exceeds 20 MB');
});

test('requires thumbnails to contain WebP data, whatever their type is', () => {
  const webp = new TextEncoder().encode('RIFF\n\0\0\0WEBP');
  expect(assertThumbnailUpload(webp)).toBe('image/webp');
  expect(() => assertThumbnailUpload(webp.subarray(0, 11))).toThrow('thumbnail is not valid WebP data');
  expect(() => assertThumbnailUpload(webp, 'image/png')).toThrow('unsupported thumbnail mime');
});
