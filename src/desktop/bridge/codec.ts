/**
 * A value that JSON can't express. Bytes are appended to the JSON text unchanged, and a list records where in the value
 * they belong.
 */
interface Special {
  path: (string | number)[];
  /** Length of the bytes; absent for a constant. */
  bytes?: number;
  constant?: string;
}

export interface Codec {
  encode(value: unknown): Uint8Array<ArrayBuffer>;
  /** Encodes the same frame as several pieces, which avoids copying the bytes. */
  encodePieces(value: unknown): Uint8Array[];
  /** Copies the bytes out of the frame, unless `shared` allows them to remain views of it. */
  decode(frame: Uint8Array, options?: { shared?: boolean }): unknown;
}

/**
 * Encodes values into frames and decodes them, on both sides of the bridge. The function is sent to pages as source
 * text, so it must not use anything from outside its body. `clean` changes the JSON text of all frames.
 */
export function createCodec(clean: (json: string) => string = (json) => json): Codec {
  const { parse, stringify } = JSON;
  const encoder = new TextEncoder();
  const decoder = new TextDecoder();
  const constants: { [name: string]: unknown } = {
    undefined: undefined,
    NaN: Number.NaN,
    Infinity: Number.POSITIVE_INFINITY,
    '-Infinity': Number.NEGATIVE_INFINITY,
  };
  const lengthSize = 4;

  function asBytes(value: object): Uint8Array | null {
    if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
    return value instanceof ArrayBuffer ? new Uint8Array(value) : null;
  }

  /** Returns the value without its specials, or the same object if it contains none. */
  function extract(value: unknown, path: Special['path'], specials: Special[], chunks: Uint8Array[]): unknown {
    if (value === undefined || (typeof value === 'number' && !Number.isFinite(value))) {
      specials.push({ path: [...path], constant: `${value}` });
      return null;
    }
    if (typeof value !== 'object' || value === null) return value;
    const bytes = asBytes(value);
    if (bytes) {
      specials.push({ path: [...path], bytes: bytes.length });
      chunks.push(bytes);
      return null;
    }
    if ('toJSON' in value) return value;

    let copy: { [key: string]: unknown } | unknown[] | null = null;
    for (const [key, member] of Object.entries(value)) {
      // An undefined object member can be left out. An undefined list entry can't, because the entries after it would
      // move.
      if (member === undefined && !Array.isArray(value)) continue;
      path.push(key);
      const plain = extract(member, path, specials, chunks);
      path.pop();
      if (plain === member) continue;
      copy ??= Array.isArray(value) ? [...value] : { ...value };
      (copy as { [key: string]: unknown })[key] = plain;
    }
    return copy ?? value;
  }

  function restore(root: { value: unknown }, path: Special['path'], special: unknown) {
    let target = root as { [key: string]: unknown };
    let name: string | number = 'value';
    for (const key of path) {
      const next = target[name];
      // Only own properties are followed, so that a forged path can't reach a prototype.
      if (typeof next !== 'object' || next === null || !Object.hasOwn(next, key))
        throw new Error('bridge_frame_invalid');
      target = next as { [key: string]: unknown };
      name = key;
    }
    target[name] = special;
  }

  function encodePieces(value: unknown): Uint8Array[] {
    const specials: Special[] = [];
    const chunks: Uint8Array[] = [];
    const plain = extract(value, [], specials, chunks);
    const text = encoder.encode(clean(stringify([plain, specials])));
    const head = new Uint8Array(lengthSize + text.length);
    new DataView(head.buffer).setUint32(0, text.length);
    head.set(text, lengthSize);
    return [head, ...chunks];
  }

  return {
    encodePieces,
    encode(value) {
      const pieces = encodePieces(value);
      const frame = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0));
      let offset = 0;
      for (const piece of pieces) {
        frame.set(piece, offset);
        offset += piece.length;
      }
      return frame;
    },
    decode(frame, { shared = false } = {}) {
      const headEnd = lengthSize + new DataView(frame.buffer, frame.byteOffset, frame.byteLength).getUint32(0);
      const [value, specials] = parse(clean(decoder.decode(frame.subarray(lengthSize, headEnd)))) as [
        unknown,
        Special[],
      ];
      const root = { value };
      let offset = headEnd;
      for (const { path, bytes, constant } of specials) {
        const part = frame.subarray(offset, offset + (bytes ?? 0));
        const found = shared ? part : new Uint8Array(part);
        restore(root, path, bytes === undefined ? constants[`${constant}`] : found);
        offset += part.length;
      }
      return root.value;
    },
  };
}
