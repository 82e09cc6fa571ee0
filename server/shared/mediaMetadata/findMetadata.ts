/**
 * Finds private metadata in photos and videos: where they were made, who owns the camera, and earlier versions of the image.
 * Hide it with `hideMetadata` before people outside of the project get the file.
 */
import { imageMetadataIn } from './imageMetadata.ts';
import type { ByteReader, Mask } from './metadataMasks.ts';
import { videoMetadataIn } from './videoMetadata.ts';

const WINDOW_BYTES = 64 * 1024;

/** The format is detected from the content, because the names of photos often have a wrong extension. */
export async function findMetadata({ size, read: readFile }: ByteReader): Promise<Mask[]> {
  let from = 0;
  let window: Buffer = Buffer.alloc(0);
  const read = async (position: number, length: number) => {
    if (position < from || position + length > from + window.length) {
      const wanted = Math.max(0, Math.min(Math.max(length, WINDOW_BYTES), size - position));
      [from, window] = [position, wanted > 0 ? await readFile(position, wanted) : Buffer.alloc(0)];
    }
    return window.subarray(position - from, position - from + length);
  };
  const masks: Mask[] = [];
  for await (const mask of imageMetadataIn({ size, read })) masks.push(mask);
  for await (const mask of videoMetadataIn({ size, read })) masks.push(mask);
  return masks.filter(({ start, end }) => end > start);
}
