import { crc32 as platformCrc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { partsOf } from './testParts.ts';
import { writeZip } from './zipWrite.ts';

const text = 'text '.repeat(1000);

test('writes an archive from which other programs read every part', () => {
  const parts = { mimetype: 'a', '한글/본문.xml': text, empty: '', Empty: '' };
  const archive = writeZip(Object.entries(parts).map(([name, data]) => ({ name, data, store: name === 'mimetype' })));
  expect(partsOf(archive)).toEqual(parts);
  expect(archive).toEqual(
    writeZip(Object.entries(parts).map(([name, data]) => ({ name, data, store: name === 'mimetype' }))),
  );
});

test('writes the header fields that the format requires', () => {
  const data = new TextEncoder().encode(text);
  const archive = writeZip([{ name: 'a.xml', data }]);
  const view = new DataView(archive.buffer);
  const end = archive.length - 22;
  const directory = view.getUint32(end + 16, true);
  const storedSize = directory - 30 - 5;
  expect([view.getUint16(end + 8, true), view.getUint16(end + 10, true), view.getUint32(end + 12, true)]).toEqual([
    1, 1, 51,
  ]);
  for (const start of [0, directory + 2]) {
    const facts = [4, 6, 8, 10, 12].map((at) => view.getUint16(start + at, true));
    expect(facts).toEqual([20, 0x0800, 8, 0, 0x0021]);
    const sizes = [14, 18, 22].map((at) => view.getUint32(start + at, true));
    expect(sizes).toEqual([platformCrc32(data), storedSize, data.length]);
  }
});

test.each([
  ['no parts', []],
  ['an empty name', ['']],
  ['a name twice', ['a', 'a']],
  ['a name from the root', ['/a']],
  ['a name that climbs', ['a/../b']],
  ['a name too long', ['가'.repeat(342)]],
  ['too many parts', Array.from({ length: 65_536 }, (_, index) => String(index))],
])('%s is refused', (_case, names) => {
  expect(() => writeZip(names.map((name) => ({ name })))).toThrow('office_zip_parts_invalid');
});
