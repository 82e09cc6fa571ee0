export interface LzBitReader {
  /** The highest bit of each byte comes first. */
  inputBit(): number;
  readValue(bitCount: number): number;
}

export function createLzBitReader(bytes: Uint8Array): LzBitReader {
  let position = 0;
  let rest = 0;
  let byte = 0;
  function inputBit(): number {
    if (rest === 0) {
      const next = bytes[position++];
      if (next === undefined) throw new Error('unexpected end of LZ stream');
      byte = next;
      rest = 8;
    }
    return (byte >> --rest) & 1;
  }
  return {
    inputBit,
    readValue(bitCount) {
      let value = 0;
      for (let index = 0; index < bitCount; index++) value = value * 2 + inputBit();
      return value;
    },
  };
}
