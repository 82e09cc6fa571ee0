/*
 * Checks the journal of pending images against real files in a temporary user data folder. A first
 * checkpoint without upload and asset ids writes a prepared record, and a second one with both ids
 * writes a verified record that carries the digest of the first. Before that second step, a
 * removal is refused; after it, the removal deletes the files. The last group damages the files of
 * one image and expects another image on the same board to stay listed.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  createTeamPendingImageReplayJournal as createJournal,
  type PendingImageJournalOptions,
  type TeamPendingImageInput,
} from './teamPendingImageReplayJournal.ts';

const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const [USER, FIRST, SECOND, UPLOAD] = [uuid(1), uuid(11), uuid(12), uuid(50)];
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);
const ASSET = createHash('sha256').update(PNG).digest('hex');

let userDataDir: string;
let file: string;
beforeEach(() => {
  userDataDir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-pending-')));
  file = path.join(userDataDir, 'assets', 'images', `${ASSET}.png`);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, PNG);
});
afterEach(() => fs.rmSync(userDataDir, { recursive: true, force: true }));

const open = (options: Partial<PendingImageJournalOptions> = {}) => createJournal({ userDataDir, ...options });
const account = (...names: string[]) => path.join(userDataDir, 'team-pending-image-replay', USER, ...names);
const prepared = (operationId: string) => account(`${operationId}.00000001.prepared.json`);
const verified = (operationId: string) => account(`${operationId}.00000002.verified.json`);

/**
 * The defaults describe a prepared image, and adding DONE makes it a verified one. localPath is
 * read at the call and so follows a reassigned `file`.
 */
const image = (operationId = FIRST, change: Partial<TeamPendingImageInput> = {}): TeamPendingImageInput => ({
  userId: USER,
  boardId: 'board',
  nodeId: 'node',
  operationId,
  transferId: `image_transfer_${operationId}`,
  finalizeRequestId: operationId,
  uploadId: null,
  assetId: null,
  sourceAssetId: ASSET,
  localPath: file,
  mimeType: 'image/png',
  fileExt: 'png',
  sizeBytes: PNG.length,
  geometry: { width: 100, height: 100, x: 0, y: 0 },
  ...change,
});
const DONE = { uploadId: UPLOAD, assetId: ASSET };
const identityOf = ({
  userId,
  boardId,
  nodeId,
  transferId,
  operationId,
  finalizeRequestId,
  uploadId,
  assetId,
}: TeamPendingImageInput) => ({
  userId,
  boardId,
  nodeId,
  transferId,
  operationId,
  finalizeRequestId,
  uploadId,
  assetId,
});
const pendingIds = async () => (await open().list(USER, 'board')).map(({ record }) => record.operationId);

