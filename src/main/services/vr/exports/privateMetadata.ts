/**
 * Finds the private metadata in a file of a tour. Visitors get the file without it, and the stored file stays unchanged. The
 * published bytes have the same length, so that the positions that are stored in a video remain correct.
 */
import { findMetadata } from '../../../../../server/shared/mediaMetadata/findMetadata.ts';
import type { Mask } from '../../../../../server/shared/mediaMetadata/metadataMasks.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

export async function findPrivateMetadata(path: string): Promise<Mask[]> {
  await using handle = await files.open(path, 'r');
  const { size } = await handle.stat();
  const read = async (position: number, length: number) => {
    const buffer = Buffer.alloc(length);
    const { bytesRead } = await handle.read(buffer, 0, length, position);
    return buffer.subarray(0, bytesRead);
  };
  // Without `await`, the file would be closed while it is being read.
  return await findMetadata({ size, read });
}
