/** Reads single parts of an office file without unpacking the others. */
import { constants, inflateRawSync } from 'node:zlib';
import { scanZipCentralDirectory, type ZipEntry } from '../../../shared/office/zipArchive.ts';

const STORED = 0;
const START_BYTES = 4096;

/** Returns null if the data is not a valid ZIP archive. */
export function listParts(bytes: Uint8Array): ZipEntry[] | null {
  try {
    return scanZipCentralDirectory(bytes);
  } catch {
    return null;
  }
}

/**
 * Returns null if the part can't be read or is too large. The limit applies to the actual size, not only to the
 * declared one.
 */
export function readPart(archive: Uint8Array, part: ZipEntry, maxBytes: number): Uint8Array | null {
  if (part.size > maxBytes) return null;
  const data = archive.subarray(part.dataStart, part.dataStart + part.compressedSize);
  if (part.method === STORED) return data.length <= maxBytes ? data : null;
  try {
    return inflateRawSync(data, { maxOutputLength: maxBytes });
  } catch {
    return null;
  }
}

/** Returns the start of a text part, however large it is. Returns an empty text if the part is damaged. */
export function readPartStart(archive: Uint8Array, { dataStart, compressedSize, method }: ZipEntry): string {
  const data = archive.subarray(dataStart, dataStart + Math.min(compressedSize, START_BYTES));
  try {
    // 4 KiB of compressed data can expand to at most 4 MiB.
    const start = method === STORED ? data : inflateRawSync(data, { finishFlush: constants.Z_SYNC_FLUSH });
    return Buffer.from(start.subarray(0, START_BYTES)).toString('utf8');
  } catch {
    return '';
  }
}
