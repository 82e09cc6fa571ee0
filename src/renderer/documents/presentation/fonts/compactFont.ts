/** Unpacks a MicroType Express font into a TrueType font. */
import { type ByteReader, createByteReader, createByteWriter } from './byteStreams.ts';
import { copyGlyph } from './glyphs.ts';
import { unpackLzBlock } from './lzcomp.ts';

/** `hdmx` and `VDMX` have a special compression, and modern programs don't use them. `loca` is computed. */
const DROPPED = new Set(['hdmx', 'VDMX', 'loca']);

export function unpackCompactFont(data: Uint8Array): Uint8Array<ArrayBuffer> {
  const header = createByteReader(data);
  const version = header.u8();
  header.bytes(3);
  const starts = [10, readU24(header), readU24(header), data.length];
  const [tables, pushData, code] = [0, 1, 2].map((index) =>
    unpackLzBlock(data.subarray(starts[index], starts[index + 1]), version),
  );
  if (!tables || !pushData || !code) throw new Error('font: a block is missing');

  const reader = createByteReader(tables);
  const type = reader.u32();
  const entries = readDirectory(reader);
  const font = new Map<string, Uint8Array>();
  for (const { tag, offset, length } of entries) {
    if (DROPPED.has(tag) || tag === 'glyf') continue;
    reader.seek(offset);
    font.set(tag, tag === 'cvt ' ? unpackControlValues(reader) : reader.bytes(length).slice());
  }
  const glyf = entries.find(({ tag }) => tag === 'glyf');
  if (glyf) {
    reader.seek(glyf.offset);
    addGlyphs(font, { glyphs: reader, pushData: createByteReader(pushData), code: createByteReader(code) });
  }
  return writeFont(type, font);
}

function readU24(reader: ByteReader): number {
  return reader.u8() * 65_536 + reader.u16();
}

function readDirectory(reader: ByteReader): { tag: string; offset: number; length: number }[] {
  const count = reader.u16();
  reader.bytes(6);
  return Array.from({ length: count }, () => {
    const tag = String.fromCharCode(...reader.bytes(4));
    reader.u32();
    return { tag, offset: reader.u32(), length: reader.u32() };
  });
}

/** Decodes the `cvt` table, which is delta-encoded. */
function unpackControlValues(reader: ByteReader): Uint8Array {
  const output = createByteWriter();
  let value = 0;
  for (let left = reader.u16(); left > 0; left--) {
    const code = reader.u8();
    if (code >= 248) value += 238 * (code - 247) + reader.u8();
    else if (code >= 239) value -= 238 * (code - 239) + reader.u8();
    else value += code === 238 ? reader.s16() : code;
    output.u16(value);
  }
  return output.result();
}

/** Adds the `glyf` table and computes the `loca` table. */
function addGlyphs(font: Map<string, Uint8Array>, streams: Parameters<typeof copyGlyph>[0]): void {
  const [head, maxp] = [font.get('head'), font.get('maxp')];
  if (!head || !maxp || head.length < 54 || maxp.length < 6) throw new Error('font: a table is missing');
  const glyphs = createByteWriter();
  const places = createByteWriter();
  places.u32(0);
  for (let left = new DataView(maxp.buffer, maxp.byteOffset).getUint16(4); left > 0; left--) {
    copyGlyph(streams, glyphs);
    while (glyphs.length % 4 !== 0) glyphs.u8(0);
    places.u32(glyphs.length);
  }
  // The `loca` table uses the long format.
  new DataView(head.buffer, head.byteOffset).setUint16(50, 1);
  font.set('glyf', glyphs.result()).set('loca', places.result());
}

function writeFont(type: number, tables: ReadonlyMap<string, Uint8Array>): Uint8Array<ArrayBuffer> {
  const sorted = [...tables].sort(([a], [b]) => (a < b ? -1 : 1));
  const power = Math.floor(Math.log2(sorted.length));
  const output = createByteWriter();
  output.u32(type);
  for (const value of [sorted.length, 16 * 2 ** power, power, 16 * (sorted.length - 2 ** power)]) output.u16(value);
  let offset = 12 + 16 * sorted.length;
  for (const [tag, data] of sorted) {
    for (const character of tag) output.u8(character.charCodeAt(0));
    for (const value of [checksum(data), offset, data.length]) output.u32(value);
    offset += Math.ceil(data.length / 4) * 4;
  }
  for (const [, data] of sorted) {
    output.bytes(data);
    while (output.length % 4 !== 0) output.u8(0);
  }
  return output.result();
}

function checksum(data: Uint8Array): number {
  let sum = 0;
  for (const [index, byte] of data.entries()) sum = (sum + (byte << (24 - 8 * (index % 4)))) | 0;
  return sum;
}
