import { createHash, webcrypto } from 'node:crypto';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { SLICE_BYTES } from './byteSlices.ts';

/** Up to here a file is read at once, which is quicker. */
const WHOLE_FILE_BYTES = 64 * 1024 * 1024;

/** Lower-case hexadecimal. Counted on another thread, so that the event loop goes on and several pictures share the cores. */
export async function sha256Of(bytes: Uint8Array<ArrayBufferLike>): Promise<string> {
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString('hex');
}

export async function sha256OfFile(path: string): Promise<string> {
  if ((await files.stat(path)).size <= WHOLE_FILE_BYTES) return sha256Of(await files.readFile(path));
  const hash = createHash('sha256');
  for await (const chunk of files.createReadStream(path, { highWaterMark: SLICE_BYTES })) hash.update(chunk);
  return hash.digest('hex');
}
