/** Files from outside, as pictures that a board can hold: readable, upright, and no larger than the store takes. */
import { createPermits } from '../../../shared/async/permits.ts';
import type { Size } from '../../../shared/board/model.ts';
import { textOf } from '../../locales/index.ts';
import { confirm, dismissToast } from '../../ui/index.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';
import { tellBoard } from '../canvas/notices.ts';

export interface ReadPicture {
  image: Blob;
  natural: Size;
  fileName: string;
}

const MOST_BYTES = 20 * 1024 * 1024;
/** Beyond this no window could draw it; a small file can unfold to that. */
const MOST_PIXELS = 16_383 * 16_383;
const AT_ONCE = 4;
/** Most are ready within a moment; nothing flashes for them. */
const UNTOLD_MS = 700;

/** Those that a board takes as they are, and the rest, which needs work or is no picture at all. */
export async function readPictures(files: readonly Blob[]): Promise<{ pictures: ReadPicture[]; others: Blob[] }> {
  const permits = createPermits(AT_ONCE);
  const sizes = await Promise.all(files.map((file) => permits.run(async () => !isTooLarge(file) && measure(file))));
  const pictures = files.flatMap((file, index) => asPicture(file, sizes[index] || null, file) ?? []);
  return { pictures, others: files.filter((_, index) => !sizes[index]) };
}

/** Asks before pictures are made smaller. Answers those that are still wanted. */
export async function withoutRefused(files: readonly Blob[]): Promise<readonly Blob[]> {
  const large = files.filter(isTooLarge).length;
  const mayShrink = large > 0 && (await askToShrink(large));
  return mayShrink ? files : files.filter((file) => !isTooLarge(file));
}

/** May take a while. What nobody can read is counted. */
export async function preparePictures(
  assets: Pick<BoardAssets, 'prepareImage'>,
  files: readonly Blob[],
): Promise<{ pictures: ReadPicture[]; unreadable: number }> {
  const startedAt = performance.now();
  let done = 0;
  const tellProgress = () =>
    tellBoard('canvas:notices.picturesPreparing', { duration: 0 }, { done, count: files.length });
  const slow = setTimeout(tellProgress, UNTOLD_MS);
  const work = files.map(async (file) => {
    const picture = await prepare(assets, file).catch(() => null);
    done += 1;
    if (performance.now() - startedAt > UNTOLD_MS) tellProgress();
    return picture;
  });
  const pictures = (await Promise.all(work)).filter((picture) => picture !== null);
  clearTimeout(slow);
  dismissToast('canvas:notices.picturesPreparing');
  return { pictures, unreadable: files.length - pictures.length };
}

async function prepare(assets: Pick<BoardAssets, 'prepareImage'>, file: Blob): Promise<ReadPicture | null> {
  // Other programs know formats that a window doesn't.
  const mayBePicture = !file.type || file.type.startsWith('image/');
  const image = mayBePicture ? await assets.prepareImage?.(file, isTooLarge(file) ? 'shrink' : 'convert') : null;
  return image ? asPicture(image, await measure(image), file) : null;
}

function asPicture(image: Blob, natural: Size | null, file: Blob): ReadPicture | null {
  return natural && { image, natural, fileName: file instanceof File ? file.name : '' };
}

function isTooLarge({ size }: Blob): boolean {
  return size > MOST_BYTES;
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
    const pixels = size ? size.width * size.height : 0;
    return pixels > 0 && pixels <= MOST_PIXELS ? size : null;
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
