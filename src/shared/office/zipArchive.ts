/**
 * Opens the ZIP archive of an office file. The archive may be truncated, refer to data outside of the file or be a ZIP
 * bomb, so sizes are checked while inflating.
 */
import { Inflate, inflateSync } from 'fflate';
import { type CodedError, codedError } from '../errors/codedError.ts';

/** Codes for messages to the user. The error's own message is for the log. */
export type ZipErrorCode = 'office_file_damaged' | 'office_file_encrypted' | 'office_file_too_large';

export interface ZipLimits {
  maxParts: number;
  /** Uncompressed. */
  maxPartBytes: number;
  maxTotalBytes: number;
}

/** An entry of the central directory. */
export interface ZipEntry {
  name: string;
  method: number;
  compressedSize: number;
  size: number;
  /** The offset of its data in the archive. */
  dataStart: number;
}

const COMPOUND_FILE = 0xd0cf11e0;
const END_RECORD = 0x06054b50;
const END_RECORD_BYTES = 22;
const MAX_COMMENT_BYTES = 0xffff;
const ZIP64_LOCATOR = 0x07064b50;
const ZIP64_LOCATOR_BYTES = 20;
const DIRECTORY_HEADER = 0x02014b50;
const DIRECTORY_HEADER_BYTES = 46;
const LOCAL_HEADER = 0x04034b50;
const LOCAL_HEADER_BYTES = 30;
const ENCRYPTED = 1;
const STORED = 0;
const DEFLATED = 8;
/** Data up to this length is inflated in one go. That takes less than a second even for a ZIP bomb. */
const SHORT_BYTES = 256 * 1024;
/** Longer data is inflated in pieces, with a size check after each. A piece can't grow beyond 64 MiB. */
const PIECE_BYTES = 64 * 1024;
/** The maximum compression ratio of DEFLATE. */
const MAX_GROWTH = 1032;

/** Returns the files by name, in the order of the archive. Errors have a `ZipErrorCode`. */
export function readZipArchive(bytes: Uint8Array, limits: ZipLimits): Map<string, Uint8Array<ArrayBuffer>> {
  const entries = scanZipCentralDirectory(bytes);
  const { maxParts, maxPartBytes, maxTotalBytes } = limits;
  if (entries.length > maxParts) throw rejected(`${entries.length} parts exceeds the ${maxParts} limit`);
  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  let total = 0;
  for (const entry of entries) {
    if (entry.size > maxPartBytes) {
      throw rejected(`part ${entry.name} declares ${entry.size} uncompressed bytes (limit ${maxPartBytes})`);
    }
    const data = readEntry(bytes, entry);
    total += data.length;
    if (total > maxTotalBytes) throw rejected(`total uncompressed size ${total} exceeds the ${maxTotalBytes} limit`);
    files.set(entry.name, data);
  }
  return files;
}

