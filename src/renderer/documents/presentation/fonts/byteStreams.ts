/** Reads and writes the big-endian numbers of font files. Reading past the end throws. */

export interface ByteReader {
  u8(): number;
  u16(): number;
  s16(): number;
  u32(): number;
  bytes(count: number): Uint8Array;
  seek(position: number): void;
}

export function createByteReader(data: Uint8Array): ByteReader {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
  let at = 0;
  const moved = (count: number) => {
    at += count;
    return at - count;
  };
  return {
    u8: () => view.getUint8(moved(1)),
    u16: () => view.getUint16(moved(2)),
    s16: () => view.getInt16(moved(2)),
    u32: () => view.getUint32(moved(4)),
    bytes(count) {
      if (at + count > data.length) throw new RangeError('font: a table is cut off');
      return data.subarray(moved(count), at);
    },
    seek(position) {
      at = position;
    },
  };
}

export interface ByteWriter {
  readonly length: number;
  u8(value: number): void;
  u16(value: number): void;
  u32(value: number): void;
  bytes(data: Uint8Array): void;
  /** Overwrites a number. */
  setU16(position: number, value: number): void;
  /** Returns a copy of the written bytes. */
  result(): Uint8Array<ArrayBuffer>;
}

export function createByteWriter(): ByteWriter {
  let data = new Uint8Array(1024);
  let length = 0;
  const grow = (count: number) => {
    if (length + count > data.length) {
      const larger = new Uint8Array(Math.max(data.length * 2, length + count));
      larger.set(data);
      data = larger;
    }
    length += count;
    return length - count;
  };
  const put = (position: number, value: number, size: number) => {
    for (let index = 0; index < size; index++) data[position + index] = value >>> (8 * (size - 1 - index));
  };
  return {
    get length() {
      return length;
    },
    u8: (value) => put(grow(1), value, 1),
    u16: (value) => put(grow(2), value, 2),
    u32: (value) => put(grow(4), value, 4),
    bytes(added) {
      const position = grow(added.length);
      data.set(added, position);
    },
    setU16: (position, value) => put(position, value, 2),
    result: () => data.slice(0, length),
  };
}
