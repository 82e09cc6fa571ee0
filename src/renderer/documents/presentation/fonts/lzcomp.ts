/** Decompresses the LZ77 blocks of a MicroType Express font. */
import { createSymbolReader } from './adaptiveHuffman.ts';
import { type ByteWriter, createByteWriter } from './byteStreams.ts';
import { createLzBitReader } from './lzBits.ts';

const LENGTH_RANGE = 8;
const DISTANCE_BITS = 3;
/** From this distance on, the real length is one more than the encoded one. */
const FAR = 512;
/** The initial dictionary of every block. */
const PRELOAD = createPreload();
/** Far more than the largest font. Without a limit, runs could fill the memory. */
const MAX_OUTPUT = 64 * 1024 * 1024;

function createPreload(): Uint8Array {
  const pairs = Array.from({ length: 32 }, (_, high) => Array.from({ length: 96 }, (__, low) => [high, low])).flat(2);
  const repeated = Array.from({ length: 256 }, (_, byte) => [byte, byte, byte, byte]).flat();
  return Uint8Array.from([...pairs, ...repeated]);
}

export function unpackLzBlock(data: Uint8Array, version: number): Uint8Array {
  const bits = createLzBitReader(data);
  const hasRuns = version !== 1 && bits.inputBit() === 1;
  const readDistancePart = createSymbolReader(1 << DISTANCE_BITS, bits);
  const readLengthPart = createSymbolReader(LENGTH_RANGE, bits);
  const size = bits.readValue(24);
  const rangeCount = distanceRanges(size);
  const single = 256 + LENGTH_RANGE * rangeCount;
  const readSymbol = createSymbolReader(single + 3, bits);

  const text = new Uint8Array(PRELOAD.length + size);
  text.set(PRELOAD);
  let at = PRELOAD.length;
  while (at < text.length) {
    const symbol = readSymbol();
    if (symbol < 256) text[at++] = symbol;
    else if (symbol >= single) {
      // Copies the byte 2, 4 or 6 positions before.
      text[at] = text[at - 2 * (symbol - single + 1)] ?? 0;
      at++;
    } else {
      let length = readLength(symbol - 256, readLengthPart);
      let distance = 0;
      for (let part = Math.floor((symbol - 256) / LENGTH_RANGE); part >= 0; part--) {
        distance = (distance << DISTANCE_BITS) | readDistancePart();
      }
      distance += 1;
      if (distance >= FAR) length++;
      const start = at - distance - length + 1;
      if (start < 0 || at + length > text.length) throw new Error('font: a copy reaches out of its block');
      for (let index = 0; index < length; index++) text[at++] = text[start + index] ?? 0;
    }
  }
  const own = text.subarray(PRELOAD.length);
  return hasRuns ? expandRuns(own) : own;
}

/** The number of symbols for the longest distance. */
function distanceRanges(size: number): number {
  let count = 1;
  while (2 ** (DISTANCE_BITS * count) < size) count++;
  return count;
}

/** Each symbol has two bits of the length, and one that says whether more follow. */
function readLength(first: number, readPart: () => number): number {
  let part = first % LENGTH_RANGE;
  let value = part & 3;
  while (part & 4) {
    part = readPart();
    value = value * 4 + (part & 3);
    if (value > MAX_OUTPUT) throw new Error('font: a copy is too long');
  }
  return value + 2;
}

function expandRuns(packed: Uint8Array): Uint8Array {
  const output = createByteWriter();
  const decoder = createRunLengthDecoder(output);
  for (const byte of packed) decoder.save(byte);
  return output.result();
}

/** The first byte defines the escape byte that starts a run. */
export function createRunLengthDecoder(output: ByteWriter): { save: (byte: number) => void } {
  let marker: number | undefined;
  let state: 'plain' | 'count' | 'byte' = 'plain';
  let count = 0;
  return {
    save(byte) {
      if (marker === undefined) marker = byte;
      else if (state === 'byte') {
        if (output.length + count > MAX_OUTPUT) throw new Error('font: a block is too long');
        for (let index = 0; index < count; index++) output.u8(byte);
        state = 'plain';
      } else if (state === 'count') {
        count = byte;
        if (byte === 0) output.u8(marker);
        state = byte === 0 ? 'plain' : 'byte';
      } else if (byte === marker) state = 'count';
      else output.u8(byte);
    },
  };
}
