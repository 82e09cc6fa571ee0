/*
 * Collects the output of the stream writer in memory and opens it with the yauzl-based loader, so
 * that another implementation checks the headers, sizes and checksums. The failure test needs only
 * the writer.
 */
import { buffer } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { loadZipArchive } from './zipArchive.ts';
import { zipStream } from './zipStream.ts';

async function* pieces(...texts: string[]) {
  for (const text of texts) yield Buffer.from(text);
}

it('writes compressed and uncompressed entries with names in any language', async () => {
  const bytes = await buffer(
    zipStream([
      { name: '도면/a.txt', read: () => pieces('one ', 'two') },
      { name: 'b.js', read: () => pieces('x'.repeat(100_000)), deflate: { level: 9 } },
      { name: 'empty', read: () => pieces() },
    ]),
  );
  const archive = await loadZipArchive(bytes);
  expect(archive.entries().map(({ name, size }) => [name, size])).toEqual([
    ['도면/a.txt', 7],
    ['b.js', 100_000],
    ['empty', 0],
  ]);
  expect(await archive.entry('도면/a.txt')?.text()).toBe('one two');
  expect(await archive.entry('b.js')?.text()).toBe('x'.repeat(100_000));
  // Stored without compression, b.js alone would take 100,000 bytes, so this proves that it was
  // deflated.
  expect(bytes.length).toBeLessThan(2000);
});

it('fails if a file can’t be read, compressed or not', async () => {
  async function* broken() {
    yield Buffer.from('a');
    throw new Error('disk failed');
  }
  // Without compression the error comes straight from the generator; with it, the deflate pipeline
  // must pass it on.
  for (const deflate of [undefined, { level: 9 }]) {
    await expect(buffer(zipStream([{ name: 'a', read: broken, deflate }]))).rejects.toThrow('disk failed');
  }
});
