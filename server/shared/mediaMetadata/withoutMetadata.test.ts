import { expect, it } from 'vitest';
import { findMetadata } from './findMetadata.ts';
import { type ByteRange, withoutMetadata } from './withoutMetadata.ts';

const PLACE = '+37.5665+126.9780/';

function box(type: string, ...content: (Buffer | string)[]): Buffer {
  const body = Buffer.concat(content.map((part) => Buffer.from(part as string)));
  const header = Buffer.from(`0000${type}`);
  header.writeUInt32BE(8 + body.length);
  return Buffer.concat([header, body]);
}

it('streams a video without the place where it was made', async () => {
  // Longer than the part that is read at once to find the metadata.
  const images = 'IMAGE'.repeat(20_000);
  const film = Buffer.concat([box('ftyp', 'isom'), box('mdat', images), box('moov', box('udta', PLACE))]);
  async function* stream({ start, end }: ByteRange = { start: 0, end: film.length - 1 }) {
    for (let from = start; from <= end; from += 1_000)
      yield Buffer.from(film.subarray(from, Math.min(from + 1_000, end + 1)));
  }
  const sent = Buffer.concat(await Array.fromAsync(withoutMetadata(film.length, stream)));
  expect(sent.length).toBe(film.length);
  expect(sent.toString('latin1')).toContain(images);
  expect(sent.toString('latin1')).not.toContain(PLACE);
});

it('reads a damaged video that claims billions of samples and chunks', async () => {
  const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer).swap32();
  const billions = 0xffffffff;
  const tables = [
    box('stsc', numbers(0, 1, 1, billions, 1)),
    box('stsz', numbers(0, 1, billions)),
    box('stco', numbers(0, billions, 8)),
  ];
  const media = box('mdia', box('hdlr', numbers(0, 0), 'meta'), box('minf', box('stbl', ...tables)));
  const film = Buffer.concat([box('ftyp', 'isom'), box('moov', box('trak', media))]);
  const read = async (position: number, length: number) => film.subarray(position, position + length);
  const masks = await findMetadata({ size: film.length, read });
  expect(masks).toHaveLength(3);
});
