/** Detects the type of images that are added to a drawing document. Their declared type is ignored. */
import { hasImageMagicForMime } from '../assets/imageSignatures.ts';
import { codedError } from '../errors/codedError.ts';
import { MAX_IMPORTED_IMAGE_BYTES } from '../limits.ts';
import { MAX_PAGE_EDGE } from './drawingValues.ts';

export const MAX_SOURCE_PIXELS = 40_000_000;
export const MAX_CANVAS_EDGE = MAX_PAGE_EDGE;

/** The order in which the signatures are checked. */
const EXTENSIONS = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' } as const;

export type SourceMime = keyof typeof EXTENSIONS;
export type SourceExtension = (typeof EXTENSIONS)[SourceMime];
/**
 * `Object.keys` returns these keys in the order they are written, so PNG is tried first, then
 * JPEG, then WebP. The list is frozen because it is exported and `decodeSourceBuffer` searches it
 * on each call.
 */
export const ALLOWED_SOURCE_MIMES = Object.freeze(Object.keys(EXTENSIONS) as SourceMime[]);

export interface DecodedPicture {
  bytes: Uint8Array;
  mimeType: SourceMime;
  extension: SourceExtension;
}

/**
 * Null and undefined become an empty array and fail as an empty source. A `Uint8Array` is returned
 * as it is and an `ArrayBuffer` is only wrapped, so later writes to either also change the
 * returned `bytes`. A plain array of numbers is copied.
 */
export function decodeSourceBuffer(source: ArrayLike<number> | ArrayBuffer | null | undefined): DecodedPicture {
  const bytes = source instanceof Uint8Array ? source : new Uint8Array((source ?? []) as ArrayLike<number>);
  // The size comes first, so that an empty source gets its own code instead of the one for an
  // unknown signature.
  assertSourceSize(bytes.length);
  const mimeType = ALLOWED_SOURCE_MIMES.find((known) => hasImageMagicForMime(bytes, known));
  if (!mimeType) throw codedError('drawing_document_source_signature_invalid');
  return { bytes, mimeType, extension: sourceExtension(mimeType) };
}

export function sourceExtension(mimeType: SourceMime): SourceExtension {
  return EXTENSIONS[mimeType];
}

/**
 * A length of exactly `MAX_IMPORTED_IMAGE_BYTES` still passes.
 */
export function assertSourceSize(length: number): void {
  if (length === 0) throw codedError('drawing_document_source_empty');
  if (length > MAX_IMPORTED_IMAGE_BYTES) throw codedError('drawing_document_source_too_large');
}
