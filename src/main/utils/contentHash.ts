import { createHash, webcrypto } from 'node:crypto';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { SLICE_BYTES, slicesOf } from './byteSlices.ts';

/**
 * Hashing on another thread copies the bytes first. Copying this many, enough for most photos, takes less than a
 * millisecond. Copying more would block the event loop.
 */
const MOST_COPIED_BYTES = 8 * 1024 * 1024;
const MOST_READ_AT_ONCE = 4 * 1024 * 1024;

/**
 * Returns the hash as lower-case hexadecimal. Small inputs are hashed on other threads, which keeps the event loop free
 * and hashes several images in parallel.
 */
export async function sha256Of(bytes: Uint8Array<ArrayBufferLike>): Promise<string> {
  if (bytes.length > MOST_COPIED_BYTES) {
    const hash = createHash('sha256');
    for await (const slice of slicesOf(bytes)) hash.update(slice);
    return hash.digest('hex');
  }
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString('hex');
}

export async function sha256OfFile(path: string): Promise<string> {
  if ((await files.stat(path)).size <= MOST_READ_AT_ONCE) return sha256Of(await files.readFile(path));
  const hash = createHash('sha256');
  // One buffer is reused for the whole file: new buffers for many photos would cause long garbage collections.
  const piece = Buffer.allocUnsafeSlow(SLICE_BYTES);
  await using file = await files.open(path, 'r');
  for (;;) {
    const { bytesRead } = await file.read(piece, 0, piece.length);
    if (bytesRead === 0) return hash.digest('hex');
    hash.update(piece.subarray(0, bytesRead));
  }
}

/** Returns whether the file contains exactly these bytes. Comparing is several times faster than hashing the file. */
export async function isFileContent(path: string, bytes: Uint8Array): Promise<boolean> {
  await using file = await files.open(path, 'r');
  if ((await file.stat()).size !== bytes.length) return false;
  const piece = Buffer.allocUnsafeSlow(Math.min(SLICE_BYTES, bytes.length));
  let compared = 0;
  while (compared < bytes.length) {
    const { bytesRead } = await file.read(piece, 0, piece.length);
    const expected = bytes.subarray(compared, compared + bytesRead);
    if (bytesRead === 0 || !piece.subarray(0, bytesRead).equals(expected)) return false;
    compared += bytesRead;
  }
  return true;
}
