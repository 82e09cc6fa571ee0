/**
 * Converts images for saving outside the program to JPEG, PNG or GIF, which every program can open, and corrects their
 * file extension.
 */
import { hasImageMagicForMime } from '../../../shared/assets/imageSignatures.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { type ImageLibrary, INPUT_PIXEL_LIMIT, imageWork, loadImageLibrary } from './assets/images/imageLibrary.ts';

/** Either bytes in memory, or a file that is copied. */
export type ResolvedDownload = { buffer: Uint8Array; copyFrom?: undefined } | { copyFrom: string; buffer?: undefined };

export interface PreparedDownload {
  resolved: ResolvedDownload;
  defaultName: string;
  /** True if the image was converted. */
  converted: boolean;
}

interface ConvertedPicture {
  buffer: Uint8Array;
  ext: 'jpg' | 'png' | 'gif';
}

export const DOWNLOAD_JPEG_QUALITY = 95;
/**
 * A WebP file starts with RIFF in bytes 0 to 3 and has WEBP in bytes 8 to 11, so fewer than 12
 * bytes can't identify it.
 */
const HEAD_BYTES = 12;
/**
 * The empty entry admits names without an extension, for which extensionOf returns an empty
 * string.
 */
const PICTURE_EXTENSIONS = ['', 'png', 'jpg', 'jpeg', 'webp', 'gif'];

/**
 * Returns whether the file may be an image. Images are read before the save dialog opens; videos and archives only
 * afterwards.
 */
export function mayBeImageDownload(defaultName: string, mimeType?: string | null): boolean {
  // A missing type rules nothing out, so the extension then decides alone. With "video/mp4", even
  // "a.png" is refused.
  if (mimeType && !mimeType.toLowerCase().startsWith('image/')) return false;
  return PICTURE_EXTENSIONS.includes(extensionOf(defaultName));
}

export function sniffImageExt(bytes: Uint8Array): 'webp' | 'png' | 'jpg' | null {
  if (bytes.length < HEAD_BYTES) return null;
  if (hasImageMagicForMime(bytes, 'image/webp')) return 'webp';
  if (hasImageMagicForMime(bytes, 'image/png')) return 'png';
  return hasImageMagicForMime(bytes, 'image/jpeg') ? 'jpg' : null;
}

export function replaceFileExt(name: string, ext: string): string {
  const extension = ext.replace(/^\.+/, '').toLowerCase();
  // Without a new extension the name stays as it is, so a stored file that has none doesn't strip
  // the one in the name.
  if (!extension) return name;
  return `${name.slice(0, name.length - files.extname(name).length)}.${extension}`;
}

export async function prepareImageDownload(resolved: ResolvedDownload, defaultName: string): Promise<PreparedDownload> {
  const kind = sniffImageExt(resolved.buffer ?? (await readHead(resolved.copyFrom)));
  if (kind === 'webp') {
    // A file on disk is loaded whole only once its head shows WebP. Other files keep their
    // copyFrom and are copied later.
    const bytes = resolved.buffer ?? (await files.readFile(resolved.copyFrom));
    const picture = await convertWebpForDownload(bytes);
    // The bytes are still WebP here, so "x.png" has to become "x.webp".
    if (!picture) return { resolved, defaultName: replaceFileExt(defaultName, 'webp'), converted: false };
    const { buffer, ext } = picture;
    return { resolved: { buffer }, defaultName: replaceFileExt(defaultName, ext), converted: true };
  }
  // Only a wrong "webp" is corrected: PNG bytes named "x.webp" become "x.png", but PNG bytes named
  // "x.jpg" keep their name.
  const isMisnamed = kind !== null && extensionOf(defaultName) === 'webp';
  return { resolved, defaultName: isMisnamed ? replaceFileExt(defaultName, kind) : defaultName, converted: false };
}

/** Returns null if the file is not a WebP image or can't be converted. It is then saved unchanged. */
export async function convertWebpForDownload(bytes: Uint8Array): Promise<ConvertedPicture | null> {
  if (sniffImageExt(bytes) !== 'webp') return null;
  try {
    const sharp = await loadImageLibrary();
    // The await keeps a rejected conversion inside this try block, so that it leads to null
    // instead of a failed download.
    return await imageWork.run(() => convertWebp(sharp, bytes));
  } catch (error) {
    console.warn('[downloadImageFormat] WebP conversion failed, saving as stored:', messageOf(error));
    return null;
  }
}

async function convertWebp(sharp: ImageLibrary, bytes: Uint8Array): Promise<ConvertedPicture> {
  const picture = sharp(bytes, { limitInputPixels: INPUT_PIXEL_LIMIT });
  const { pages = 1, hasAlpha } = await picture.metadata();
  if (pages > 1) {
    // By default sharp decodes only the first frame, so the bytes are opened again with all
    // frames.
    const frames = sharp(bytes, { animated: true, limitInputPixels: INPUT_PIXEL_LIMIT });
    return { buffer: await frames.gif().toBuffer(), ext: 'gif' };
  }
  // An alpha channel may be present although no pixel is see-through. The pixels are examined only
  // if there is such a channel.
  const isOpaque = !hasAlpha || (await picture.stats()).isOpaque;
  const kept = picture.keepMetadata();
  if (!isOpaque) return { buffer: await kept.png().toBuffer(), ext: 'png' };
  // JPEG has no transparency, so the alpha channel is flattened first. 4:4:4 keeps the colours at
  // full resolution.
  const jpeg = kept
    .flatten({ background: '#ffffff' })
    .jpeg({ quality: DOWNLOAD_JPEG_QUALITY, chromaSubsampling: '4:4:4' });
  return { buffer: await jpeg.toBuffer(), ext: 'jpg' };
}

async function readHead(file: string): Promise<Uint8Array> {
  const handle = await files.open(file, 'r');
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    // A 5-byte file fills only 5 of the 12 bytes. Cutting off the rest lets sniffImageExt see the
    // true length.
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}

function extensionOf(name: string): string {
  return files.extname(name).slice(1).toLowerCase();
}
