import { zipSync } from 'fflate';
import { describe, expect, test } from 'vitest';
import { codeOf } from '../errors/codedError.ts';
import { readZipArchive, scanZipCentralDirectory } from './zipArchive.ts';
import { moveZipFilesToFront } from './zipOrder.ts';

const LIMITS = { maxParts: 10, maxPartBytes: 10_000_000, maxTotalBytes: 12_000_000 };
const SMALL = { 'a.xml': new TextEncoder().encode('<a/>'), 'folder/': new Uint8Array(), 'b.bin': new Uint8Array(500) };

const HEADER = 0x04034b50;
const DIRECTORY = 0x02014b50;
const END = 0x06054b50;

/** Overwrites a value in the first record with this signature. */
function patched(bytes: Uint8Array, signature: number, offset: number, value: number, size: 2 | 4 = 2): Uint8Array {
  const copy = bytes.slice();
  const view = new DataView(copy.buffer);
  let at = 0;
  while (view.getUint32(at, true) !== signature) at++;
  if (size === 2) view.setUint16(at + offset, value, true);
  else view.setUint32(at + offset, value, true);
  return copy;
}

function failure(bytes: Uint8Array, limits = LIMITS): [code: string | null, message: string] {
  try {
    readZipArchive(bytes, limits);
  } catch (error) {
    return [codeOf(error), (error as Error).message];
  }
  return [null, 'opened'];
}

describe('reads files in the order of the archive, without folders', () => {
  test.each([
    ['deflated', zipSync(SMALL)],
    ['stored', zipSync(SMALL, { level: 0 })],
    ['with the longest comment', withComment(zipSync(SMALL), 0xffff)],
    ['with data before it', patchedPrefix()],
  ])('%s', (_name, bytes) => {
    const files = readZipArchive(bytes, LIMITS);
    expect([...files.keys()]).toEqual(['a.xml', 'b.bin']);
    expect(new TextDecoder().decode(files.get('a.xml'))).toBe('<a/>');
    expect(files.get('b.bin')).toEqual(new Uint8Array(500));
  });
});

function withComment(bytes: Uint8Array, length: number): Uint8Array {
  const longer = new Uint8Array(bytes.length + length);
  longer.set(bytes);
  return patched(longer, END, 20, length & 0xffff);
}

/** A view into a larger buffer, as files often come out of a worker's message. */
function patchedPrefix(): Uint8Array {
  const bytes = zipSync(SMALL);
  const larger = new Uint8Array(bytes.length + 7);
  larger.set(bytes, 7);
  return larger.subarray(7);
}

test('throws an error with a code and a reason', () => {
  const archive = zipSync(SMALL);
  const office = Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0, 0, 0, 0, 0);
  const cases: [Uint8Array, string, RegExp][] = [
    [new Uint8Array(), 'office_file_damaged', /end of central directory not found/],
    [archive.slice(0, -30), 'office_file_damaged', /end of central directory not found/],
    [withComment(archive, 0x10000), 'office_file_damaged', /end of central directory not found/],
    [office, 'office_file_encrypted', /zip/],
    [patched(patched(archive, DIRECTORY, 8, 1), HEADER, 6, 1), 'office_file_encrypted', /encrypted entries/],
    [patched(archive, DIRECTORY, 8, 1), 'office_file_damaged', /corrupt central directory/],
    [patched(archive, END, 10, 0xffff), 'office_file_too_large', /zip64/],
    [patched(archive, END, 16, 5, 4), 'office_file_damaged', /corrupt central directory/],
    [patched(archive, DIRECTORY, 42, 3, 4), 'office_file_damaged', /local header for a.xml/],
    [patched(archive, DIRECTORY, 20, 0xffffff, 4), 'office_file_damaged', /entry a.xml declares 16777215 bytes/],
    [patched(archive, DIRECTORY, 10, 12), 'office_file_damaged', /a.xml cannot be inflated: method 12/],
  ];
  for (const [bytes, code, message] of cases) {
    expect(failure(bytes)).toEqual([code, expect.stringMatching(message)]);
  }
});

describe('refuses ZIP bombs:', () => {
  const bomb = zipSync({ 'bomb.xml': new Uint8Array(9_000_000) });
  const two = zipSync({ 'a.xml': new Uint8Array(9_000_000), 'b.xml': new Uint8Array(9_000_000) });
  test.each([
    ['one large file', bomb, { ...LIMITS, maxPartBytes: 1_000_000 }, /part bomb.xml declares 9000000/],
    ['all files together', two, LIMITS, /total uncompressed size 18000000/],
    [
      'a file with a wrong size in its header',
      patched(bomb, DIRECTORY, 24, 100, 4),
      LIMITS,
      /more than its declared 100 bytes/,
    ],
    ['too many files', zipSync(SMALL), { ...LIMITS, maxParts: 1 }, /2 parts exceeds the 1 limit/],
  ])('%s', (_name, bytes, limits, message) => {
    expect(failure(bytes, limits)).toEqual(['office_file_too_large', expect.stringMatching(message)]);
  });
});

test("returns the offset of each file's data", () => {
  const archive = zipSync({ 'a.txt': new TextEncoder().encode('hello') }, { level: 0 });
  const [entry] = scanZipCentralDirectory(archive);
  expect(entry).toMatchObject({ name: 'a.txt', size: 5, compressedSize: 5, method: 0 });
  expect(new TextDecoder().decode(archive.subarray(entry?.dataStart, (entry?.dataStart ?? 0) + 5))).toBe('hello');
});

test('moves files to the front without changing any', () => {
  const [a, b, c] = [1, 2, 3].map((seed) => Uint8Array.from({ length: 300 }, (_, index) => (index * seed * 7) % 251));
  const bytes = zipSync({ 'a.bin': a!, 'b.bin': b!, 'c.bin': [c!, { level: 0 }] });
  const moved = moveZipFilesToFront(bytes, ['c.bin', 'b.bin']);
  const starts = scanZipCentralDirectory(moved).sort((one, other) => one.dataStart - other.dataStart);
  expect(starts.map(({ name }) => name)).toEqual(['c.bin', 'b.bin', 'a.bin']);
  expect(readZipArchive(moved, LIMITS)).toEqual(readZipArchive(bytes, LIMITS));
});
