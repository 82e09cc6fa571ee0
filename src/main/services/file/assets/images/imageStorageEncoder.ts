/**
 * Converts an image to the format in which its role is stored. An image that can't be converted is stored unchanged, so
 * that a save never fails because of an unreadable image.
 */
import { mimeToExt } from '../../../../../shared/assets/assetMimeUtils.ts';
import { hasUnstableAppearance } from '../../../../../shared/assets/imageAppearance.ts';
import { hasImageMagicForMime } from '../../../../../shared/assets/imageSignatures.ts';
import {
  IMAGE_STORAGE_EXT_BY_FORMAT,
  IMAGE_STORAGE_MIME_BY_FORMAT,
  type ImageStorageFormat,
  type ImageStorageFormatChoice,
  resolveImageStorageFormat,
} from '../../../../../shared/assets/imageStorageFormatPolicy.ts';
import { codedError, codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import { type ImageLibrary, INPUT_PIXEL_LIMIT, imageWork, loadImageLibrary } from './imageLibrary.ts';
import { normalizeImportImage } from './importImageNormalizer.ts';

export interface StorageEncodingResult {
  buffer: Uint8Array;
  mime: string;
  ext: string;
  /** A storage format, or the declared type if the bytes are unchanged. */
  format: string;
  converted: boolean;
  hasAlpha: boolean;
}

export interface StoredImage {
  buffer: Uint8Array;
  mime: string;
  ext: string;
}

const TAG = '[imageStorageEncoder]';
const BOARD_NATIVE_IMPORT_MIME_TYPES = ['image/jpeg', 'image/jpg', 'image/png', 'image/webp'];

/** Throws only if the result does not match its format. */
export async function encodeForStorage(
  source: Uint8Array,
  { role, mimeType }: { role: string | null; mimeType: string },
): Promise<StorageEncodingResult> {
  const sharp = await openLibrary();
  if (!sharp) return keep(source, mimeType);
  try {
    return await encode(sharp, source, role);
  } catch (error) {
    if (codeOf(error) === 'image_storage_magic_mismatch') throw error;
    console.warn(`${TAG} Returning original image buffer after encode failure:`, messageOf(error));
    return keep(source, mimeType);
  }
}

/**
 * Converts an imported file only if a board could not show it, or not everywhere alike. Returns null if it should be
 * stored unchanged.
 */
export async function normalizeImportedImageForStorage(
  source: Uint8Array,
  mimeType: string,
): Promise<StoredImage | null> {
  const type = mimeType.trim().toLowerCase();
  if (!type.startsWith('image/')) return null;
  const isNative = BOARD_NATIVE_IMPORT_MIME_TYPES.includes(type);
  if (isNative && !(await hasUnstableAppearance((start, end) => source.subarray(start, end)))) return null;
  try {
    const { buffer, mimeType: mime, fileExt: ext } = await normalizeImportImage(source, { mode: 'convert' });
    return { buffer, mime, ext };
  } catch (error) {
    // Some formats can be displayed only by the window.
    if (isNative || codeOf(error) === 'import_image_decode_failed') return null;
    throw error;
  }
}

async function encode(sharp: ImageLibrary, source: Uint8Array, role: string | null): Promise<StorageEncodingResult> {
  const image = sharp(source, { limitInputPixels: INPUT_PIXEL_LIMIT });
  const { hasAlpha, format: sourceFormat } = await image.metadata();
  const choice = resolveImageStorageFormat({ hasAlpha, role });
  const { format } = choice;
  const converted = format !== 'png' || sourceFormat !== 'png';
  // The output contains no metadata, so the EXIF orientation must be applied here.
  const buffer = converted ? await writeAs(choice, image.autoOrient()) : source;
  if (!hasStorageMagicBytes(buffer, format)) {
    const message = `Encoded image did not match ${format} magic bytes`;
    throw codedError('image_storage_magic_mismatch', { message, format });
  }
  return {
    buffer,
    format,
    converted,
    hasAlpha,
    mime: IMAGE_STORAGE_MIME_BY_FORMAT[format],
    ext: IMAGE_STORAGE_EXT_BY_FORMAT[format],
  };
}

function writeAs({ format, options }: ImageStorageFormatChoice, image: ReturnType<ImageLibrary>): Promise<Uint8Array> {
  return imageWork.run(() => image.toFormat(format, options).toBuffer());
}

function hasStorageMagicBytes(bytes: unknown, format: ImageStorageFormat): boolean {
  return hasImageMagicForMime(bytes, IMAGE_STORAGE_MIME_BY_FORMAT[format]);
}

function keep(buffer: Uint8Array, mime: string): StorageEncodingResult {
  const ext = mimeToExt(mime);
  return { buffer, mime, ext, format: ext === 'jpg' ? 'jpeg' : ext, converted: false, hasAlpha: false };
}

let opening: Promise<ImageLibrary | null> | null = null;

function openLibrary(): Promise<ImageLibrary | null> {
  opening ??= loadImageLibrary().then(
    (sharp) => {
      console.info(`${TAG} The image library is loaded.`);
      return sharp;
    },
    (error: unknown) => {
      console.warn(`${TAG} The image library is missing, pictures are stored as they come:`, messageOf(error));
      return null;
    },
  );
  return opening;
}
