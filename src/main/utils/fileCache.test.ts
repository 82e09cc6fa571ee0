/*
 * Tests the file cache through its return values and the files it leaves in a temporary folder.
 * Calling `open` again creates a new cache object on the same folder, which stands in for a
 * restart. Several tests change the files between two such calls, so the second object has to cope
 * with what it finds.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { z } from 'zod';
import { createFileCache } from './fileCache.ts';

const KIND = {
  rootName: 'things-v2',
  legacyRootNames: ['things-v1'],
  magic: 'TESTFILE',
  maxHeaderBytes: 64,
  header: z.strictObject({ sizeBytes: z.int() }),
  configInvalid: 'things_config_invalid',
};
/** The file size of an entry with a body of 10 bytes. */
const FILE_BYTES = 12 + '{"sizeBytes":10}'.length + 10;
/**
 * A one-letter name becomes a key of 64 characters, and the entry's file is that key plus
 * `.cache`.
 */
const key = (name: string) => name.repeat(64);

let folder: string;
const at = (name: string) => path.join(folder, 'things-v2', name);
const open = (limits = {}) =>
  createFileCache(KIND, {
    getRoot: () => path.join(folder, 'things-v2'),
    maxBytes: 10_000,
    maxEntryBytes: 100,
    ...limits,
  });
/**
 * Use ASCII text only: the header takes its size from the character count, which has to equal the
 * byte count of the body.
 */
const entry = (text = 'ten bytes!') => ({ header: { sizeBytes: text.length }, body: Buffer.from(text) });

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'file-cache-'));
});
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }));

it('keeps the first entry of a key until it is removed, also after a restart', async () => {
  const cache = open();
  expect(await cache.write(key('a'), entry())).toBe(true);
  // The result is true although the new body is dropped: it tells that the key is stored, not that
  // this body was written.
  expect(await cache.write(key('a'), entry('another!!!'))).toBe(true);
  expect((await open().read(key('a')))?.body.toString()).toBe('ten bytes!');
  // Not awaited yet, so the next read starts while the removal is pending and still has to miss.
  const removal = cache.remove(key('a'));
  expect(await cache.read(key('a'))).toBeNull();
  expect(await removal).toBe(true);
  expect([await cache.remove(key('a')), await cache.has(key('a'))]).toEqual([false, false]);
  expect(fs.readdirSync(path.dirname(at('')))).toContain('things-v2');
  expect(fs.readdirSync(at(''))).toEqual([]);
});

it('evicts the least recently used entries when the cache is full', async () => {
  // An entry takes 12 + 16 + 10 = 38 bytes, so three fill the limit of 114. Reading `a` makes `b`
  // the oldest when `d` needs room.
  const cache = open({ maxBytes: 3 * FILE_BYTES });
  for (const name of ['a', 'b', 'c']) await cache.write(key(name), entry());
  await cache.read(key('a'));
  await cache.write(key('d'), entry());
  expect(fs.readdirSync(at('')).sort()).toEqual(['a', 'c', 'd'].map((name) => `${key(name)}.cache`));
  expect(fs.readdirSync(at(''))).toHaveLength(3);
  // Only two entries fit now. `c` goes because `a` was read after it was written, so the order of
  // use has to outlast the cache object.
  await open({ maxBytes: 2 * FILE_BYTES }).has(key('a'));
  expect(fs.readdirSync(at('')).sort()).toEqual(['a', 'd'].map((name) => `${key(name)}.cache`));
  expect(await open({ maxBytes: FILE_BYTES - 1 }).write(key('e'), entry())).toBe(false);
});

// The last two files are consistent except for the fault in question. 0x15 is 21, the true length
// of the header with the extra field, and 0x41 is 65, one more than `maxHeaderBytes` allows.
it.each([
  ['one byte too many', (bytes: Buffer) => Buffer.concat([bytes, Buffer.from('.')])],
  ['one byte too few', (bytes: Buffer) => bytes.subarray(0, -1)],
  ['a different magic number', (bytes: Buffer) => Buffer.concat([Buffer.from('X'), bytes.subarray(1)])],
  ['a wrong header length', (bytes: Buffer) => Buffer.from(bytes).fill(1, 11, 12)],
  ['an additional header field', () => Buffer.from('TESTFILE\0\0\0\x15{"sizeBytes":2,"x":1}ab')],
  ['a header that is too long', () => Buffer.from(`TESTFILE\0\0\0\x41{"sizeBytes":2${' '.repeat(50)}}ab`)],
])('drops an entry whose file has %s', async (_case, damage) => {
  await open().write(key('a'), entry());
  const file = at(`${key('a')}.cache`);
  fs.writeFileSync(file, damage(fs.readFileSync(file)));
  const cache = open();
  expect(await cache.read(key('a'))).toBeNull();
  expect(fs.existsSync(file)).toBe(false);
  // Dropping the damaged file frees the key for a new entry.
  expect(await cache.write(key('a'), entry())).toBe(true);
});

it.each([
  ['a folder', () => fs.mkdirSync(at('inner'))],
  ['a link', () => fs.symlinkSync('/etc/passwd', at(`${key('b')}.cache`))],
  ['a foreign file', () => fs.writeFileSync(at('notes.txt'), '')],
])('does not touch a folder that contains %s', async (_case, intrude) => {
  // This first write also creates the folder that `intrude` puts its item into.
  await open().write(key('a'), entry());
  intrude();
  const cache = open();
  expect([await cache.read(key('a')), await cache.write(key('c'), entry()), await cache.remove(key('a'))]).toEqual([
    ...[null, false, false],
  ]);
  // The entry `a` and the intruding item are both still there, and `c` was not added.
  expect(fs.readdirSync(at(''))).toHaveLength(2);
});

it('removes staging files after a crash and the caches of earlier versions', async () => {
  const staging = `.${key('a')}.${crypto.randomUUID()}.tmp`;
  for (const root of ['things-v1', 'things-v2']) {
    fs.mkdirSync(path.join(folder, root));
    fs.writeFileSync(path.join(folder, root, staging), 'half');
  }
  fs.writeFileSync(path.join(folder, 'things-v1', `${key('a')}.cache`), 'old');
  fs.writeFileSync(at(`${key('b')}.cache`), 'too short');
  // Calling `has` is enough to trigger the whole cleanup. The file of `b` has 9 bytes, fewer than
  // the 12 that precede a header.
  expect(await open().has(key('b'))).toBe(false);
  expect(fs.readdirSync(folder)).toEqual(['things-v2']);
  expect(fs.readdirSync(at(''))).toEqual([]);
});

it('rejects folders with another name and invalid limits', async () => {
  // `folder` doesn't end in `things-v2`, so the write is refused. An unusable root gives false,
  // whereas an invalid limit throws as soon as the cache is created.
  expect(await open({ getRoot: () => folder }).write(key('a'), entry())).toBe(false);
  expect(await open({ getRoot: () => null }).write(key('a'), entry())).toBe(false);
  expect(() => open({ maxBytes: 0 })).toThrow('things_config_invalid');
});
