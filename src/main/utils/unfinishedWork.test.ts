/** Tests all journals and outboxes with the same crashes and damaged files. */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { codedError, codeOf } from '../../shared/errors/codedError.ts';
import { createAccountWriteLeaseRecoveryJournal } from '../services/account/accountWriteLeaseRecoveryJournal.ts';
import { createTransferJournal } from '../services/file/library/transferJournal.ts';
import { createAssetLocalFirstOutbox } from '../services/file/localFirst/assetLocalFirstOutbox.ts';
import { CREATED_AT, outboxRecord, USER } from '../services/file/localFirst/testUploads.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { createTeamPendingImageReplayJournal } from '../services/teamAssets/pendingImages/teamPendingImageReplayJournal.ts';
import { createTeamAssetUploadV2OperationStore } from '../services/teamAssets/uploadStore/teamAssetUploadV2OperationStore.ts';
import { crashAtStep } from './testDisk.ts';
import { createWorkFolder } from './unfinishedWork.ts';

const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const [FIRST, SECOND, UPLOAD] = [uuid(11), uuid(12), uuid(50)];
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);
/**
 * The hash of the bytes serves as the id and as the file name of the picture, so `PNG`, `ASSET`
 * and the file written below must stay in step.
 */
const ASSET = createHash('sha256').update(PNG).digest('hex');
/**
 * A fixed time makes a repeated change write the same times as the first attempt.
 */
const now = () => new Date(CREATED_AT);

let userDataDir: string;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Resolves symbolic links, because the temporary folder is behind one on macOS.
  userDataDir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-unfinished-')));
  fs.mkdirSync(path.join(userDataDir, 'assets', 'images'), { recursive: true });
  fs.writeFileSync(path.join(userDataDir, 'assets', 'images', `${ASSET}.png`), PNG);
});
afterEach(() => fs.rmSync(userDataDir, { recursive: true, force: true }));

/**
 * The common form in which the tests use the five kinds of stores. Each change must tolerate being
 * repeated with the same id, because the crash test runs it again without knowing whether the
 * first attempt was saved.
 */
interface Store {
  /** The name of its folder in the user data. */
  folder: string;
  add(id: string): Promise<unknown>;
  /** Moves an entry to its next state. */
  advance(id: string): Promise<unknown>;
  remove(id: string): Promise<unknown>;
  /** Returns the id and the state of each entry. */
  list(): Promise<string[]>;
}

/**
 * Opens the store on the same folder each time, like a program that has been started again.
 * Without `storage`, it uses the real disk.
 */
type Open = (storage?: LocalFileStorage) => Store;

const droppedImages: Open = (storage) => {
  const outbox = createAssetLocalFirstOutbox({ userDataDir, storage, now: () => now().getTime() });
  const recordOf = (operationId: string) => {
    const ids = { operationId, originProcessInstanceId: UPLOAD, writeId: UPLOAD };
    const requests = { beginRequestId: UPLOAD, finalizeRequestId: UPLOAD };
    return outboxRecord(path.join(userDataDir, 'assets', 'images'), { ...ids, ...requests });
  };
  const find = async (id: string) => (await outbox.list(USER)).records.find(({ operationId }) => operationId === id);
  return {
    folder: 'asset-local-first-outbox',
    add: (id) => outbox.create(recordOf(id)),
    async advance(id) {
      const record = await find(id);
      // If the crash came after the change was saved, the entry is already uploading and the
      // repetition has nothing to do.
      if (record?.state === 'prepared') await outbox.update(record, { state: 'uploading' });
    },
    async remove(id) {
      const record = await find(id);
      if (record) await outbox.remove(record);
    },
    list: async () => (await outbox.list(USER)).records.map(({ operationId, state }) => `${operationId} ${state}`),
  };
};

const teamImages: Open = (storage) => {
  const journal = createTeamPendingImageReplayJournal({ userDataDir, storage, now });
  const identity = (operationId: string) => ({
    userId: USER,
    boardId: 'board',
    nodeId: operationId,
    operationId,
    transferId: `image_transfer_${operationId}`,
    finalizeRequestId: operationId,
  });
  const checkpoint = (operationId: string, ids: { uploadId: string | null; assetId: string | null }) =>
    journal.checkpoint({
      ...identity(operationId),
      ...ids,
      sourceAssetId: ASSET,
      localPath: path.join(userDataDir, 'assets', 'images', `${ASSET}.png`),
      mimeType: 'image/png',
      fileExt: 'png',
      sizeBytes: PNG.length,
      geometry: { width: 100, height: 100, x: 0, y: 0 },
    });
  // Only these ids distinguish an advanced entry from a new one. Everything else in the checkpoint
  // stays the same.
  const done = { uploadId: UPLOAD, assetId: ASSET };
  return {
    folder: 'team-pending-image-replay',
    add: (id) => checkpoint(id, { uploadId: null, assetId: null }),
    advance: (id) => checkpoint(id, done),
    remove: (id) => journal.remove({ ...identity(id), uploadId: null, assetId: null }, 'abandoned'),
    list: async () =>
      (await journal.list(USER, 'board')).map(({ record: { operationId, state } }) => `${operationId} ${state}`),
  };
};

