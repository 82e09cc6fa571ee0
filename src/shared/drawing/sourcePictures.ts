/** Pictures that come into a drawing document, as bytes or as a data URL. Their own bytes say what they are. */
import { hasImageMagicForMime } from '../assets/imageSignatures.ts';
import { codedError } from '../errors/codedError.ts';
import { MAX_PAGE_EDGE } from './drawingValues.ts';

export const MAX_SOURCE_BYTES = 256 * 1024 * 1024;
export const MAX_SOURCE_PIXELS = 40_000_000;
export const MAX_CANVAS_EDGE = MAX_PAGE_EDGE;

/** In the order in which their signatures are tried. */
const EXTENSIONS = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' } as const;

export type SourceMime = keyof typeof EXTENSIONS;
export type SourceExtension = (typeof EXTENSIONS)[SourceMime];
export const ALLOWED_SOURCE_MIMES = Object.freeze(Object.keys(EXTENSIONS) as SourceMime[]);

export interface DecodedPicture {
  bytes: Uint8Array;
  mimeType: SourceMime;
  extension: SourceExtension;
}

const DATA_URL_START = /^data:([^;,]{1,32});base64,/i;
const NO_BASE64 = /[^A-Za-z0-9+/=\r\n]/;
/** A whole number of base64 groups, so that each stretch decodes by itself. */
const STRETCH = 4 * 256 * 1024;

export function decodeSourceDataUrl(dataUrl: unknown): DecodedPicture {
  const url = typeof dataUrl === 'string' ? dataUrl : '';
  const [start = '', type = ''] = DATA_URL_START.exec(url) ?? [];
  const mimeType = ALLOWED_SOURCE_MIMES.find((known) => known === type.toLowerCase());
  const base64 = url.slice(start.length);
  if (!mimeType || !base64 || NO_BASE64.test(base64)) throw codedError('drawing_document_source_invalid');
  const bytes = bytesOfBase64(base64.replace(/[\r\n]+/g, ''));
  assertSize(bytes.length);
  if (!hasImageMagicForMime(bytes, mimeType)) throw codedError('drawing_document_source_signature_invalid');
  return { bytes, mimeType, extension: sourceExtension(mimeType) };
}

export function decodeSourceBuffer(source: ArrayLike<number> | ArrayBuffer | null | undefined): DecodedPicture {
  const bytes = source instanceof Uint8Array ? source : new Uint8Array((source ?? []) as ArrayLike<number>);
  assertSize(bytes.length);
  const mimeType = ALLOWED_SOURCE_MIMES.find((known) => hasImageMagicForMime(bytes, known));
  if (!mimeType) throw codedError('drawing_document_source_signature_invalid');
  return { bytes, mimeType, extension: sourceExtension(mimeType) };
}

export function sourceExtension(mimeType: SourceMime): SourceExtension {
  return EXTENSIONS[mimeType];
}

function assertSize(length: number): void {
  if (length === 0) throw codedError('drawing_document_source_empty');
  if (length > MAX_SOURCE_BYTES) throw codedError('drawing_document_source_too_large');
}

/** In stretches: one text of a quarter of a gigabyte would stand in memory twice. */
function bytesOfBase64(base64: string): Uint8Array {
  const padding = base64.endsWith('==') ? 2 : Number(base64.endsWith('='));
  const length = Math.floor(((base64.length - padding) * 3) / 4);
  if (length > MAX_SOURCE_BYTES) throw codedError('drawing_document_source_too_large');
  const bytes = new Uint8Array(length);
  let offset = 0;
  for (let start = 0; start < base64.length; start += STRETCH) {
    const stretch = binaryOf(base64.slice(start, start + STRETCH));
    for (let index = 0; index < stretch.length; index += 1) bytes[offset + index] = stretch.charCodeAt(index);
    offset += stretch.length;
  }
  return bytes;
}

function binaryOf(base64: string): string {
  try {
    return atob(base64);
  } catch (cause) {
    throw codedError('drawing_document_source_invalid', { cause });
  }
}
