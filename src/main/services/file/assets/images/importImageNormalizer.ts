/**
 * Converts an imported image so that a board can contain it. "convert" is for unsupported formats: it keeps the full
 * size, and uses lossless compression if the result is small enough. "shrink" is for files above the limit: it scales
 * the image down only as far as necessary.
 */
import type { Metadata, Sharp, SharpOptions } from 'sharp';
import type { ImportImageMode } from '../../../../../shared/assets/importImage.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES, MAX_IMPORTED_IMAGE_BYTES } from '../../../../../shared/limits.ts';
import { bytesOf } from '../../../../utils/byteSlices.ts';
import { type ImageLibrary, INPUT_PIXEL_LIMIT, imageWork, loadImageLibrary } from './imageLibrary.ts';
import { withTiffColors } from './tiffColors.ts';

export interface NormalizedImportImage {
  readonly buffer: Buffer<ArrayBuffer>;
  readonly mimeType: string;
  readonly fileExt: string;
  /** The size after applying the EXIF orientation. */
  readonly width: number;
  readonly height: number;
  readonly sourceBytes: number;
  readonly resultBytes: number;
  readonly resized: boolean;
}

type Format = 'jpeg' | 'png' | 'webp';

interface Encoded {
  format: Format;
  buffer: Buffer<ArrayBuffer>;
  width: number;
  height: number;
}

interface Box {
  width: number;
  height: number;
}

interface Source {
  format: string;
  longSide: number;
  hasAlpha: boolean;
  encode(format: Format, box?: Box): Promise<Encoded>;
}

const WEBP_MAX_DIMENSION = 16_383;
const SVG_TARGET_LONG_SIDE = 2048;
const DEFAULT_DENSITY = 72;
const MAX_DENSITY = 1200;
/** Gives lengths in points and millimeters the same size as in a browser. */
const BROWSER_DENSITY = 96;

const MAX_SHRINK_STEPS = 8;
/**
 * Multiplied with the side length that is estimated from the file size, so that the next attempt is likely to be below
 * the limit.
 */
const SHRINK_CAUTION = 0.95;
/** If the result is smaller than this share of the limit, the image is encoded again at a larger size. */
const GENEROUS_SHARE = 0.75;
const WORTHWHILE_GROWTH = 1.05;

/** Decodes damaged files as far as possible, like a window does. */
const DECODING = { limitInputPixels: INPUT_PIXEL_LIMIT, failOn: 'none' } as const satisfies SharpOptions;

const LOSSY_FORMATS = ['jpeg', 'webp'];
const PHOTOGRAPHIC_FORMATS = ['jpeg', 'tiff', 'heif', 'avif', 'webp'];

const OUTPUT = {
  jpeg: {
    mimeType: 'image/jpeg',
    fileExt: 'jpg',
    write: (image: Sharp) => image.jpeg({ quality: 95, chromaSubsampling: '4:4:4', mozjpeg: true }),
  },
  png: {
    mimeType: 'image/png',
    fileExt: 'png',
    write: (image: Sharp) => image.png({ compressionLevel: 9, adaptiveFiltering: true }),
  },
  webp: { mimeType: 'image/webp', fileExt: 'webp', write: (image: Sharp) => image.webp({ lossless: true }) },
};

export async function normalizeImportImage(
  input: unknown,
  { mode, maxBytes = MAX_ASSET_BYTES }: { mode: ImportImageMode; maxBytes?: number },
): Promise<NormalizedImportImage> {
  if (mode !== 'convert' && mode !== 'shrink') throw codedError('import_image_mode_invalid');
  const bytes = bytesOf(input);
  if (!bytes?.length) throw codedError('import_image_source_invalid');
  if (bytes.length > MAX_IMPORTED_IMAGE_BYTES) throw codedError('import_image_source_too_large');

  const source = await openSource(bytes);
  const result = await fitIntoBytes(source, mode, maxBytes);
  const { mimeType, fileExt } = OUTPUT[result.format];
  return Object.freeze({
    buffer: result.buffer,
    mimeType,
    fileExt,
    width: result.width,
    height: result.height,
    sourceBytes: bytes.length,
    resultBytes: result.buffer.length,
    resized: Math.max(result.width, result.height) < source.longSide,
  });
}

