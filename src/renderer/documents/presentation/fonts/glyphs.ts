/** Converts the glyphs of a MicroType Express font to the `glyf` format. */
import type { ByteReader, ByteWriter } from './byteStreams.ts';

/** The three data streams: outlines, push data and instructions. */
export interface GlyphStreams {
  glyphs: ByteReader;
  pushData: ByteReader;
  code: ByteReader;
}

interface GlyphPoint {
  dx: number;
  dy: number;
  onCurve: boolean;
}

const HAS_BOUNDS = 0x7fff;

/** Writes nothing for glyphs without an outline, such as the space. */
export function copyGlyph(streams: GlyphStreams, output: ByteWriter): void {
  const count = streams.glyphs.s16();
  if (count < 0) copyCompositeGlyph(streams, output);
  else if (count === HAS_BOUNDS) copySimpleGlyph(streams, output, streams.glyphs.s16(), true);
  else copySimpleGlyph(streams, output, count, false);
}

function copySimpleGlyph(streams: GlyphStreams, output: ByteWriter, contourCount: number, hasBounds: boolean): void {
  const { glyphs } = streams;
  const written = hasBounds ? glyphs.bytes(8) : undefined;
  if (contourCount <= 0) return;
  let last = -1;
  const ends = Array.from({ length: contourCount }, (_, index) => {
    last += readUnsigned(glyphs) + (index === 0 ? 1 : 0);
    return last;
  });
  const flags = glyphs.bytes(last + 1);
  const points = Array.from(flags, (flag) => readPoint(flag, glyphs));
  output.u16(contourCount);
  if (written) output.bytes(written);
  else for (const bound of pointBounds(points)) output.u16(bound);
  for (const end of ends) output.u16(end);
  copyInstructions(streams, output);
  writePoints(points, output);
}

function pointBounds(points: readonly GlyphPoint[]): number[] {
  let [x, y] = [0, 0];
  const bounds = [
    Number.POSITIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
  ];
  const [left = 0, bottom = 0, right = 0, top = 0] = points.reduce(
    ([minX = 0, minY = 0, maxX = 0, maxY = 0], { dx, dy }) => {
      x += dx;
      y += dy;
      return [Math.min(minX, x), Math.min(minY, y), Math.max(maxX, x), Math.max(maxY, y)];
    },
    bounds,
  );
  return [left, bottom, right, top];
}

/** The flag defines the number of bits and the signs of both distances. */
function readPoint(byte: number, glyphs: ByteReader): GlyphPoint {
  const flag = byte & 0x7f;
  const signed = (bit: number, size: number) => (flag & bit ? size : -size);
  const point = (dx: number, dy: number) => ({ dx, dy, onCurve: (byte & 0x80) === 0 });
  if (flag < 10) return point(0, signed(1, ((flag & 14) << 7) + glyphs.u8()));
  if (flag < 20) return point(signed(1, (((flag - 10) & 14) << 7) + glyphs.u8()), 0);
  if (flag < 84) {
    const [base, both] = [flag - 20, glyphs.u8()];
    return point(signed(1, 1 + (base & 0x30) + (both >> 4)), signed(2, 1 + ((base & 0x0c) << 2) + (both & 15)));
  }
  if (flag < 120) {
    const base = flag - 84;
    const dx = 1 + (Math.floor(base / 12) << 8) + glyphs.u8();
    return point(signed(1, dx), signed(2, 1 + (((base % 12) >> 2) << 8) + glyphs.u8()));
  }
  if (flag < 124) {
    const [first, middle, last] = [glyphs.u8(), glyphs.u8(), glyphs.u8()];
    return point(signed(1, (first << 4) + (middle >> 4)), signed(2, ((middle & 15) << 8) + last));
  }
  const dx = glyphs.u16();
  return point(signed(1, dx), signed(2, glyphs.u16()));
}

const ON_CURVE = 1;

