/** Converts imported files to images that a board supports: a readable format, upright, and below the size limit. */
import { hasBlobUnstableAppearance } from '../../../shared/assets/imageAppearance.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import type { Size } from '../../../shared/board/model.ts';
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';
import { textOf } from '../../locales/index.ts';
import { confirm, dismissToast } from '../../ui/index.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';
import { showBoardNotice } from '../canvas/notices.ts';

const IMAGE = /\.(jpe?g|png|gif|webp|bmp|tiff?|hei[cf]|avif|svg|ico|jfif|psd|raw|dng|cr[23]|nef|arw|orf|rw2|raf)$/i;

export interface ReadPicture {
  image: Blob;
  natural: Size;
  fileName: string;
  /** The imported file. */
  file: Blob;
}

/** The limit of decoded pixels that a window can draw. Even a small file can exceed it. */
const MAX_PIXELS = 16_383 * 16_383;
const MAX_PARALLEL = 4;
/** The progress message appears only after this time, because most imports finish sooner. */
const PROGRESS_DELAY_MS = 700;

/** Separates images that can be used unchanged from files that need a conversion or are not images. */
export async function readPictures(files: readonly Blob[]): Promise<{ pictures: ReadPicture[]; others: Blob[] }> {
  const permits = createPermits(MAX_PARALLEL);
  const measureUsable = async (file: Blob) =>
    !isTooLarge(file) && !(await hasBlobUnstableAppearance(file)) && measure(file);
  const sizes = await mapWithProgress(files, (file) => permits.run(() => measureUsable(file)));
  const pictures = files.flatMap((file, index) => asPicture(file, sizes[index] || null, file) ?? []);
  return { pictures, others: files.filter((_, index) => !sizes[index]) };
}

/** Asks before large images are scaled down. Returns the files that should still be imported. */
export async function confirmLargePictures(files: readonly Blob[]): Promise<readonly Blob[]> {
  // Other large files, such as videos, are reported as unsupported later.
  const isLargeImage = (file: Blob) => isTooLarge(file) && isImageFile(file);
  const large = files.filter(isLargeImage).length;
  const mayShrink = large > 0 && (await askToShrink(large));
  return mayShrink ? files : files.filter((file) => !isLargeImage(file));
}

/** Converts files to supported images. Also returns the files that are no images, or unreadable ones. */
export async function preparePictures(
  assets: Pick<BoardAssets, 'prepareImage'>,
  files: readonly Blob[],
): Promise<{ pictures: ReadPicture[]; refused: Blob[] }> {
  const prepared = await mapWithProgress(files, (file) => prepare(assets, file).catch(() => null));
  return {
    pictures: prepared.filter((picture) => picture !== null),
    refused: files.filter((_, index) => !prepared[index]),
  };
}

/** Shows the progress if the work takes long. Otherwise, users would drop hundreds of photos a second time. */
async function mapWithProgress<Result>(
  files: readonly Blob[],
  work: (file: Blob) => Promise<Result>,
): Promise<Result[]> {
  const startedAt = performance.now();
  let done = 0;
  const showProgress = () =>
    showBoardNotice('canvas:notices.picturesPreparing', { duration: 0 }, { done, count: files.length });
  const slow = setTimeout(showProgress, PROGRESS_DELAY_MS);
  const results = files.map(async (file) => {
    const result = await work(file);
    done += 1;
    if (performance.now() - startedAt > PROGRESS_DELAY_MS) showProgress();
    return result;
  });
  try {
    return await Promise.all(results);
  } finally {
    clearTimeout(slow);
    dismissToast('canvas:notices.picturesPreparing');
  }
}

/** Browsers don't know the type of many image formats. Then the extension decides. */
export function isImageFile(file: Blob): boolean {
  return file.type.startsWith('image/') || !(file instanceof File) || IMAGE.test(file.name);
}

async function prepare(assets: Pick<BoardAssets, 'prepareImage'>, file: Blob): Promise<ReadPicture | null> {
  // The main process can decode formats that the browser can't.
  const mayBePicture = isTooLarge(file) ? isImageFile(file) : !file.type || file.type.startsWith('image/');
  if (!mayBePicture) return null;
  const converted = await assets.prepareImage?.(file, isTooLarge(file) ? 'shrink' : 'convert');
  // The browser can show some files that the image library can't convert.
  const image = converted ?? (isTooLarge(file) ? null : file);
  return image && asPicture(image, await measure(image), file);
}

function asPicture(image: Blob, natural: Size | null, file: Blob): ReadPicture | null {
  return natural && { image, natural, fileName: file instanceof File ? file.name.normalize('NFC') : '', file };
}

function isTooLarge({ size }: Blob): boolean {
  return size > MAX_ASSET_BYTES;
}

/**
 * Returns the size after EXIF rotation, or null if the image can't be used. An `<img>` element reads the size without
 * decoding the pixels, which would take gigabytes for a dropped folder.
 */
async function measure(image: Blob): Promise<Size | null> {
  const src = URL.createObjectURL(image);
  try {
    const { promise, resolve } = Promise.withResolvers<Size | null>();
    const element = new Image();
    element.onload = () => resolve({ width: element.naturalWidth, height: element.naturalHeight });
    element.onerror = () => resolve(null);
    element.src = src;
    const size = await promise;
    const pixels = size ? size.width * size.height : 0;
    return pixels > 0 && pixels <= MAX_PIXELS ? size : null;
  } finally {
    URL.revokeObjectURL(src);
  }
}

function askToShrink(count: number): Promise<boolean> {
  return confirm({
    title: textOf('canvas:largePictures.title', { count }),
    message: textOf('canvas:largePictures.message'),
    confirmLabel: textOf('canvas:largePictures.shrink'),
    cancelLabel: textOf('canvas:largePictures.leaveOut'),
  });
}