const teamUploads: Open = (storage) => {
  const store = createTeamAssetUploadV2OperationStore({ userDataDir, storage, now });
  const place = { accountId: USER, boardId: 'board', expectedAuthorityKind: 'team_member' as const };
  return {
    folder: 'team-pending-image-replay-v3',
    add: (operationId) =>
      store.start({
        ...place,
        nodeId: operationId,
        operationId,
        bytes: PNG,
        mimeType: 'image/png',
        fileExt: 'png',
        geometry: { x: 0, y: 0, width: 100, height: 100 },
      }),
    async advance(id) {
      const record = await store.load(USER, id);
      const grant = {
        organizationId: 'org_a',
        actualAuthorityKind: 'team_member',
        actionKind: 'put_canonical',
      } as const;
      // The repetition after a crash may find the transition already saved, and then must not
      // attempt it again.
      if (record?.state !== 'prepared') return;
      await store.transition(record, { state: 'remote_prepared', uploadId: UPLOAD, ...grant });
    },
    // A cancelled upload stays in the list, so a removal shows here as a new state and not as a
    // missing entry.
    remove: (operationId) => store.cancel({ accountId: USER, boardId: 'board', nodeId: operationId, operationId }),
    async list() {
      const uploads = await store.list(place);
      // After a crash, the page acknowledges the cancellation again.
      const isCancelled = (state: string) => ['terminal_pending_renderer_ack', 'renderer_acked'].includes(state);
      // Both states get one name. Otherwise a cancellation that is repeated after a crash could
      // differ from an uninterrupted one, although both mean the same to the user.
      return uploads.map(({ operationId, state }) => `${operationId} ${isCancelled(state) ? 'cancelled' : state}`);
    },
  };
};

const leases: Open = (storage) => {
  const journal = createAccountWriteLeaseRecoveryJournal({ userDataDir, storage });
  // `add` and `advance` must agree on these fields, since they describe the same lease in two
  // states.
  const recordOf = (writeId: string) =>
    ({ version: 1, userId: USER, writeId, operation: 'project_write', createdAt: CREATED_AT }) as const;
  const grant = { releaseCapability: 'c'.repeat(64), expiresAt: CREATED_AT };
  return {
    folder: 'account-write-lease-recovery',
    add: (id) => journal.createPrepared({ state: 'prepared', ...recordOf(id) }),
    advance: (id) => journal.promoteAcquired({ state: 'acquired', ...recordOf(id), ...grant }),
    remove: (id) => journal.remove(USER, id),
    list: async () => (await journal.list(USER)).map(({ writeId, state }) => `${writeId} ${state}`),
  };
};

const libraryUploads: Open = (storage) => {
  const folder = 'file-library-transfers';
  const journal = createTransferJournal(path.join(userDataDir, folder), storage);
  // Writes the whole record under its id. The intent plays the part of the state here, so
  // advancing an entry means replacing it with one that differs only in its intent.
  const put = (id: string, intent: 'upload' | 'complete') =>
    journal.put({
      version: 1,
      userId: USER,
      id,
      boardId: 'board',
      boardName: 'Board',
      categoryId: null,
      sourcePath: '/house.pdf',
      identity: '1',
      fileName: 'house.pdf',
      sizeBytes: 1,
      checksumSha256: null,
      intent,
      admissionRequested: false,
      terminal: null,
      createdAt: CREATED_AT,
      lastErrorCode: null,
      paused: false,
    });
  return {
    folder,
    add: (id) => put(id, 'upload'),
    advance: (id) => put(id, 'complete'),
    remove: (id) => journal.remove(USER, id),
    list: async () => (await journal.list(USER)).map(({ id, intent }) => `${id} ${intent}`),
  };
};

