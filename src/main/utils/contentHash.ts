import { createHash } from 'node:crypto';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { SLICE_BYTES, slicesOf } from './byteSlices.ts';

/** Lower-case hexadecimal. */
export async function sha256Of(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for await (const slice of slicesOf(bytes)) hash.update(slice);
  return hash.digest('hex');
}

export async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of files.createReadStream(path, { highWaterMark: SLICE_BYTES })) hash.update(chunk);
  return hash.digest('hex');
}
