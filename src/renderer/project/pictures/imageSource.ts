import type { ImageSource } from '../../../shared/assets/importImage.ts';
import { pathForFile } from '../../bridge/index.ts';

/** A chosen or dropped file goes by its path. The bytes of many photographs would block the main process as they arrive. */
export async function imageSourceOf(image: Blob): Promise<ImageSource> {
  const filePath = image instanceof File ? pathForFile(image) : '';
  return filePath ? { filePath } : { bytes: new Uint8Array(await image.arrayBuffer()) };
}
