import type { ImageSource } from '../../../shared/assets/importImage.ts';
import { pathForFile } from '../../bridge/index.ts';

/** Sends the path of a file if it has one. Sending the bytes of many photos would block the main process. */
export async function imageSourceOf(image: Blob): Promise<ImageSource> {
  const filePath = image instanceof File ? pathForFile(image) : '';
  return filePath ? { filePath } : { bytes: new Uint8Array(await image.arrayBuffer()) };
}
