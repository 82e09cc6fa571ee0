import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { localFileStorageService as disk, type LocalFileStorage } from '../../storage/localFileStorageService.ts';
import { createAssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import type { AssetLocalFirstOutboxRecord } from './localFirstOutboxRecord.ts';
import { CREATED_AT, outboxRecord, USER } from './testUploads.ts';

const OBJECT = '33333333-3333-4333-8333-333333333333';
const UPLOAD = '44444444-4444-4444-8444-444444444444';
const admission = { existingAsset: false, uploadId: UPLOAD, assetObjectId: null };

let folder: string;
let now: number;
const at = (...names: string[]) => path.join(folder, 'asset-local-first-outbox', ...names);
const newRecord = (changes: object = {}) => outboxRecord(path.join(folder, 'assets', 'images'), changes);
const open = (maxEntries?: number) =>
  createAssetLocalFirstOutbox({ userDataDir: folder, now: () => now, ...(maxEntries && { maxEntries }) });
const succeeded = ({ assetId }: AssetLocalFirstOutboxRecord, createdRemoteAsset = true) =>
  ({
    state: 'succeeded_unacked',
    admission,
    terminal: { status: 'succeeded', assetId, assetObjectId: OBJECT, createdRemoteAsset },
    serverReleaseState: 'pending',
  }) as const;

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-outbox-'));
  now = Date.parse(CREATED_AT) + 1_000;
});
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }));

it('stores an upload from its start to its removal in one private file', async () => {
  const outbox = open();
  expect(await outbox.list(USER)).toEqual({ records: [], issues: [], entryCount: 0 });
  expect(fs.existsSync(at())).toBe(false);
  const first = await outbox.create(newRecord());
  expect(await outbox.create(first)).toEqual(first);
  const uploading = await outbox.update(first, { state: 'uploading' });
  const done = await outbox.update(uploading, succeeded(first));
  const [name, ...others] = fs.readdirSync(at(USER));
  expect([name, others]).toEqual([`${first.operationId}.00000003.succeeded_unacked.json`, []]);
  expect(fs.statSync(at(USER, name!)).mode & 0o777).toBe(0o600);
  expect(fs.readFileSync(at(USER, name!), 'utf8')).toBe(`${JSON.stringify(done, null, 2)}\n`);
  expect(await outbox.namesAsset(first.assetId)).toBe(true);

  await expect(outbox.update(uploading, { state: 'failed', errorCode: 'late' })).rejects.toThrow('revision_conflict');
  expect(await outbox.remove(done)).toBe(true);
  expect(await outbox.remove(done)).toBe(false);
  expect(await outbox.namesAsset(first.assetId)).toBe(false);
});

it.each([
  ['an unknown key', { more: 1 }],
  ['a place too small', { geometry: { x: 0, y: 0, width: 47.9, height: 48 } }],
  ['no bytes', { sizeBytes: 0 }],
  ['a file outside the asset folder', { localPath: '/etc/passwd' }],
  ['a way out of the asset folder', { localPath: `${os.tmpdir()}/assets/images/../x.png` }],
  ['a board id that leads to a parent folder', { boardId: 'a..b' }],
  ['an error before the start', { errorCode: 'x' }],
  ['an end before the start', { updatedAt: '2026-03-04T05:06:06.999Z' }],
])('refuses a record with %s', async (_case, changes) => {
  await expect(open().create(newRecord(changes))).rejects.toThrow('asset_local_first_outbox_invalid');
});

describe('refuses an impossible change of an upload:', () => {
  async function uploaded() {
    const outbox = open();
    const first = await outbox.create(newRecord());
    const uploading = await outbox.update(first, { state: 'uploading' });
    const done = await outbox.update(uploading, succeeded(first));
    return { outbox, intended: await outbox.update(done, { promotionState: 'intent' }) };
  }
  it.each([
    [
      'back to uploading',
      {
        state: 'uploading' as const,
        terminal: null,
        serverReleaseState: 'none' as const,
        promotionState: 'none' as const,
      },
    ],
    ['a promise taken back', { promotionState: 'none' as const }],
    ['a place that moves after the promise', { geometry: { x: 1, y: 0, width: 48, height: 48 } }],
    ['another admission', { admission: { ...admission, uploadId: OBJECT } }],
  ])('%s', async (_case, patch) => {
    const { outbox, intended } = await uploaded();
    await expect(outbox.update(intended, patch)).rejects.toThrow('asset_local_first_outbox_lineage_changed');
  });
});

it('continues an upload after the user data was moved', async () => {
  const first = await open().create(newRecord());
  const moved = `${folder}-moved`;
  fs.renameSync(folder, moved);
  folder = moved;
  const outbox = open();
  const found = { ...first, localPath: newRecord().localPath };
  expect(await outbox.list(USER)).toEqual({ records: [found], issues: [], entryCount: 1 });
  expect(await outbox.update(found, { state: 'uploading' })).toMatchObject({ revision: 2 });
});

it('retries with the same ids or with new ones, and moves to another run', async () => {
  const outbox = open();
  const first = await outbox.create(newRecord());
  const uploading = await outbox.update(first, { state: 'uploading', admission });
  const failed = await outbox.update(uploading, { state: 'failed', errorCode: 'x' });
  await expect(outbox.update(failed, { state: 'prepared', errorCode: null, admission: null })).rejects.toThrow(
    'lineage_changed',
  );
  const same = await outbox.resetFailedForRetry(failed, null);
  expect(same).toMatchObject({ state: 'uploading', admission, writeId: first.writeId, errorCode: null });
  const again = await outbox.update(same, { state: 'failed', errorCode: 'x' });
  const ids = { writeId: OBJECT, beginRequestId: UPLOAD, finalizeRequestId: USER };
  const anew = await outbox.resetFailedForRetry(again, ids);
  expect(anew).toMatchObject({ state: 'prepared', admission: null, ...ids });
  const owner = { originProcessInstanceId: OBJECT, accountGeneration: 7 };
  const adopted = await outbox.adopt(anew, owner);
  expect(adopted).toMatchObject({ ...owner, state: 'prepared', revision: anew.revision + 1 });
  await expect(outbox.adopt(adopted, owner)).rejects.toThrow('asset_local_first_outbox_adoption_invalid');
});

