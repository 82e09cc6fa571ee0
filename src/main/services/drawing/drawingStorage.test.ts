/*
 * Tests the storage against real files in a temporary folder. Some tests place generations
 * directly, to imitate what a crash leaves behind, and others go through the storage's own writes
 * and then look at the folder. Together they check which generation is read, in which order files
 * are replaced, and that a refused write leaves the saved document as it was. The last test
 * compares the JSON writer with JSON.stringify.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as fc from 'fast-check';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { createDefaultMasterPage } from '../../../shared/drawing/defaultMasterPage.ts';
import { normalizeManifest } from '../../../shared/drawing/drawingManifest.ts';
import { normalizePage } from '../../../shared/drawing/drawingPages.ts';
import { normalizePageSetup } from '../../../shared/drawing/pageSetup.ts';
import { createDrawingMultiPageStorage, MAX_MANIFEST_JSON_BYTES } from './drawingStorage.ts';
import type { GenerationSource } from './drawingStorageContract.ts';
import { jsonBytes } from './recordJson.ts';
import { createCrashingFiles } from './testCrashes.ts';
import { newRoot } from './testDocuments.ts';

const rootDir = newRoot();
const folder = join(rootDir, 'drawing_1');
/**
 * Spelled out here because put writes past the storage. The names must match those that the
 * storage uses.
 */
const NAMES = { current: 'document.json', next: 'document.next.json', backup: 'document.bak.json' };
const pageSetup = normalizePageSetup();
/**
 * A fixed time makes records of equal revision tie on updatedAt too, unless a test changes it.
 */
const now = '2026-02-03T04:05:06.789Z';
const head = (revision: number, changes: object = {}) =>
  normalizeManifest({ id: 'drawing_1', pages: [{ id: 'page_1' }], revision, updatedAt: now, ...changes }, { now });
const master = (revision: number) => ({
  ...createDefaultMasterPage({ documentId: 'drawing_1', pageSetup, now }),
  revision,
});

let storage: ReturnType<typeof createDrawingMultiPageStorage>;
beforeEach(() => {
  // With force, a folder that doesn't exist yet is no error, as before the first test.
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  // A new storage also starts without parsed records, so no test reads what an earlier one cached.
  storage = createDrawingMultiPageStorage({ rootDir, localFiles: createCrashingFiles(Math.random).files });
});
afterAll(() => rmSync(rootDir, { recursive: true }));

function put(files: Partial<Record<GenerationSource, unknown>>): void {
  for (const [source, value] of Object.entries(files)) {
    // Strings are written as they are, which allows damaged JSON.
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    writeFileSync(join(folder, NAMES[source as GenerationSource]), text);
  }
}

// Each row gives the files and the source that must win. The revision decides first: of 5, 6 and
// 4, the next file with 6 is read. For two files of revision 5, the later updatedAt wins, and if
// that is equal too, the order is current, next, backup. Null means that no file is usable.
test.each([
  ['the current file', { current: head(5), backup: head(4) }, 'current'],
  ['the backup of a damaged file', { current: '{"id":"drawing_1"', backup: head(4) }, 'backup'],
  ['a save that was cut short after it was whole', { current: head(5), next: head(6), backup: head(4) }, 'next'],
  ['no older save', { current: head(5), next: head(4) }, 'current'],
  ['the later of two equal revisions', { current: head(5), backup: head(5, { updatedAt: '2027-01-01' }) }, 'backup'],
  ['the current one of two equal files', { current: head(5), next: head(5), backup: head(5) }, 'current'],
  ['no file of another document', { current: head(5, { id: 'drawing_2' }), backup: head(4) }, 'backup'],
  ['nothing of an older format', { current: { ...head(5), schemaVersion: 2 } }, null],
])('reads %s', async (_case, files, source) => {
  put(files);
  // Finding nothing doesn't count as recovered.
  expect(await storage.readManifest('drawing_1')).toMatchObject({
    source,
    recovered: source !== null && source !== 'current',
  });
});

test('reads the master page version that the manifest names', async () => {
  await storage.writeMaster(master(1), pageSetup);
  await storage.writeManifest(head(1, { masterPage: { revision: 1 } }));
  // Simulates two crashes, each between saving a master page and saving its manifest.
  for (const _crash of [1, 2]) {
    // The second round is the hard one. Revision 1 is then only in the backup, and a plain write
    // would replace it with 2. The storage therefore first writes revision 1 back as the current
    // file, and the write of 2 moves it to the backup again.
    await storage.writeMaster(master(2), pageSetup);
    const state = await storage.readDocumentState('drawing_1');
    expect(state).toMatchObject({ masterPage: { revision: 1 }, masterSource: 'backup', recovered: true });
  }
  // Once the manifest names revision 2, the current master page fits and nothing counts as
  // recovered.
  await storage.writeManifest(head(2, { masterPage: { revision: 2 } }));
  expect(await storage.readDocumentState('drawing_1')).toMatchObject({ masterPage: { revision: 2 }, recovered: false });
});

