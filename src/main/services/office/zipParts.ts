/** Reads single parts of an office file, without unpacking the others. */
import { constants, inflateRawSync } from 'node:zlib';
import { scanZipCentralDirectory, type ZipEntry } from '../../../shared/office/zipArchive.ts';

const STORED = 0;
const START_BYTES = 4096;

/** Null for what is not a sound ZIP archive. */
export function listParts(bytes: Uint8Array): ZipEntry[] | null {
  try {
    return scanZipCentralDirectory(bytes);
  } catch {
    return null;
  }
}

/** Null when the part cannot be read, or is larger than allowed. The limit counts real bytes, not declared ones. */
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

/** The beginning of a text, also of a huge one. Empty when the part is damaged. */
export function readPartStart(archive: Uint8Array, { dataStart, compressedSize, method }: ZipEntry): string {
  const data = archive.subarray(dataStart, dataStart + Math.min(compressedSize, START_BYTES));
  try {
    // 4 KiB of packed data can hold at most 4 MiB.
    const start = method === STORED ? data : inflateRawSync(data, { finishFlush: constants.Z_SYNC_FLUSH });
    return Buffer.from(start.subarray(0, START_BYTES)).toString('utf8');
  } catch {
    return '';
  }
}
