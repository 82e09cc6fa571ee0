import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';

/** About a millisecond of work. */
const SLICE_BYTES = 1024 * 1024;

/** Lower-case hexadecimal. Large files are hashed in slices, so that the event loop goes on. */
export async function sha256Of(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    if (start > 0) await nextTurn();
    hash.update(bytes.subarray(start, start + SLICE_BYTES));
  }
  return hash.digest('hex');
}

export async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of files.createReadStream(path, { highWaterMark: SLICE_BYTES })) hash.update(chunk);
  return hash.digest('hex');
}
