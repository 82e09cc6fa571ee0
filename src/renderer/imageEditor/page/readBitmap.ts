/** Decodes the image files that users open or add to a document. */
import { hasBlobUnstableAppearance } from '../../../shared/assets/imageAppearance.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { prepareImage } from '../../project/pictures/prepareImage.ts';

/** Rejects with "image_unreadable". */
export async function readBitmap(file: Blob): Promise<ImageBitmap> {
  const direct = (await hasBlobUnstableAppearance(file)) ? null : await createImageBitmap(file).catch(() => null);
  if (direct) return direct;
  // The main process supports more formats than the window, for example TIFF.
  const prepared = await prepareImage(file, 'convert').catch(() => null);
  return createImageBitmap(prepared ?? file).catch((cause) => {
    throw codedError('image_unreadable', { cause });
  });
}
