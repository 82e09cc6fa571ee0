/** Detects the format of an image by its first bytes, because its name and declared type can be wrong. */
import { codedError } from '../errors/codedError.ts';

/** The number of bytes that is needed to detect the format. */
export const IMAGE_HEAD_BYTES = 1024;
const SVG_START = /^\s*(?:<\?xml[\s\S]*?\?>\s*)?<svg[\s>]/i;

/** "avif" and "avis" as numbers. */
const AVIF_BRANDS = [0x61766966, 0x61766973];

const SIGNATURES: Readonly<Record<string, (bytes: Uint8Array) => boolean>> = {
  'image/png': (bytes) => textAt(bytes, 0, 8) === '\x89PNG\r\n\x1a\n',
  'image/jpeg': (bytes) => textAt(bytes, 0, 3) === '\xff\xd8\xff',
  'image/webp': (bytes) => textAt(bytes, 0, 4) === 'RIFF' && textAt(bytes, 8, 12) === 'WEBP',
  'image/gif': (bytes) => ['GIF87a', 'GIF89a'].includes(textAt(bytes, 0, 6)),
  'image/bmp': (bytes) => textAt(bytes, 0, 2) === 'BM',
  'image/tiff': (bytes) => ['II\x2a\0', 'MM\0\x2a'].includes(textAt(bytes, 0, 4)),
  'image/avif': hasAvifBrand,
  'image/svg+xml': (bytes) => SVG_START.test(new TextDecoder().decode(bytes.subarray(0, IMAGE_HEAD_BYTES))),
};

/** Returns whether the bytes match this MIME type. Returns false for unknown types. */
export function hasImageMagicForMime(bytes: unknown, mimeType: string): boolean {
  if (!(bytes instanceof Uint8Array) || !Object.hasOwn(SIGNATURES, mimeType)) return false;
  return SIGNATURES[mimeType]?.(bytes) ?? false;
}

/** Returns the detected MIME type, or null if the bytes are not a known image format. */
export function sniffImageKind(bytes: Uint8Array): string | null {
  return Object.keys(SIGNATURES).find((type) => SIGNATURES[type]?.(bytes)) ?? null;
}

/**
 * Returns the MIME type of an image that the user chose. The declared type is only a fallback, because it comes from
 * the file name.
 */
export function imageTypeOf(bytes: Uint8Array, declaredType: string): string {
  return sniffImageKind(bytes) ?? (declaredType || 'image/png');
}

export function assertImageMagicForMime(bytes: unknown, mimeType: string): void {
  if (hasImageMagicForMime(bytes, mimeType)) return;
  throw codedError('image_storage_magic_mismatch', { message: 'Image bytes did not match the declared MIME type' });
}

/** Returns whether the first box of the file is valid and contains an AVIF brand. */
function hasAvifBrand(bytes: Uint8Array): boolean {
  if (bytes.length < 16 || textAt(bytes, 4, 8) !== 'ftyp') return false;
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const size = view.getUint32(0);
  if (size < 16 || size > bytes.length || (size - 16) % 4 !== 0) return false;
  if (AVIF_BRANDS.includes(view.getUint32(8))) return true;
  for (let offset = 16; offset < size; offset += 4) if (AVIF_BRANDS.includes(view.getUint32(offset))) return true;
  return false;
}

function textAt(bytes: Uint8Array, start: number, end: number): string {
  return String.fromCharCode(...bytes.subarray(start, end));
}
