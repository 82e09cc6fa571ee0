/**
 * Decodes images that windows send as data URLs. This is done in slices, because they can contain a quarter of a
 * gigabyte.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { hasImageMagicForMime } from '../../../shared/assets/imageSignatures.ts';
import {
  ALLOWED_SOURCE_MIMES,
  assertSourceSize,
  type DecodedPicture,
  sourceExtension,
} from '../../../shared/drawing/sourcePictures.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { decodeBase64, SLICE_BYTES } from '../../utils/byteSlices.ts';

const DATA_URL_START = /^data:([^;,]{1,32});base64,/i;

export async function decodeSourceDataUrl(dataUrl: unknown): Promise<DecodedPicture> {
  const url = typeof dataUrl === 'string' ? dataUrl : '';
  const [start = '', type = ''] = DATA_URL_START.exec(url) ?? [];
  const mimeType = ALLOWED_SOURCE_MIMES.find((known) => known === type.toLowerCase());
  if (!mimeType || url.length === start.length) throw codedError('drawing_document_source_invalid');
  const base64 = await base64Of(url.slice(start.length));
  assertSourceSize(Buffer.byteLength(base64, 'base64'));
  const bytes = await decodeBase64(base64);
  assertSourceSize(bytes.length);
  if (!hasImageMagicForMime(bytes, mimeType)) throw codedError('drawing_document_source_signature_invalid');
  return { bytes, mimeType, extension: sourceExtension(mimeType) };
}

/** Removes line breaks, and throws if there is padding anywhere except at the end. */
async function base64Of(text: string): Promise<string> {
  const lines: string[] = [];
  for (let start = 0; start < text.length; start += SLICE_BYTES) {
    if (start > 0) await nextTurn();
    lines.push(text.slice(start, start + SLICE_BYTES).replace(/[\r\n]+/g, ''));
    if (/=[^=]|[^A-Za-z0-9+/=]/.test(lines.at(-1) ?? '')) throw codedError('drawing_document_source_invalid');
  }
  return lines.join('');
}