describe('a pending image', () => {
  it('is found again with its bytes until it is removed', async () => {
    const journal = open();
    expect(await journal.list(USER, 'board')).toEqual([]);
    const first = await journal.checkpoint(image());
    const moved = { geometry: { x: 5, y: 5, width: 100, height: 100 } };
    // The new position is ignored here because the prepared record already exists. The verified
    // record below takes it over.
    expect(await journal.checkpoint(image(FIRST, moved)), 'a repeat changes nothing').toEqual(first);
    await expect(journal.remove(identityOf(image()), 'finalized')).rejects.toThrow('journal_conflict');
    const second = await journal.checkpoint(image(FIRST, { ...DONE, ...moved }));
    expect(second).toMatchObject({ state: 'verified', previousDigest: first.recordDigest, ...moved });
    expect(await journal.list(USER, 'board')).toEqual([{ record: second, bytes: PNG }]);
    expect(await journal.namesAsset(ASSET)).toBe(true);

    const identity = identityOf(image(FIRST, DONE));
    expect(await journal.remove(identity, 'finalized')).toEqual({ ok: true, duplicate: false, terminal: 'finalized' });
    // Repeating a removal succeeds too, and only the duplicate flag tells the difference.
    expect(await journal.remove(identity, 'finalized')).toEqual({ ok: true, duplicate: true });
    // The head file, which is removed after the records, must be gone as well.
    expect([fs.readdirSync(account()), await journal.namesAsset(ASSET)]).toEqual([[], false]);
  });

  it('continues after the user data was moved', async () => {
    await open().checkpoint(image());
    const moved = `${userDataDir}-moved`;
    fs.renameSync(userDataDir, moved);
    // The helpers build their paths from this variable, and afterEach must delete the folder at
    // its new place.
    userDataDir = moved;
    file = path.join(moved, 'assets', 'images', `${ASSET}.png`);
    // The prepared record still stores the old path. Reading it keeps only the file name and joins
    // that to the current asset folder, so the image is found there.
    const record = await open().checkpoint(image(FIRST, DONE));
    expect(record).toMatchObject({ state: 'verified', localPath: file });
    expect(await open().list(USER, 'board')).toEqual([{ record, bytes: PNG }]);
  });

  // Each row gives the operation, the changed fields and the end of the error code. SECOND is
  // already prepared when the change arrives, while FIRST is still unknown to the journal.
  it.each([
    ['begins as a verified one', FIRST, DONE, 'invalid'],
    ['moves to another node', SECOND, { nodeId: 'other' }, 'conflict'],
    ['has another upload', SECOND, { ...DONE, uploadId: uuid(51) }, 'invalid'],
    ['is verified as another asset', SECOND, { ...DONE, assetId: 'a'.repeat(64) }, 'invalid'],
    ['is too small', FIRST, { geometry: { x: 0, y: 0, width: 47.5, height: 48 } }, 'invalid'],
    ['lies outside the asset folder', FIRST, { localPath: '/etc/passwd' }, 'source_unsafe'],
  ])('is refused if it %s', async (_case, operationId, change, code) => {
    const journal = open();
    await journal.checkpoint(image(SECOND));
    // Only the row with upload 51 needs this: its image is first verified with upload 50, so the
    // other id contradicts a verified record. The rows that use UPLOAD start from the prepared
    // state.
    if ('uploadId' in change && change.uploadId !== UPLOAD) await journal.checkpoint(image(SECOND, DONE));
    await expect(journal.checkpoint(image(operationId, change))).rejects.toThrow(`team_pending_image_journal_${code}`);
    expect(await pendingIds()).toEqual([SECOND]);
  });

  it('is refused when its board has reached the limit', async () => {
    const journal = open({ maxEntries: 1 });
    await journal.checkpoint(image());
    const other = image(SECOND, { nodeId: 'other' });
    await expect(journal.checkpoint(other)).rejects.toThrow('journal_budget_exceeded');
    // The limit counts each board separately, and a new revision of a known image takes no further
    // place.
    await journal.checkpoint({ ...other, boardId: 'other' });
    await journal.checkpoint(image(FIRST, DONE));
  });

  it('is not written if its template makes the record too large to read', async () => {
    // The note alone has 40,000 characters, more than the 32 * 1024 = 32,768 bytes allowed for a
    // record file.
    const data = { assetId: ASSET, mimeType: 'image/png', note: 'x'.repeat(40_000) };
    const copyTemplate = { type: 'referenceNode', id: 'node', data } as const;
    await expect(open().checkpoint(image(FIRST, { copyTemplate }))).rejects.toThrow('journal_file_unsafe');
    expect(await pendingIds()).toEqual([]);
  });
});

describe('damage', () => {
  // Different bytes give the second image its own asset id and file, so damage to the first
  // image's file can't touch it.
  const OTHER = Buffer.concat([PNG, PNG]);
  // Without the newest record, the head names a revision that is gone; without the first, the
  // chain starts at revision 2. The changed image keeps its length, so a size check alone would
  // miss it.
  it.each<[string, () => void, string[]]>([
    ['a lost newest record', () => fs.rmSync(verified(FIRST)), [SECOND]],
    ['a lost first record', () => fs.rmSync(prepared(FIRST)), [SECOND]],
    [
      'an edited record',
      () => fs.writeFileSync(verified(FIRST), fs.readFileSync(verified(FIRST), 'utf8').replace('"x": 0', '"x": 1')),
      [SECOND],
    ],
    ['a changed image', () => fs.writeFileSync(file, Buffer.alloc(PNG.length)), [SECOND]],
    ['a lost image', () => fs.rmSync(file), [SECOND]],
  ])('never blocks other images: %s', async (_case, damage, left) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const journal = open();
    for (const change of [{}, DONE]) await journal.checkpoint(image(FIRST, change));
    damage();
    const sourceAssetId = createHash('sha256').update(OTHER).digest('hex');
    const localPath = path.join(path.dirname(file), `${sourceAssetId}.png`);
    fs.writeFileSync(localPath, OTHER);
    await journal.checkpoint(image(SECOND, { sourceAssetId, localPath, sizeBytes: OTHER.length }));
    // The second pass checks that listing the damaged files once doesn't change the result.
    for (const _again of [1, 2]) expect((await pendingIds()).sort()).toEqual(left);
  });
});