async function openSource(bytes: Uint8Array): Promise<Source> {
  const { sharp, metadata } = await readMetadata(bytes);
  const { format, hasAlpha, width, height } = metadata;
  const longSide = Math.max(width, height);
  const isVector = format === 'svg';
  // The size was checked with the metadata. At this density, it is larger, but the drawing is only rendered at its final size.
  const options = isVector ? { ...DECODING, limitInputPixels: false, density: BROWSER_DENSITY } : DECODING;
  return {
    format,
    hasAlpha,
    longSide,
    async encode(format, box) {
      const image = withTiffColors(sharp(bytes, options), bytes).autoOrient().keepMetadata();
      if (isVector) image.resize({ ...vectorSize(metadata, box), fit: 'fill' });
      else if (box) image.resize({ ...box, fit: 'inside', withoutEnlargement: true });
      try {
        const encoding = () => OUTPUT[format].write(image).toBuffer({ resolveWithObject: true });
        const { data, info } = await imageWork.run(encoding);
        return { format, buffer: data, width: info.width, height: info.height };
      } catch (cause) {
        throw codedError('import_image_encode_failed', { cause });
      }
    },
  };
}

async function readMetadata(bytes: Uint8Array): Promise<{ sharp: ImageLibrary; metadata: Metadata }> {
  try {
    const sharp = await loadImageLibrary();
    return { sharp, metadata: await sharp(bytes, DECODING).metadata() };
  } catch (cause) {
    throw codedError('import_image_decode_failed', { cause });
  }
}

/**
 * A vector drawing has no size in pixels, so it is enlarged to a useful one. Don't render it at a higher density instead:
 * texts and lines with a size in points or millimeters would grow more than the rest.
 */
function vectorSize({ width, height }: Box, box?: Box): Box {
  const scale = box
    ? Math.min(box.width / width, box.height / height)
    : svgDensity(Math.max(width, height)) / DEFAULT_DENSITY;
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

function svgDensity(longSide: number): number {
  if (!longSide) return DEFAULT_DENSITY;
  const density = Math.round((DEFAULT_DENSITY * SVG_TARGET_LONG_SIDE) / longSide);
  return Math.min(Math.max(density, DEFAULT_DENSITY), MAX_DENSITY);
}

async function fitIntoBytes(source: Source, mode: ImportImageMode, maxBytes: number): Promise<Encoded> {
  let smallest: Encoded | null = null;
  for (const format of fullSizeFormats(source, mode)) {
    const attempt = await encodeFullSize(source, format);
    if (attempt.buffer.length <= maxBytes && !isFitted(source, format)) return attempt;
    if (!smallest || attempt.buffer.length < smallest.buffer.length) smallest = attempt;
  }
  // Only the user may decide to reduce the resolution.
  if (mode === 'convert') throw codedError('import_image_convert_too_large');

  const format = source.hasAlpha ? 'webp' : 'jpeg';
  return shrink(source, smallest?.format === format ? smallest : await encodeFullSize(source, format), maxBytes);
}

/**
 * Returns the formats to try at full size. Lossless formats come first, except for photographs that are already too
 * large, and for files with lossy compression, because they would only grow.
 */
function fullSizeFormats({ hasAlpha, format }: Source, mode: ImportImageMode): Format[] {
  if (hasAlpha) return ['png', 'webp'];
  if (mode === 'convert') return LOSSY_FORMATS.includes(format) ? ['jpeg'] : ['png', 'jpeg'];
  return PHOTOGRAPHIC_FORMATS.includes(format) ? ['jpeg'] : ['webp', 'jpeg'];
}

function encodeFullSize(source: Source, format: Format): Promise<Encoded> {
  const box = { width: WEBP_MAX_DIMENSION, height: WEBP_MAX_DIMENSION };
  return source.encode(format, isFitted(source, format) ? box : undefined);
}

/** Returns whether the image had to be scaled down to the maximum size of WebP. */
function isFitted({ longSide }: Source, format: Format): boolean {
  return format === 'webp' && longSide > WEBP_MAX_DIMENSION;
}

async function shrink(source: Source, first: Encoded, maxBytes: number): Promise<Encoded> {
  let current = first;
  let tooLarge: Encoded | null = null;
  for (let step = 0; step < MAX_SHRINK_STEPS && current.buffer.length > maxBytes; step += 1) {
    tooLarge = current;
    const ratio = Math.sqrt(maxBytes / current.buffer.length) * SHRINK_CAUTION;
    current = await source.encode(current.format, scaled(current, ratio));
  }
  if (current.buffer.length > maxBytes) throw codedError('import_image_shrink_failed');
  if (!tooLarge || current.buffer.length >= GENEROUS_SHARE * maxBytes) return current;

  const ratio = Math.min(
    Math.sqrt((SHRINK_CAUTION * maxBytes) / current.buffer.length),
    (0.99 * tooLarge.width) / current.width,
  );
  if (ratio <= WORTHWHILE_GROWTH) return current;
  const larger = await source.encode(current.format, scaled(current, ratio));
  return larger.buffer.length <= maxBytes ? larger : current;
}

function scaled({ width, height }: Box, ratio: number): Box {
  return { width: Math.max(1, Math.floor(width * ratio)), height: Math.max(1, Math.floor(height * ratio)) };
}
