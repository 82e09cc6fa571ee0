/*
 * Runs the file storage service against the real file system, in a temporary folder that is
 * created before each test and deleted after it. The cases cover atomic replacement, results for
 * missing or damaged files, copying, and ZIP archives in memory and as streams. Locked files and
 * damaged archives are simulated, by a mocked rename and by overwriting header bytes in a finished
 * archive.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { localFileStorageService as files } from './localFileStorageService.ts';

let folder: string;
const at = (...names: string[]): string => path.join(folder, ...names);

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-files-'));
});
afterEach(() => {
  // Puts the real renameSync back, so that refusals queued by one test cannot reach the next.
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true, force: true });
});

describe('atomic write', () => {
  it('replaces the whole file, creates missing folders, and overwrites a temporary file left by a crash', () => {
    const file = at('deep', 'er', 'state.json');
    // This is the staging name that the atomic write uses. The staging file is opened with 'wx',
    // so the first write below would fail with EEXIST if the leftover were not deleted first. The
    // call also creates the missing folders.
    files.writeFileSync(`${file}.save-tmp`, 'half of an interrupted sa');
    expect(files.writeFileAtomicSync(file, 'first')).toBe(file);
    files.writeFileAtomicSync(file, 'second');
    expect(fs.readFileSync(file, 'utf8')).toBe('second');
    // A single name shows that the staging file was renamed and not copied.
    expect(fs.readdirSync(path.dirname(file))).toEqual(['state.json']);
  });

  // There are two waits, so there are two attempts inside the loop and a last one after it. With 2
  // refusals the third attempt succeeds; with 3 the last error reaches the caller and the old
  // content stays.
  it.each([
    { refused: 2, content: 'new', attempts: 3 },
    { refused: 3, content: 'old', attempts: 3 },
  ])('handles a destination that stays locked for $refused attempts', ({ refused, content, attempts }) => {
    const file = at('state.json');
    fs.writeFileSync(file, 'old');
    const rename = vi.spyOn(fs, 'renameSync');
    for (let count = 0; count < refused; count += 1) {
      // Each call queues one refusal. When the queue is empty, the spy passes calls on to the real
      // renameSync.
      rename.mockImplementationOnce(() => {
        throw Object.assign(new Error('locked'), { code: 'EBUSY' });
      });
    }
    const write = () => files.writeFileAtomicSync(file, 'new');
    if (content === 'new') write();
    else expect(write).toThrow(expect.objectContaining({ code: 'EBUSY', atomicWritePreserved: true }));
    expect(rename).toHaveBeenCalledTimes(attempts);
    expect(fs.readFileSync(file, 'utf8')).toBe(content);
  });
});

describe('default values', () => {
  it('are returned for a missing or damaged file', async () => {
    fs.writeFileSync(at('broken.json'), '{"a":');
    expect(await files.exists('')).toBe(false);
    expect(await files.readJson(at('missing.json'))).toBeNull();
    // The JSON is cut off in the middle, so parsing throws and the given fallback is returned in
    // place of null.
    expect(await files.readJson(at('broken.json'), [])).toEqual([]);
    // The two removals report a missing target differently: removeFile tells whether something was
    // deleted, while removeDir resolves to true either way.
    expect(await files.removeFile(at('missing'))).toBe(false);
    expect(await files.removeDir(at('missing'))).toBe(true);
    expect(await files.findFileByPrefix(folder, 'nothing')).toBeNull();
    expect(await files.findFileByPrefix(folder, 'bro')).toBe(at('broken.json'));
  });

  it('do not hide other errors', async () => {
    fs.mkdirSync(at('full', 'inner'), { recursive: true });
    await expect(files.readFile('')).rejects.toThrow('[localFileStorage] filePath is required');
    await expect(files.copyFile(at('a'), '')).rejects.toThrow('[localFileStorage] destPath is required');
    await expect(files.removeFile(at('missing'), { missingOk: false })).rejects.toMatchObject({ code: 'ENOENT' });
    // Only a missing folder is forgiven. The default force: true does not let a non-recursive
    // removal delete a folder that still has content.
    await expect(files.removeDir(at('full'), { recursive: false })).rejects.toMatchObject({ code: 'ENOTEMPTY' });
  });
});

it('overwrites a file, but not if an exclusive copy is requested', async () => {
  fs.writeFileSync(at('source'), 'new');
  fs.writeFileSync(at('target'), 'old');
  await expect(files.copyFileExclusive(at('source'), at('target'))).rejects.toMatchObject({ code: 'EEXIST' });
  expect(fs.readFileSync(at('target'), 'utf8')).toBe('old');
  await files.copyFile(at('source'), at('target'));
  expect(fs.readFileSync(at('target'), 'utf8')).toBe('new');
});

describe('ZIP archives', () => {
  it('can be written, read, changed and written again', async () => {
    const archive = files.createZipArchive();
    archive.set('b.txt', 'second letter first');
    archive.set('a/한글.bin', new Uint8Array([0, 1, 2, 255]));
    archive.set('gone.txt', 'x');
    await files.writeZipArchive(at('one.zip'), archive);

    const read = await files.readZipArchive(at('one.zip'));
    read.set('b.txt', 'replaced');
    read.remove('gone.txt');
    const again = await files.loadZipArchive(await files.generateZipBuffer(read));
    // The replaced entry keeps its first place and takes its new size, 8 bytes for 'replaced'. The
    // removed entry is gone after the round trip.
    expect(again.entries().map(({ name, size }) => [name, size])).toEqual([
      ['b.txt', 8],
      ['a/한글.bin', 4],
    ]);
    expect(await again.entry('b.txt')?.text()).toBe('replaced');
    expect(Buffer.from((await again.entry('a/한글.bin')?.bytes()) ?? [])).toEqual(Buffer.from([0, 1, 2, 255]));
  });

  it('are refused if an entry is longer than its header declares', async () => {
    const archive = files.createZipArchive();
    archive.set('bomb', Buffer.alloc(100_000));
    const bytes = await files.generateZipBuffer(archive);
    // Finds the signature of a central directory header. The archive has one entry, so the first
    // match belongs to it.
    const directory = bytes.indexOf(Buffer.from('PK\x01\x02', 'latin1'));
    // Offset 24 in that header is the uncompressed size. The entry now claims 10 bytes but unpacks
    // to 100,000, and the error must come when its bytes are read, because loading still succeeds.
    bytes.writeUInt32LE(10, directory + 24);
    const entry = (await files.loadZipArchive(bytes)).entry('bomb');
    expect(entry?.size).toBe(10);
    await expect(entry?.bytes()).rejects.toThrow(/too many bytes/);
  });

  it('can be written again with large entries, unless one is damaged', async () => {
    const archive = files.createZipArchive();
    archive.set('photo', Buffer.alloc(17 * 1024 * 1024, 'x'));
    const bytes = await files.generateZipBuffer(archive);
    expect(await files.generateZipBuffer(await files.loadZipArchive(bytes))).toHaveLength(bytes.length);
    const directory = bytes.indexOf(Buffer.from('PK\x01\x02', 'latin1'));
    // Offset 16 is the CRC-32 of the entry. A wrong checksum must stop the archive from being
    // written again, even though nobody reads the entry's content in between.
    bytes.writeUInt32LE(1, directory + 16);
    await expect(files.generateZipBuffer(await files.loadZipArchive(bytes))).rejects.toThrow(/damaged/);
  });

  it('are streamed into a new file up to a size limit', async () => {
    // A function, because a stream can be consumed only once and three are needed.
    const stream = () => Readable.from([Buffer.alloc(8), Buffer.alloc(8)]);
    expect(await files.writeZipArchiveStream(at('new', 'a.zip'), stream())).toEqual({
      filePath: at('new', 'a.zip'),
      size: 16,
    });
    // The first call left this file in place, and an existing file is not overwritten.
    await expect(files.writeZipArchiveStream(at('new', 'a.zip'), stream())).rejects.toMatchObject({ code: 'EEXIST' });
    // The first chunk brings the total to 8, which is allowed; the second brings it to 16, which
    // is over 10.
    await expect(files.writeZipArchiveStream(at('b.zip'), stream(), { maxBytes: 10 })).rejects.toThrow(
      'vrproj_archive_size_limit_exceeded',
    );
  });
});
