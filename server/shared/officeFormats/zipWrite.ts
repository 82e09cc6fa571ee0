/**
 * Packs the parts of an office file into a ZIP archive. All headers have the same date and the compressor gives the
 * same result everywhere, so equal parts give equal files. Supports only the ZIP features that office programs need.
 */
import { deflateSync } from 'fflate';
import { codedError } from '../../../src/shared/errors/codedError.ts';
import { crc32 } from './crc32.ts';

export interface ZipPart {
  /** Path inside the archive. */
  name: string;
  data?: Uint8Array | string;
  /**
   * Stores the part uncompressed, for files that readers check before they decompress anything, and for compressed
   * data.
   */
  store?: boolean;
}

const MAX_PARTS = 65_535;
const MAX_NAME_BYTES = 1024;
const MAX_OFFSET = 0xffffffff;

const VERSION = 20;
const UTF8_FLAG = 0x0800;
const DOS_TIME = 0;
/** 1 January 1980, the earliest date of the format. */
const DOS_DATE = 0x0021;

export function writeZip(parts: readonly ZipPart[]): Uint8Array<ArrayBuffer> {
  if (parts.length < 1 || parts.length > MAX_PARTS) throw codedError('office_zip_parts_invalid');
  const names = new Set<string>();
  const local: Uint8Array[] = [];
  const central: Uint8Array[] = [];
  let offset = 0;
  for (const part of parts) {
    const name = new TextEncoder().encode(part.name);
    if (!isPartName(part.name, name.length) || names.has(part.name)) throw codedError('office_zip_parts_invalid');
    names.add(part.name);
    const data = typeof part.data === 'string' ? new TextEncoder().encode(part.data) : (part.data ?? new Uint8Array());
    const stored = part.store ? data : deflateSync(data, { level: 6 });
    const facts = factsOf(part.store ? 0 : 8, crc32(data), stored.length, data.length, name.length);
    local.push(header([4, 0x04034b50], [2, VERSION], ...facts), name, stored);
    central.push(
      header(
        [4, 0x02014b50],
        [2, VERSION],
        [2, VERSION],
        ...facts,
        // No comment, first disk, no attributes.
        [2, 0],
        [2, 0],
        [2, 0],
        [4, 0],
        [4, offset],
      ),
      name,
    );
    offset += 30 + name.length + stored.length;
    if (offset > MAX_OFFSET) throw codedError('office_zip_too_large');
  }
  const directory = joined(central);
  const end = header(
    [4, 0x06054b50],
    [2, 0],
    [2, 0],
    [2, parts.length],
    [2, parts.length],
    [4, directory.length],
    [4, offset],
    [2, 0],
  );
  return joined([...local, directory, end]);
}

type Field = readonly [size: 2 | 4, value: number];

/** The fields that both headers of a part share, from its flags to the length of its extra fields. */
function factsOf(method: number, checksum: number, storedSize: number, size: number, nameLength: number): Field[] {
  return [
    [2, UTF8_FLAG],
    [2, method],
    [2, DOS_TIME],
    [2, DOS_DATE],
    [4, checksum],
    [4, storedSize],
    [4, size],
    [2, nameLength],
    [2, 0],
  ];
}

function header(...fields: readonly Field[]): Uint8Array {
  const bytes = new Uint8Array(fields.reduce((length, [size]) => length + size, 0));
  const view = new DataView(bytes.buffer);
  let at = 0;
  for (const [size, value] of fields) {
    if (size === 2) view.setUint16(at, value, true);
    else view.setUint32(at, value, true);
    at += size;
  }
  return bytes;
}

function joined(pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}

/** Rejects paths that could be unpacked outside of the target folder. */
function isPartName(name: string, byteLength: number): boolean {
  return byteLength > 0 && byteLength <= MAX_NAME_BYTES && !name.startsWith('/') && !name.includes('..');
}
