/**
 * Writes a ZIP archive as a stream, for files that are too large for the memory. Sizes and checksums are written after
 * each entry, so every file is read only once. The runtime calculates the checksums, which is ten times as fast as a
 * library.
 */
import { pipeline, Readable } from 'node:stream';
import { constants, crc32, createDeflateRaw, type ZlibOptions } from 'node:zlib';

export interface ZipStreamEntry {
  /** Uses slashes, but doesn't start with one. */
  name: string;
  /** Called when the entry is written, so that only one file is open at a time. */
  read: () => AsyncIterable<Uint8Array> | Promise<AsyncIterable<Uint8Array>>;
  /** Without these options, the content is not compressed. */
  deflate?: ZlibOptions;
  modified?: Date;
}

/** Compresses base64 text of images as well as the default strategy, and five times as fast. */
export const HUFFMAN_ONLY: ZlibOptions = { strategy: constants.Z_HUFFMAN_ONLY };

interface WrittenEntry {
  name: Buffer;
  method: number;
  time: number;
  crc: number;
  size: number;
  packedSize: number;
  offset: number;
}

const STORED = 0;
const DEFLATED = 8;
/** The flags mean that the sizes follow the content, and that the name is UTF-8. */
const FLAGS = 0x0808;
const VERSION = 45;
const MADE_ON_UNIX = (3 << 8) | VERSION;
const REGULAR_FILE_OF_ITS_OWNER = 0o100600;
/** Replaces a value that only the ZIP64 records can contain. */
const LARGE = 0xffffffff;
const PACKED_PIECE_BYTES = 256 * 1024;

export async function* zipStream(
  entries: Iterable<ZipStreamEntry> | AsyncIterable<ZipStreamEntry>,
): AsyncGenerator<Uint8Array> {
  const written: WrittenEntry[] = [];
  let offset = 0;
  const counted = (bytes: Uint8Array) => {
    offset += bytes.length;
    return bytes;
  };

  for await (const { name, read, deflate, modified = new Date() } of entries) {
    const entry: WrittenEntry = {
      name: Buffer.from(name),
      method: deflate ? DEFLATED : STORED,
      time: dosTimeOf(modified),
      crc: 0,
      size: 0,
      packedSize: 0,
      offset,
    };
    yield counted(localHeader(entry));
    const content = measured(await read(), entry);
    for await (const bytes of deflate ? packed(content, deflate) : content) {
      entry.packedSize += bytes.length;
      yield counted(bytes);
    }
    if (Math.max(entry.size, entry.packedSize) >= LARGE) throw new Error(`zip entry is too large: ${name}`);
    yield counted(record(0x08074b50, [4, entry.crc], [4, entry.packedSize], [4, entry.size]));
    written.push(entry);
  }

  const start = offset;
  for (const entry of written) yield counted(centralRecord(entry));
  yield counted(endRecords(written.length, offset - start, start));
}

async function* measured(content: AsyncIterable<Uint8Array>, entry: WrittenEntry): AsyncGenerator<Uint8Array> {
  for await (const bytes of content) {
    entry.crc = crc32(bytes, entry.crc);
    entry.size += bytes.length;
    yield bytes;
  }
}

function packed(content: AsyncIterable<Uint8Array>, options: ZlibOptions): AsyncIterable<Uint8Array> {
  // An error in the source is passed on to the reader of the result.
  return pipeline(
    Readable.from(content, { objectMode: false }),
    createDeflateRaw({ chunkSize: PACKED_PIECE_BYTES, ...options }),
    () => {},
  );
}

function localHeader({ name, method, time }: WrittenEntry): Buffer {
  const fixed = record(0x04034b50, [2, VERSION], [2, FLAGS], [2, method], [4, time], [12, 0], [2, name.length], [2, 0]);
  return Buffer.concat([fixed, name]);
}

function centralRecord({ name, method, time, crc, size, packedSize, offset }: WrittenEntry): Buffer {
  const isFar = offset >= LARGE;
  const extra = isFar ? fields([2, 1], [2, 8], [8, offset]) : Buffer.alloc(0);
  const fixed = record(
    0x02014b50,
    [2, MADE_ON_UNIX],
    [2, VERSION],
    [2, FLAGS],
    [2, method],
    [4, time],
    [4, crc],
    [4, packedSize],
    [4, size],
    [2, name.length],
    [2, extra.length],
    // Comment length, disk number and internal attributes.
    [6, 0],
    [4, REGULAR_FILE_OF_ITS_OWNER * 0x10000],
    [4, isFar ? LARGE : offset],
  );
  return Buffer.concat([fixed, name, extra]);
}

/** Always writes the ZIP64 records, so that the format doesn't depend on the size. */
function endRecords(count: number, size: number, start: number): Buffer {
  return Buffer.concat([
    record(0x06064b50, [8, 44], [2, MADE_ON_UNIX], [2, VERSION], [8, 0], [8, count], [8, count], [8, size], [8, start]),
    record(0x07064b50, [4, 0], [8, start + size], [4, 1]),
    record(0x06054b50, [4, 0], [2, 0xffff], [2, 0xffff], [4, LARGE], [4, LARGE], [2, 0]),
  ]);
}

type Field = readonly [bytes: number, value: number];

function record(signature: number, ...values: Field[]): Buffer {
  return fields([4, signature], ...values);
}

/** Writes little-endian numbers one after another. */
function fields(...values: Field[]): Buffer {
  const bytes = Buffer.alloc(values.reduce((sum, [length]) => sum + length, 0));
  let position = 0;
  for (const [length, value] of values) {
    if (length === 8) bytes.writeBigUInt64LE(BigInt(value), position);
    else if (value !== 0) bytes.writeUIntLE(value, position, length);
    position += length;
  }
  return bytes;
}

/** Converts the time to the DOS format, which has steps of two seconds and starts in 1980. */
function dosTimeOf(date: Date): number {
  const years = Math.min(127, Math.max(0, date.getFullYear() - 1980));
  const day = (years << 9) | ((date.getMonth() + 1) << 5) | date.getDate();
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1);
  return day * 0x10000 + time;
}