function writePoints(points: readonly GlyphPoint[], output: ByteWriter): void {
  for (const { dx, dy, onCurve } of points) {
    output.u8((onCurve ? ON_CURVE : 0) | distanceFlags(dx, 0x02, 0x10) | distanceFlags(dy, 0x04, 0x20));
  }
  for (const side of ['dx', 'dy'] as const) {
    for (const point of points) {
      const distance = point[side];
      if (distance === 0) continue;
      if (Math.abs(distance) < 256) output.u8(Math.abs(distance));
      else output.u16(distance);
    }
  }
}

/** `sameOrPositive` is the sign of a short distance. Without the `short` flag, it means a distance of 0. */
function distanceFlags(distance: number, short: number, sameOrPositive: number): number {
  if (distance === 0) return sameOrPositive;
  if (Math.abs(distance) >= 256) return 0;
  return distance > 0 ? short | sameOrPositive : short;
}

const WORDS = 0x0001;
const SCALE = 0x0008;
const MORE = 0x0020;
const TWO_SCALES = 0x0040;
const TWO_BY_TWO = 0x0080;
const INSTRUCTIONS = 0x0100;

/** Copies a glyph composed of others, such as a letter with an accent. */
export function copyCompositeGlyph(streams: GlyphStreams, output: ByteWriter): void {
  const { glyphs } = streams;
  output.u16(-1);
  output.bytes(glyphs.bytes(8));
  let flags: number;
  do {
    flags = glyphs.u16();
    const transform = flags & TWO_BY_TWO ? 8 : flags & TWO_SCALES ? 4 : flags & SCALE ? 2 : 0;
    output.u16(flags);
    output.bytes(glyphs.bytes(2 + (flags & WORDS ? 4 : 2) + transform));
  } while (flags & MORE);
  if (flags & INSTRUCTIONS) copyInstructions(streams, output);
}

function copyInstructions({ glyphs, pushData, code }: GlyphStreams, output: ByteWriter): void {
  const lengthAt = output.length;
  output.u16(0);
  writePushes(readPushData(readUnsigned(glyphs), pushData), output);
  output.bytes(code.bytes(readUnsigned(glyphs)));
  output.setU16(lengthAt, output.length - lengthAt - 2);
}

/** These two codes repeat the number before the last one. */
const REPEAT_ONCE = 0xfb;
const REPEAT_TWICE = 0xfc;

function readPushData(count: number, pushData: ByteReader): number[] {
  const values: number[] = [];
  while (values.length < count) {
    const code = pushData.u8();
    if (code !== REPEAT_ONCE && code !== REPEAT_TWICE) {
      values.push(readSigned(code, pushData));
      continue;
    }
    const repeated = values.at(-2) ?? 0;
    values.push(repeated, readSigned(pushData.u8(), pushData), repeated);
    if (code === REPEAT_TWICE) values.push(readSigned(pushData.u8(), pushData), repeated);
  }
  return values;
}

/** Consecutive numbers of the same size are pushed by a single instruction. */
function writePushes(values: readonly number[], output: ByteWriter): void {
  const isByte = (value: number | undefined) => value !== undefined && value >= 0 && value < 256;
  for (let start = 0; start < values.length; ) {
    const areBytes = isByte(values[start]);
    let end = start + 1;
    while (end < values.length && end - start < 255 && isByte(values[end]) === areBytes) end++;
    const count = end - start;
    if (count <= 8) output.u8((areBytes ? 0xb0 : 0xb8) + count - 1);
    else {
      output.u8(areBytes ? 0x40 : 0x41);
      output.u8(count);
    }
    for (const value of values.slice(start, end)) areBytes ? output.u8(value) : output.u16(value);
    start = end;
  }
}

/** Small numbers take one byte. */
export function readUnsigned(reader: ByteReader): number {
  const code = reader.u8();
  if (code === 253) return reader.u16();
  if (code === 254) return 506 + reader.u8();
  return code === 255 ? 253 + reader.u8() : code;
}

function readSigned(code: number, reader: ByteReader): number {
  if (code === 253) return reader.s16();
  if (code === 250) return -readSigned(reader.u8(), reader);
  if (code === 254) return 500 + reader.u8();
  return code === 255 ? 250 + reader.u8() : code;
}
