/*
 * Checks that decoding tolerates letter case and line breaks, and that each kind of bad input
 * throws its own code, from a malformed URL to bytes that contradict the declared type.
 */
import { expect, test } from 'vitest';
import { decodeSourceDataUrl } from './sourceDataUrl.ts';

const PNG = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 0]);

test('reads a data URL in any letter case and with line breaks', async () => {
  // The 9 bytes give 12 characters of base64, so a line break is inserted after the 5th and the
  // 10th.
  const url = `DATA:IMAGE/PNG;BASE64,${PNG.toString('base64').replace(/(.{5})/g, '$1\r\n')}`;
  expect(await decodeSourceDataUrl(url)).toEqual({ bytes: PNG, mimeType: 'image/png', extension: 'png' });
});

test.each([
  ['drawing_document_source_invalid', 'data:image/gif;base64,R0lGODlh'],
  ['drawing_document_source_invalid', 'data:image/png;base64,iVBO Rw0K'],
  ['drawing_document_source_invalid', 'data:image/png;base64,iVB=Rw0K'],
  ['drawing_document_source_invalid', 'data:image/png;base64,'],
  ['drawing_document_source_invalid', undefined],
  ['drawing_document_source_empty', 'data:image/png;base64,=='],
  ['drawing_document_source_signature_invalid', 'data:image/png;base64,/9j/4A=='],
])('%s for %j', async (code, url) => {
  await expect(decodeSourceDataUrl(url)).rejects.toThrow(code);
});
