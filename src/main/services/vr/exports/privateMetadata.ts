/**
 * Hides private metadata from the visitors of a tour: where a photo or video was made, who owns the camera, and earlier
 * versions of the image. The stored file stays unchanged. The published bytes have the same length, so that the
 * positions that are stored in a video remain correct.
 */
import { imageMetadataIn } from '../../storage/imageMetadata.ts';
import type { Mask } from '../../storage/metadataMasks.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { videoMetadataIn } from './videoMetadata.ts';

const WINDOW_BYTES = 64 * 1024;

/** The format is detected from the content, because the names of photos often have a wrong extension. */
export async function findPrivateMetadata(path: string): Promise<Mask[]> {
  await using handle = await files.open(path, 'r');
  const { size } = await handle.stat();
  let from = 0;
  let window = Buffer.alloc(0);
  const read = async (position: number, length: number) => {
    if (position < from || position + length > from + window.length) {
      const buffer = Buffer.alloc(Math.max(0, Math.min(Math.max(length, WINDOW_BYTES), size - position)));
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, position);
      [from, window] = [position, buffer.subarray(0, bytesRead)];
    }
    return window.subarray(position - from, position - from + length);
  };
  const masks: Mask[] = [];
  for await (const mask of imageMetadataIn({ size, read })) masks.push(mask);
  for await (const mask of videoMetadataIn({ size, read })) masks.push(mask);
  return masks.filter(({ start, end }) => end > start);
}