describe.each<[string, Open]>([
  ['dropped images', droppedImages],
  ['images of team boards', teamImages],
  ['images of team boards, second protocol', teamUploads],
  ['leases', leases],
  ['uploads to the file library', libraryUploads],
])('%s', (_name, open) => {
  const account = (...names: string[]) => path.join(userDataDir, open().folder, USER, ...names);

  it.each<[string, (store: Store) => Promise<unknown>, (store: Store) => Promise<unknown>]>([
    ['a new entry', async () => {}, (store) => store.add(FIRST)],
    ['a change', (store) => store.add(FIRST), (store) => store.advance(FIRST)],
    ['a removal', (store) => store.add(FIRST), (store) => store.remove(FIRST)],
  ])('keep either the old or the new state after a crash at any step of %s', async (_change, prepare, change) => {
    // The second entry shows whether a crash damages its neighbours. It also creates the account's
    // folder, which the copy below needs even when the tested change is the first entry.
    await open().add(SECOND);
    await prepare(open());
    const start = path.join(userDataDir, 'start');
    fs.cpSync(account(), start, { recursive: true });
    const before = await open().list();
    // A run without a crash supplies the expected new state.
    await change(open());
    const after = await open().list();
    // If the change had no visible effect, the comparisons below would prove nothing.
    expect(after).not.toEqual(before);
    let hasDied = true;
    // The number of disk changes differs between stores, so the loop goes on until a run survives.
    // If a store needs 3 changes, steps 1 to 3 die and step 4 completes, which ends the loop after
    // its checks.
    for (let step = 1; hasDied; step += 1) {
      // Every round begins with the same files, without the remains of the previous crash.
      fs.rmSync(account(), { recursive: true });
      fs.cpSync(start, account(), { recursive: true });
      const disk = crashAtStep(step);
      await change(open(disk.storage)).catch(() => {});
      // Asks the disk and not the `catch` above, because a store may handle the error itself.
      hasDied = disk.hasDied();
      // A store on the real disk reads what the crash left behind. Both lists include the second
      // entry, so losing it fails here too.
      expect([before, after], `died at change ${step}`).toContainEqual(await open().list());
      // Repeating the change must lead to the new state, whether or not the first attempt was
      // saved.
      await change(open());
      expect(await open().list(), `repeated after change ${step}`).toEqual(after);
      // By now the remains of the crash must be gone, and an interrupted write must not have been
      // set aside as damaged.
      expect(fs.readdirSync(account()).filter((name) => /tmp|staging|damaged/.test(name))).toEqual([]);
    }
  });

  it('are independent of damaged entries and of files of other programs', async () => {
    await open().add(FIRST);
    await open().add(SECOND);
    // Takes the second entry, which relies on the list showing `FIRST` before `SECOND`.
    const [, sound] = await open().list();
    fs.writeFileSync(account('.DS_Store'), '');
    const damaged = fs.readdirSync(account(), { recursive: true }).map(String);
    // Ten bytes are too few for a complete record, so the JSON of the first entry can't be parsed
    // any more.
    for (const name of damaged) if (name.includes(FIRST) && name.endsWith('.json')) fs.truncateSync(account(name), 10);
    // The first listing may move the damaged entry away, and the second shows that the result
    // stays the same afterwards.
    for (const _again of [1, 2]) expect(await open().list()).toEqual([sound]);
    // Stores put damaged entries either into a folder inside the account's folder or into one
    // beside it. Only those that exist are searched.
    const aside = ['damaged', '../quarantine'].flatMap((name) => (fs.existsSync(account(name)) ? [account(name)] : []));
    // The damaged entry must still be there under its id, and not deleted.
    expect(aside.flatMap((folder) => fs.readdirSync(folder)).join()).toContain(FIRST);
  });

  it.each(['open', 'readDir'] as const)('are kept if they are unreadable for a moment: %s', async (operation) => {
    await open().add(FIRST);
    const entries = await open().list();
    const failing = vi.fn(localFileStorageService[operation] as () => Promise<never>);
    // Only the first call fails, as when too many files are open for a moment. Later calls reach
    // the real function.
    failing.mockRejectedValueOnce(codedError('EMFILE'));
    // Some stores report the error. The others leave the entry out and continue.
    const listed = open({ ...localFileStorageService, [operation]: failing }).list();
    // The result is an error code or a shorter list. If it equalled the full list, the failure
    // would not have reached the store.
    expect(await listed.catch(codeOf)).not.toEqual(entries);
    // An entry that could not be read must be neither deleted nor set aside, since its content is
    // intact.
    expect(await open().list()).toEqual(entries);
  });
});

it('deletes staging files of earlier runs, but not those of running writes', async () => {
  const codes = { userInvalid: 'user', pathInvalid: 'path', directoryUnsafe: 'directory' };
  const format = { check: String, codes: { unsafe: 'unsafe', corrupt: 'corrupt', conflict: 'conflict' } };
  const folder = createWorkFolder(USER, { baseDir: path.join(userDataDir, 'work'), codes });
  await folder.open({ create: true });
  // An incomplete staging file that no running write owns, as a crash would leave it.
  fs.writeFileSync(folder.pathOf(`.${FIRST}.0a.tmp`), '"ha');
  const listed = vi.fn();
  const slow: LocalFileStorage = {
    ...localFileStorageService,
    async rename(from, to) {
      // Lists the folder at the moment when the new text is written but does not have its final
      // name yet.
      listed(await folder.list());
      return localFileStorageService.rename(from, to);
    },
  };
  // A second object for the same folder, so the listing and the write don't share one instance.
  const writer = createWorkFolder(USER, { baseDir: path.join(userDataDir, 'work'), codes, storage: slow });
  expect(await writer.replace(`${SECOND}.json`, 'text', format)).toBe('text');
  // The unfinished write must not show up as an entry.
  expect(listed).toHaveBeenCalledWith(new Map());
  // The old staging file is gone. The one of the running write survived the listing, or its rename
  // would have failed.
  expect(fs.readdirSync(path.join(userDataDir, 'work', USER))).toEqual([`${SECOND}.json`]);
});