test('keeps the previous version as backup on a write, and changes nothing when it refuses one', async () => {
  await storage.writeManifest(head(1));
  await storage.writeManifest(head(2));
  expect(readdirSync(folder).sort()).toEqual(['document.bak.json', 'document.json']);
  expect(JSON.parse(readFileSync(join(folder, 'document.bak.json'), 'utf8')).revision).toBe(1);
  // The label alone has as many bytes as the limit, so the other fields push the record over it.
  const large = { ...head(3), sourceLabel: 'x'.repeat(MAX_MANIFEST_JSON_BYTES) };
  await expect(storage.writeManifest(large)).rejects.toThrow('drawing_document_manifest_too_large');
  // This record fits the limit but fails validation, which comes after the staged file is written.
  // The folder must still hold two files at the end, so that staged file has to be removed.
  const unreadable = { ...head(3), title: 'a base64 title' };
  await expect(storage.writeManifest(unreadable)).rejects.toThrow('drawing_document_write_verify_failed');
  expect((await storage.readManifest('drawing_1')).manifest?.revision).toBe(2);
  expect(readdirSync(folder)).toHaveLength(2);
});

test('replaces the manifest only after the page is written', async () => {
  const revision = async () => (await storage.readManifest('drawing_1')).manifest?.revision;
  await storage.writeManifest(head(1));
  // Stays pending until the test resolves it, which holds the manifest write between staging and
  // renaming.
  const pageWrite = Promise.withResolvers<void>();
  const written = storage.writeManifest(head(2), pageWrite.promise);
  // The staged file has a name of its own, which is not among the three generations. Readers
  // therefore still get revision 1 while it waits.
  await vi.waitFor(() => expect(readdirSync(folder)).toContain('document.next.json.next'));
  expect(await revision()).toBe(1);
  pageWrite.resolve();
  await written;
  expect(await revision()).toBe(2);
  // If the page write fails, its error is passed on and the staged manifest is removed.
  await expect(storage.writeManifest(head(3), Promise.reject(new Error('no page')))).rejects.toThrow('no page');
  expect(await revision()).toBe(2);
  expect(readdirSync(folder)).toHaveLength(2);
});

test('discards a staged manifest only by its revision', async () => {
  put({ current: head(1), next: head(2) });
  // The staged file has revision 2, so asking for 3 must leave it alone. As long as it exists, it
  // wins over the current revision 1.
  expect(await storage.discardManifestNext('drawing_1', 3)).toBe(false);
  expect(await storage.discardManifestNext('drawing_1', 2)).toBe(true);
  expect((await storage.readManifest('drawing_1')).source).toBe('current');
});

test('reads a page in the size of its document', async () => {
  const page = normalizePage({ id: 'page_1', documentId: 'drawing_1' }, { pageSetup });
  await storage.writePage(page, pageSetup);
  const square = normalizePageSetup({ preset: 'square' });
  // The write has cached the page in its original size. The square size must miss that entry, and
  // the next read must not get the square page.
  expect((await storage.readPage('drawing_1', 'page_1', square)).page?.canvasWidth).toBe(1600);
  expect((await storage.readPage('drawing_1', 'page_1', pageSetup)).page).toEqual(page);
});

test('saves a page with a thousand strokes', async () => {
  // Shared by 1000 objects but written out for each, which makes 60,000 path commands. The page
  // must still fit the size limit and come back unchanged.
  const path = Array.from({ length: 60 }, (_, index) => ['Q', index * 1.2345, index * 2.3456, index, index / 3]);
  const objects = Array.from({ length: 1000 }, (_, index) => ({ type: 'path', left: index, path }));
  const page = normalizePage({ id: 'page_1', documentId: 'drawing_1', overlayJson: { objects } }, { pageSetup });
  await storage.writePage(page, pageSetup);
  expect((await storage.readPage('drawing_1', 'page_1', pageSetup)).page).toEqual(page);
});

test('writes large records exactly like JSON.stringify', async () => {
  // Covers a long list, an escaped line break and empty arrays, which JSON.stringify writes as []
  // even when it indents.
  const long = {
    overlayJson: { objects: Array.from({ length: 120 }, (_, index) => ({ text: `${index}\n`, at: [] })) },
  };
  expect((await jsonBytes(long)).toString()).toBe(JSON.stringify(long, null, 2));
  const plain = fc.object({ maxDepth: 5, maxKeys: 60, withNullPrototype: false });
  await fc.assert(
    fc.asyncProperty(plain, async (value) => {
      expect((await jsonBytes(value)).toString()).toBe(JSON.stringify(value, null, 2));
      // Null as the second argument turns indentation off.
      expect((await jsonBytes(value, null)).toString()).toBe(JSON.stringify(value));
    }),
  );
});