it('accepts a change even if the clock was set back', async () => {
  const outbox = open();
  const first = await outbox.create(newRecord());
  now = Date.parse(CREATED_AT) - 60_000;
  expect(await outbox.update(first, { state: 'uploading' })).toMatchObject({ updatedAt: CREATED_AT });
});

describe('after a crash', () => {
  const nameOf = (record: { operationId: string }, revision: number, state: string) =>
    `${record.operationId}.${String(revision).padStart(8, '0')}.${state}.json`;
  const write = (name: string, record: object) => fs.writeFileSync(at(USER, name), JSON.stringify(record));

  it('keeps the newest revision, and quarantines invalid files', async () => {
    const good = await open().create(newRecord());
    const [twin, liar] = [newRecord(), newRecord()];
    write(nameOf(good, 2, 'uploading'), { ...good, revision: 2, state: 'uploading' });
    write(nameOf(twin, 2, 'failed'), { ...twin, revision: 2, state: 'failed', errorCode: 'x' });
    write(nameOf(twin, 2, 'uploading'), { ...twin, revision: 2, state: 'uploading' });
    write(nameOf(liar, 1, 'uploading'), liar);
    fs.writeFileSync(at(USER, `.${good.operationId}.half.tmp`), '{');
    fs.writeFileSync(at(USER, '.DS_Store'), '');

    const { records, issues, entryCount } = await open().list(USER);
    expect(records).toMatchObject([{ operationId: good.operationId, revision: 2 }]);
    expect(issues.map(({ code, quarantined }) => [code, quarantined]).sort()).toEqual([
      ['corrupt_entry', true],
      ['malformed_entry', true],
      ['revision_conflict', true],
    ]);
    expect(entryCount).toBe(3);
    expect(fs.readdirSync(at(USER)).sort()).toEqual(['.DS_Store', nameOf(good, 2, 'uploading')]);
    expect(fs.readdirSync(at('quarantine'))).toHaveLength(4);
    expect((await open().list(USER)).issues).toEqual([]);
  });

  it('continues with the others while one file is locked, and keeps its image', async () => {
    const [locked, other] = [await open().create(newRecord()), await open().create(newRecord())];
    const storage = {
      ...disk,
      open: ((file: string, ...rest) => {
        if (file.includes(locked.operationId)) throw codedError('EBUSY');
        return disk.open(file, ...rest);
      }) as LocalFileStorage['open'],
    };
    const outbox = createAssetLocalFirstOutbox({ userDataDir: folder, storage, now: () => now });
    expect(await outbox.list(USER)).toMatchObject({ records: [other], issues: [{ code: 'unreadable_entry' }] });
    await outbox.update(other, { state: 'uploading' });
    await outbox.create(newRecord());
    expect(await outbox.namesAsset(locked.assetId)).toBe(true);
    expect((await open().list(USER)).records).toHaveLength(3);
  });

  it('never follows a link, and continues without it', async () => {
    const record = await open().create(newRecord());
    fs.writeFileSync(path.join(folder, 'elsewhere.json'), JSON.stringify(record));
    fs.symlinkSync(path.join(folder, 'elsewhere.json'), at(USER, nameOf(newRecord(), 1, 'prepared')));
    const outbox = open();
    expect((await outbox.list(USER)).issues).toMatchObject([{ code: 'corrupt_entry', quarantined: false }]);
    await outbox.create(newRecord());
  });
});

it('removes the oldest deleted images to make room for new ones', async () => {
  const outbox = open(2);
  const remove = async (release: 'pending' | 'settled') => {
    const first = await outbox.create(newRecord());
    const uploading = await outbox.update(first, { state: 'uploading' });
    const done = await outbox.update(uploading, { ...succeeded(first), serverReleaseState: release });
    return outbox.update(done, { state: 'cleanup_pending' });
  };
  const unsettled = await remove('pending');
  await remove('settled');
  const newest = await outbox.create(newRecord());
  const left = (await outbox.list(USER)).records.map(({ operationId }) => operationId);
  expect(left.sort()).toEqual([unsettled.operationId, newest.operationId].sort());
  await expect(outbox.create(newRecord())).rejects.toThrow('asset_local_first_outbox_backpressure');
});

it('removes stored images of closed boards to make room, but never unfinished uploads', async () => {
  const outbox = open(2);
  const store = async (createdAt: string) => {
    const first = await outbox.create(newRecord({ createdAt, updatedAt: createdAt }));
    const uploading = await outbox.update(first, { state: 'uploading' });
    return outbox.update(uploading, { ...succeeded(uploading), serverReleaseState: 'settled' });
  };
  await store(CREATED_AT);
  const recent = await store(new Date(now).toISOString());
  const newest = await outbox.create(newRecord());
  const left = (await outbox.list(USER)).records.map(({ operationId }) => operationId);
  expect(left.sort()).toEqual([recent.operationId, newest.operationId].sort());
  await outbox.create(newRecord());
  await expect(outbox.create(newRecord())).rejects.toThrow('asset_local_first_outbox_backpressure');
});
