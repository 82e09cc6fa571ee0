import { hasBlobUnstableAppearance } from '../../../shared/assets/imageAppearance.ts';
import type { ImportImageMode } from '../../../shared/assets/importImage.ts';
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { imageSourceOf } from './imageSource.ts';

/** Converts an image that the page cannot read, or makes it smaller. Returns null if that is impossible. */
export async function prepareImage(
  image: Blob,
  mode: ImportImageMode,
  invoke: InvokeMain = invokeMain,
): Promise<Blob | null> {
  const convert = async (file: Blob) => invoke('asset:prepare-import-image', { ...(await imageSourceOf(file)), mode });
  let answer = await convert(image);
  if (!answer.ok && answer.code === 'import_image_decode_failed') {
    // The main process can't read icons and bitmaps, but the page can.
    const drawn = await drawAsPng(image);
    if (!drawn || drawn.size <= MAX_ASSET_BYTES) return drawn;
    answer = await convert(drawn);
  }
  return answer.ok ? new Blob([Uint8Array.from(answer.bytes)], { type: answer.mimeType }) : null;
}

async function drawAsPng(image: Blob): Promise<Blob | null> {
  try {
    const bitmap = await createImageBitmap(image);
    const drawn = await drawPicture(bitmap, 0).convertToBlob({ type: 'image/png' });
    bitmap.close();
    return drawn;
  } catch {
    return null; // The file is damaged or no image.
  }
}

/** Converts files whose colors or orientation would differ between the window and its scaled copies. */
export async function withStableAppearance(image: Blob): Promise<Blob> {
  return (await hasBlobUnstableAppearance(image)) ? ((await prepareImage(image, 'convert')) ?? image) : image;
}
