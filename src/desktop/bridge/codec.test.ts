/*
 * Sends values through encode and decode and compares the results, then checks that memory stays
 * separate and that a hand-made frame is refused.
 */
import { expect, test } from 'vitest';
import { createCodec } from './codec.ts';

const { encode, decode } = createCodec();

test.each([
  ['plain data', { a: [1, 'ä€', null, true], b: { c: -0.5 } }],
  ['bytes at any depth', [new Uint8Array([1]), { deep: [{ data: new Uint8Array([2, 3]) }], empty: new Uint8Array() }]],
  ['what JSON has no word for', [undefined, Number.NaN, Number.POSITIVE_INFINITY, [undefined, 1]]],
  ['nothing at all', undefined],
  ['names that a prototype has', JSON.parse('{"__proto__": {"constructor": 1}, "toString": "x"}')],
])('transfers %s unchanged', (_case, value) => {
  // Unlike toEqual, the strict comparison tells an undefined list entry from a missing one.
  expect(decode(encode(value))).toStrictEqual(value);
});

test('does not change the sender’s objects or share memory with them', () => {
  const bytes = Buffer.from('abc');
  const value = { bytes, list: [bytes] };
  const received = decode(encode(value)) as { bytes: Uint8Array };
  expect(value).toEqual({ bytes: Buffer.from('abc'), list: [Buffer.from('abc')] });
  // Node usually cuts small buffers out of a larger shared pool. A length of 3 shows that neither
  // the pool nor the whole frame came along.
  expect(received.bytes.buffer.byteLength).toBe(3);
});

test('does not let a forged path change a prototype', () => {
  // The value is an empty object, and the list asks for NaN at `__proto__.polluted`. Decoding must
  // stop at the first key, since `__proto__` isn't an own property of that object.
  const head = new TextEncoder().encode(JSON.stringify([{}, [{ path: ['__proto__', 'polluted'], constant: 'NaN' }]]));
  const frame = new Uint8Array(4 + head.length);
  // The frame starts with the length of the JSON text as four big-endian bytes, DataView's default
  // order, which decode reads back.
  new DataView(frame.buffer).setUint32(0, head.length);
  frame.set(head, 4);
  expect(() => decode(frame)).toThrow('bridge_frame_invalid');
  expect({}).not.toHaveProperty('polluted');
});