/** Lists all files, without folders. */
export function scanZipCentralDirectory(bytes: Uint8Array): ZipEntry[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // Office files with a password are compound files, not ZIP archives.
  const isWrapped = bytes.length >= 4 && view.getUint32(0) === COMPOUND_FILE;
  const directory = isWrapped ? undefined : findDirectory(view);
  if (!directory) {
    const code = isWrapped ? 'office_file_encrypted' : 'office_file_damaged';
    throw failure(code, 'zip: end of central directory not found');
  }
  const end = directory.offset + directory.size;
  const entries: ZipEntry[] = [];
  for (let at = directory.offset, left = directory.count; left > 0; left--) {
    if (at + DIRECTORY_HEADER_BYTES > end || view.getUint32(at, true) !== DIRECTORY_HEADER) throw corruptDirectory();
    const nameStart = at + DIRECTORY_HEADER_BYTES;
    const nameEnd = nameStart + view.getUint16(at + 28, true);
    if (nameEnd > end) throw corruptDirectory();
    const name = new TextDecoder().decode(bytes.subarray(nameStart, nameEnd));
    const compressedSize = view.getUint32(at + 20, true);
    const header = view.getUint32(at + 42, true);
    const dataStart = findData(view, { name, compressedSize, header });
    if (view.getUint16(at + 8, true) & ENCRYPTED) {
      // Damage can set the bit by chance. Really encrypted files have it in both headers.
      if (!(view.getUint16(header + 6, true) & ENCRYPTED)) throw corruptDirectory();
      throw failure('office_file_encrypted', 'zip: encrypted entries are not supported');
    }
    const entry = { name, compressedSize, dataStart, method: view.getUint16(at + 10, true) };
    if (!name.endsWith('/')) entries.push({ ...entry, size: view.getUint32(at + 24, true) });
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return entries;
}

/** Where the central directory is. Call it for archives that `scanZipCentralDirectory` has accepted. */
export function zipDirectoryOf(bytes: Uint8Array): { count: number; size: number; offset: number } {
  const directory = findDirectory(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  if (!directory) throw corruptDirectory();
  return directory;
}

/** The end record is the last one in the archive, but a comment can follow it. */
function findDirectory(view: DataView): { count: number; size: number; offset: number } | undefined {
  const last = view.byteLength - END_RECORD_BYTES;
  let at = last;
  while (at >= 0 && at >= last - MAX_COMMENT_BYTES && view.getUint32(at, true) !== END_RECORD) at--;
  if (at < 0 || at < last - MAX_COMMENT_BYTES) return undefined;
  const count = view.getUint16(at + 10, true);
  const size = view.getUint32(at + 12, true);
  const offset = view.getUint32(at + 16, true);
  const locator = at - ZIP64_LOCATOR_BYTES;
  const hasLocator = locator >= 0 && view.getUint32(locator, true) === ZIP64_LOCATOR;
  if (hasLocator || count === 0xffff || size === 0xffffffff || offset === 0xffffffff) {
    throw failure('office_file_too_large', 'zip: zip64 archives are not supported');
  }
  if (offset + size > view.byteLength) throw corruptDirectory();
  return { count, size, offset };
}

/** The data follows a local header, whose name and extra field can differ in length from the central directory. */
function findData(view: DataView, entry: { name: string; compressedSize: number; header: number }): number {
  const { name, compressedSize, header } = entry;
  if (header + LOCAL_HEADER_BYTES > view.byteLength || view.getUint32(header, true) !== LOCAL_HEADER) {
    throw failure('office_file_damaged', `zip: corrupt local header for ${name}`);
  }
  const start = header + LOCAL_HEADER_BYTES + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
  if (start + compressedSize > view.byteLength) {
    const place = `outside the ${view.byteLength}-byte archive`;
    throw failure('office_file_damaged', `zip: entry ${name} declares ${compressedSize} bytes at ${start}, ${place}`);
  }
  return start;
}

function readEntry(archive: Uint8Array, entry: ZipEntry): Uint8Array<ArrayBuffer> {
  const { name, method, dataStart, compressedSize, size } = entry;
  const data = archive.subarray(dataStart, dataStart + compressedSize);
  if (method === STORED && compressedSize === size) return data.slice();
  if (method !== DEFLATED) throw cannotInflate(name, method === STORED ? 'its sizes differ' : `method ${method}`);
  // Don't allocate the declared size if the data can't become that large.
  const output = new Uint8Array(Math.min(size, data.length * MAX_GROWTH) + 1);
  let length: number;
  try {
    length = data.length <= SHORT_BYTES ? inflateSync(data, { out: output }).length : inflateInPieces(data, output);
  } catch (error) {
    throw cannotInflate(name, error instanceof Error ? error.message || error.name : String(error));
  }
  // The buffer is one byte larger than declared, so a full buffer means that the declared size is wrong.
  if (length > size) throw rejected(`part ${name} inflates to more than its declared ${size} bytes`);
  return output.subarray(0, length);
}

/** Stops as soon as the output is full. */
function inflateInPieces(data: Uint8Array, output: Uint8Array): number {
  let length = 0;
  const inflate = new Inflate((piece) => {
    output.set(piece.subarray(0, output.length - length), length);
    length = Math.min(length + piece.length, output.length);
  });
  for (let at = 0; at < data.length && length < output.length; at += PIECE_BYTES) {
    inflate.push(data.subarray(at, at + PIECE_BYTES), at + PIECE_BYTES >= data.length);
  }
  return length;
}

function failure(code: ZipErrorCode, message: string): CodedError {
  return codedError(code, { message });
}

function corruptDirectory(): CodedError {
  return failure('office_file_damaged', 'zip: corrupt central directory');
}

function rejected(reason: string): CodedError {
  return failure('office_file_too_large', `zip rejected: ${reason}`);
}

function cannotInflate(name: string, reason: string): CodedError {
  return failure('office_file_damaged', `zip rejected: part ${name} cannot be inflated: ${reason}`);
}
