/** Files from outside, as pictures that a board can hold: readable, upright, and no larger than the store takes. */
import { createPermits } from '../../../shared/async/permits.ts';
import type { Size } from '../../../shared/board/model.ts';
import { textOf } from '../../locales/index.ts';
import { confirm } from '../../ui/index.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';

export interface ReadPicture {
  image: Blob;
  natural: Size;
  fileName: string;
}

export interface ReadPictures {
  pictures: ReadPicture[];
  /** Nobody could read these as pictures. */
  unreadable: number;
}

const MOST_BYTES = 20 * 1024 * 1024;
/** Beyond this no window could draw it; a small file can unfold to that. */
const MOST_PIXELS = 16_383 * 16_383;
const AT_ONCE = 4;

export async function readPictures(assets: BoardAssets, files: readonly Blob[]): Promise<ReadPictures> {
  const large = files.filter(isTooLarge).length;
  const mayShrink = large > 0 && assets.prepareImage !== undefined && (await askToShrink(large));
  const wanted = files.filter((file) => mayShrink || !isTooLarge(file));
  const permits = createPermits(AT_ONCE);
  const read = await Promise.all(wanted.map((file) => permits.run(() => readPicture(assets, file).catch(() => null))));
  const pictures = read.filter((picture) => picture !== null);
  return { pictures, unreadable: wanted.length - pictures.length };
}

async function readPicture(assets: BoardAssets, file: Blob): Promise<ReadPicture | null> {
  const fileName = file instanceof File ? file.name : '';
  const image = isTooLarge(file) ? await assets.prepareImage?.(file, 'shrink') : file;
  const natural = image && (await measure(image));
  if (natural) return isDrawable(natural) ? { image, natural, fileName } : null;
  // Other programs know formats that a window doesn't.
  const mayBePicture = !file.type || file.type.startsWith('image/');
  const converted = mayBePicture && image === file ? await assets.prepareImage?.(file, 'convert') : null;
  const size = converted && (await measure(converted));
  return size && isDrawable(size) ? { image: converted, natural: size, fileName } : null;
}

function isTooLarge({ size }: Blob): boolean {
  return size > MOST_BYTES;
}

function isDrawable({ width, height }: Size): boolean {
  return width * height <= MOST_PIXELS;
}

/** Upright, and without unfolding the picture, which for a dropped folder would take gigabytes. */
async function measure(image: Blob): Promise<Size | null> {
  const src = URL.createObjectURL(image);
  try {
    const { promise, resolve } = Promise.withResolvers<Size | null>();
    const element = new Image();
    element.onload = () => resolve({ width: element.naturalWidth, height: element.naturalHeight });
    element.onerror = () => resolve(null);
    element.src = src;
    const size = await promise;
    return size && size.width > 0 && size.height > 0 ? size : null;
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
