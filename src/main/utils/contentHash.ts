import { createHash, webcrypto } from 'node:crypto';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { SLICE_BYTES, slicesOf } from './byteSlices.ts';

/** Up to here a file is read at once, which is quicker. */
const WHOLE_FILE_BYTES = 64 * 1024 * 1024;
/** The other thread gets a copy of the bytes. Copying more than this would block the event loop. */
const MOST_COPIED_BYTES = 4 * 1024 * 1024;

/** Lower-case hexadecimal. Usually counted on another thread, so that the event loop goes on and several pictures share the cores. */
export async function sha256Of(bytes: Uint8Array<ArrayBufferLike>): Promise<string> {
  if (bytes.length > MOST_COPIED_BYTES) {
    const hash = createHash('sha256');
    for await (const slice of slicesOf(bytes)) hash.update(slice);
    return hash.digest('hex');
  }
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString('hex');
}

export async function sha256OfFile(path: string): Promise<string> {
  if ((await files.stat(path)).size <= WHOLE_FILE_BYTES) return sha256Of(await files.readFile(path));
  const hash = createHash('sha256');
  for await (const chunk of files.createReadStream(path, { highWaterMark: SLICE_BYTES })) hash.update(chunk);
  return hash.digest('hex');
}
