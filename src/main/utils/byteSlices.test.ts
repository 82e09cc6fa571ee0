/*
 * Compares the sliced helpers with Node's one-step results for a large, a small and an empty
 * input.
 */
import { createHash } from 'node:crypto';
import { expect, it } from 'vitest';
import { copyOf, decodeBase64, SLICE_BYTES } from './byteSlices.ts';
import { sha256Of } from './contentHash.ts';

const bytes = Buffer.from(Array.from({ length: 1000 }, (_, index) => index % 251));
/**
 * 2.5 slices are 2,621,440 bytes, rounded up to 2622 copies of 1000 bytes, so the last slice is a
 * partial one.
 */
const large = Buffer.concat(Array(Math.ceil((2.5 * SLICE_BYTES) / bytes.length)).fill(bytes));

it.each([large, bytes, Buffer.alloc(0)])('gives the same results in slices as in one step', async (source) => {
  expect((await copyOf(source)).equals(source)).toBe(true);
  expect(await sha256Of(source)).toBe(createHash('sha256').update(source).digest('hex'));
  const text = source.toString('base64');
  expect((await decodeBase64(text)).equals(source)).toBe(true);
  // The line breaks shift the groups of four characters.
  expect((await decodeBase64(text.replace(/.{76}/g, '$&\r\n'))).equals(source)).toBe(true);
  expect((await decodeBase64(source.toString('base64url'))).equals(source)).toBe(true);
});
