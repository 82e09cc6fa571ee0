/** Compresses the image that the provider edits until it fits into the request. Its pixel size never changes. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { imageWork } from '../../file/assets/images/imageLibrary.ts';
import { openPicture, type Picture } from './pictures.ts';

export interface NormalizedSource extends Picture {
  inputBytes: number;
  normalized: boolean;
  mimeCorrected: boolean;
  quality: number | null;
  width: number | null;
  height: number | null;
}

const GEMINI_IMAGE_MAX_INLINE_BYTES = 7_000_000;
const GEMINI_IMAGE_PREP_TARGET_BYTES = 6_500_000;
const GEMINI_IMAGE_REENCODE_QUALITIES = [95, 92, 88, 84];
/**
 * For a photograph, the strongest encoder takes seconds and the plain one a moment. The strong encoder has never
 * reduced a file below this share of the plain result, so a plain result that is far too large needs no second attempt.
 */
const BEST_SHARE_OF_PLAIN = 0.7;
const MIME_TYPES: Readonly<Record<string, string>> = { jpeg: 'image/jpeg', png: 'image/png', webp: 'image/webp' };

export interface NormalizeOptions {
  maxBytes?: number;
  targetBytes?: number;
  /** The pixels are already aligned with other images, so nothing may change them. */
  preserveBytes?: boolean;
}

export async function normalizePreparedSourceImage(
  { data, mime }: { data: Uint8Array | null; mime?: string | null },
  {
    maxBytes = GEMINI_IMAGE_MAX_INLINE_BYTES,
    targetBytes = GEMINI_IMAGE_PREP_TARGET_BYTES,
    preserveBytes = false,
  }: NormalizeOptions = {},
): Promise<NormalizedSource> {
  if (!data?.length) {
    throw codedError('missing_prepared_source', { message: 'Gemini image generation needs a prepared source image.' });
  }
  const { format, pages = 1, hasAlpha, width = null, height = null } = await readHeader(data);
  const declaredMime = normalizeImageMime(mime);
  const detectedMime = MIME_TYPES[format] ?? declaredMime;
  if (preserveBytes && (!Object.hasOwn(MIME_TYPES, format) || pages !== 1)) {
    throw new Error('gpt_image_25_source_invalid');
  }
  const facts = { inputBytes: data.length, width, height };
  if (preserveBytes || data.length <= maxBytes) {
    const mimeCorrected = detectedMime !== declaredMime;
    return { ...facts, data, mime: detectedMime, normalized: false, mimeCorrected, quality: null };
  }
  const limit = Math.min(maxBytes, targetBytes);
  let smallestBytes = Number.POSITIVE_INFINITY;
  for (const quality of GEMINI_IMAGE_REENCODE_QUALITIES) {
    const plainBytes = hasAlpha ? 0 : await plainJpegBytes(data, quality);
    if (plainBytes * BEST_SHARE_OF_PLAIN > limit) {
      smallestBytes = Math.min(smallestBytes, plainBytes);
      continue;
    }
    const encoded = await encodePreparedSource(data, { hasAlpha, quality });
    smallestBytes = Math.min(smallestBytes, encoded.length);
    if (encoded.length > limit) continue;
    const outputMime = hasAlpha ? 'image/webp' : 'image/jpeg';
    const mimeCorrected = outputMime !== declaredMime;
    return { ...facts, data: encoded, mime: outputMime, normalized: true, mimeCorrected, quality };
  }
  throw codedError('prepared_source_image_too_large_after_normalization', {
    message: 'The Gemini source image remains too large after safe preparation.',
    details: { maxBytes, inputBytes: data.length, smallestBytes },
  });
}

/** Encodes the image with its EXIF orientation applied and removed. */
export async function encodePreparedSource(
  data: Uint8Array,
  { hasAlpha = false, quality = 95 }: { hasAlpha?: boolean; quality?: number } = {},
): Promise<Uint8Array> {
  const upright = (await openPicture(data)).autoOrient();
  const encoded = hasAlpha
    ? upright.webp({ quality, alphaQuality: 100, effort: 4, smartSubsample: true })
    : upright.jpeg({ quality, mozjpeg: true, chromaSubsampling: '4:4:4' });
  return imageWork.run(() => encoded.toBuffer());
}

async function plainJpegBytes(data: Uint8Array, quality: number): Promise<number> {
  const plain = (await openPicture(data)).jpeg({ quality, chromaSubsampling: '4:4:4' });
  return (await imageWork.run(() => plain.toBuffer())).length;
}

async function readHeader(data: Uint8Array) {
  try {
    return await (await openPicture(data)).metadata();
  } catch (cause) {
    const message = 'The Gemini prepared source is not a readable image.';
    throw codedError('prepared_source_image_invalid', { message, cause });
  }
}

function normalizeImageMime(mime: string | null | undefined): string {
  const type = (mime ?? '').split(';')[0]?.trim().toLowerCase() || 'image/png';
  return type === 'image/jpg' ? 'image/jpeg' : type;
}
