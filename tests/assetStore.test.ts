/** Saves, reads, repairs and shares images, with several accounts on one computer and the local cloud. */
import { createHash, randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { CloudControl, RequestFilter } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import { bindAssetUploadHooks, requestJson } from '../src/main/services/ai/server/paidAiServerClient.ts';
import { materializeSharedAssetsToBoard } from '../src/main/services/file/assets/boards/boardAssetMaterializeMainService.ts';
import { repairAssetCache } from '../src/main/services/file/assets/read/assetHealthRepairService.ts';
import { loadAsset } from '../src/main/services/file/assets/read/assetLoad.ts';
import { repairHistoryAssetCache } from '../src/main/services/file/assets/read/historyAssetRepair.ts';
import {
  assetExists,
  copyExternalImage,
  deleteLocalAssetCache,
  ensureAssetRemote,
} from '../src/main/services/file/assets/save/assetMirror.ts';
import { getAssetReferenceUsage } from '../src/main/services/file/assets/save/assetReferenceUsageServerClient.ts';
import { saveAsset } from '../src/main/services/file/assets/save/assetSave.ts';
import { cloneSharedAssetToAccount } from '../src/main/services/file/assets/save/sharedAssetClone.ts';
import { awaitUploadsIn, idle, pendingCount } from '../src/main/services/file/assets/upload/assetBackgroundUploads.ts';
import { measureAssetUploadPhase } from '../src/main/services/file/assets/upload/assetUploadPhaseTiming.ts';
import { type AuthSession, authSessionProvider as provider } from '../src/main/supabase/auth/authSessionProvider.ts';
import { startWithHeldRequest } from './support/heldRequest.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

// Vitest moves this call above the imports, so the services get the replacement. `picture` may be
// used here although its counter is declared further down, because the function runs only when a
// test copies an image.
vi.mock('../src/main/services/file/assets/web/externalImageFetchCopyService.ts', () => ({
  fetchExternalImageBuffer: vi.fn(async () => {
    const buffer = await picture('gif');
    return { buffer, mimeType: 'image/gif', sizeBytes: buffer.length, finalUrl: '' };
  }),
}));

/**
 * These filters serve both to count requests and to place faults: the first matches the request
 * for a read permission, the second the download of the bytes.
 */
const PRESIGN = { path: '/api/assets/read-presign' };
const GET = { path: '/users/', method: 'GET' };
const BOARD = 'board_shared';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'asset-store-'));
/**
 * Must agree with the data folder that is passed to `connectToCloud`. Without a name, it returns
 * the folder of the images itself.
 */
const local = (name = '') => path.join(folder, 'data', 'assets', 'images', name);
let cloud: CloudControl;
let owner: AuthSession;
let guest: AuthSession;

// The order matters: the cloud has to run before the program is connected to it, and both have to
// be ready before an account can sign in. The hooks let a request wait for uploads in the
// background, which the tests of these uploads depend on.
beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  bindAssetUploadHooks({ awaitUploadsIn, measureAssetUploadPhase });
  cloud = await startCloud({ folder: path.join(folder, 'cloud') });
  connectToCloud(cloud, path.join(folder, 'data'));
  guest = await signInAs(cloud, 'guest@example.com');
  owner = await signInAs(cloud, 'owner@example.com');
  // Both replacements ignore their board argument: the first returns all accounts for any board,
  // the second all stored objects. The tests can therefore share images without creating real
  // boards and members.
  await cloud.sql(`create or replace function internal.board_people(board text) returns setof uuid language sql stable
    as $$ select id from auth.users $$`);
  await cloud.sql(`create or replace function internal.objects_on_board(board text) returns setof api.asset_objects
    language sql stable as $$ select * from api.asset_objects $$`);
});
// Some tests end with the guest signed in, so each test starts by switching back to the owner.
// `void` hides the result from Vitest, which would run a returned function as a cleanup.
beforeEach(() => void provider.beginSessionIncarnation(owner));
// Runs after failed tests too, so a fault that was set without `times` can't reach the next test.
afterEach(() => cloud.clearFaults());
// The cloud keeps its data inside `folder`, so it has to stop before the folder is deleted.
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

let pictures = 0;

/** Returns a different image at each call. */
function picture(format: 'png' | 'gif' = 'png'): Promise<Buffer> {
  // The counter becomes the red value: the first image has red 1, the second red 2. Different
  // pixels give different bytes and so different asset ids, which keeps the tests apart although
  // they share one cloud. A colour value ends at 255, so this works for up to 255 images in one
  // run, including those of the mocked web download.
  pictures += 1;
  const background = { r: pictures, g: 90, b: 30 };
  return sharp({ create: { width: 30, height: 20, channels: 3, background } })
    .toFormat(format)
    .toBuffer();
}

/**
 * Saves a new image for the current account and returns what the tests compare with later. The id
 * is the SHA-256 of the bytes, and the local file is named after it.
 */
async function savePicture(more: object = {}) {
  const bytes = await picture();
  const assetId = createHash('sha256').update(bytes).digest('hex');
  // `more` comes last, so a test can override any of the other fields.
  const saved = await saveAsset({ sourceBytes: bytes, mimeType: 'image/png', ...account(), ...more });
  expect(saved).toMatchObject({ assetId, mimeType: 'image/png' });
  return { assetId, bytes, saved, file: local(`${assetId}.png`), answer: answerOf(bytes) };
}

/**
 * Reads the account at the moment of the call. Tests that switch accounts must therefore call it
 * again afterwards, as an earlier result still names the previous account. It requires a signed-in
 * account.
 */
const account = () => {
  const expectedAccountScope = provider.captureAccountScope();
  return { expectedUserId: expectedAccountScope.userId!, expectedAccountScope };
};
const answerOf = (bytes: Buffer) => ({
  dataUrl: `data:image/png;base64,${bytes.toString('base64')}`,
  mimeType: 'image/png',
});

/** Returns how many requests of each kind the task sends. */
async function requestsOf(task: () => Promise<unknown>, ...kinds: RequestFilter[]): Promise<number[]> {
  // The cloud's list of requests keeps growing over the tests, so only the difference counts: 4
  // matching requests before the task and 5 after it give 1. The results have the order of
  // `kinds`. Requests that something else sends during the task are counted as well.
  const count = () => Promise.all(kinds.map(async (kind) => (await cloud.requests(kind)).length));
  const before = await count();
  await task();
  return (await count()).map((after, index) => after - before[index]!);
}

/**
 * Adds the reference directly to the database. The asset id also serves as the id of the referring
 * item, so every image gets its own reference.
 */
async function putOnBoard(assetId: string): Promise<void> {
  await cloud.sql(
    `insert into api.asset_references (ref_type, ref_id, asset_id, board_id) values ('test', $1, $1, $2)`,
    [assetId, BOARD],
  );
}

describe('reading', () => {
  it('downloads a deleted file once for any number of parallel reads', async () => {
    const { assetId, bytes, file, answer } = await savePicture();
    // Right after saving, the local file answers the read, so no permission is requested.
    expect(await requestsOf(async () => expect(await loadAsset({ assetId })).toEqual(answer), PRESIGN)).toEqual([0]);
    expect(await deleteLocalAssetCache({ assetId })).toMatchObject({ ok: true, localDeleted: true });
    // All ten reads start before any of them has an answer. They have to share one permission and
    // one download, hence `[1, 1]` and not `[10, 10]`.
    const readers = async () => {
      const answers = await Promise.all(Array.from({ length: 10 }, () => loadAsset({ assetId })));
      expect(answers).toEqual(Array(10).fill(answer));
    };
    expect(await requestsOf(readers, PRESIGN, GET)).toEqual([1, 1]);
    expect(fs.readFileSync(file)).toEqual(bytes);
    // The download must leave no file whose name starts with a dot beside the finished image.
    expect(fs.readdirSync(local()).filter((name) => name.startsWith('.'))).toEqual([]);
  });

  it.each([
    ['a read', (assetId: string) => loadAsset({ assetId })],
    ['a repair', (assetId: string) => repairAssetCache({ assetId })],
  ])('replaces a damaged file during %s, and returns it unchanged while the server is down', async (_name, read) => {
    const { assetId, bytes, file, answer } = await savePicture();
    // Works on a copy, as `bytes` is needed for the comparison later. Only the second half is set
    // to zero, so the size stays the same and the damage shows in the content alone.
    const damaged = Buffer.from(bytes).fill(0, bytes.length / 2);
    fs.writeFileSync(file, damaged);
    await cloud.fault({ ...GET, effect: 'status', status: 503 });
    // While no replacement can be downloaded, the damaged content is still returned, and the file
    // is not deleted. This attempt must not prevent the download that follows.
    expect(await loadAsset({ assetId })).toEqual(answerOf(damaged));
    await cloud.clearFaults();
    expect(await requestsOf(() => read(assetId), GET)).toEqual([1]);
    expect(fs.readFileSync(file)).toEqual(bytes);
    // No further download means that the new file was accepted as intact.
    expect(await requestsOf(async () => expect(await loadAsset({ assetId })).toEqual(answer), GET)).toEqual([0]);
  });

  it('does not request a missing file again until a repair is forced', async () => {
    const { assetId, file, answer } = await savePicture();
    fs.rmSync(file);
    await cloud.fault({ ...GET, effect: 'status', status: 404 });
    const load = async (expected: object) => expect(await loadAsset({ assetId })).toMatchObject(expected);
    // The permission is still granted, and only the download answers 404. The first read asks
    // once, the second not at all, because the result is remembered.
    expect(await requestsOf(() => load({ failureCode: 'remote_missing' }), PRESIGN)).toEqual([1]);
    expect(await requestsOf(() => load({ failureCode: 'remote_missing' }), PRESIGN)).toEqual([0]);
    await cloud.clearFaults();
    // The image is available again, but the program still remembers it as missing. `forceRepair`
    // makes it ask the server nevertheless, and after that a normal read works too.
    expect(await repairAssetCache({ assetId, forceRepair: true })).toMatchObject({
      ok: true,
      status: 'repaired_from_remote',
      repaired: true,
      reason: path.basename(file),
    });
    await load(answer);
  });

  // The status tells how far the repair came: bytes that arrive but are not the image fail when
  // they are written to the cache, while without a usable URL there is nothing to write.
  it.each([
    ['a response that is not the image', { ...GET, status: 200, body: 'an error page' }, 'cache_write_failed'],
    ['a URL that is valid for too long', { ...PRESIGN, status: 200, body: longLived() }, 'remote_unavailable'],
    ['a server that is down', { ...PRESIGN, status: 503, body: {} }, 'remote_unavailable'],
  ])('caches nothing from %s', async (_case, fault, status) => {
    const { assetId, file, answer } = await savePicture();
    fs.rmSync(file);
    await cloud.fault({ ...fault, effect: 'status' });
    expect(await repairAssetCache({ assetId })).toMatchObject({ status, repaired: false });
    expect(fs.existsSync(file)).toBe(false);
    await cloud.clearFaults();
    // Unlike a 404, these failures are not remembered: a normal read succeeds without a forced
    // repair as soon as the server answers properly.
    expect(await loadAsset({ assetId })).toEqual(answer);
  });

  function longLived() {
    // The URL itself is valid for 600 seconds, although the answer around it states 60. The
    // program must look at the URL and not rely on the stated number. The function can be used in
    // the table above because its declaration is hoisted.
    const url = `https://tarvexboard-assets.${'0'.repeat(32)}.example/users/x?X-Amz-Expires=600`;
    return { success: true, url, expiresInSeconds: 60 };
  }

  it('opens no file that another account saved on this computer, even offline', async () => {
    const { assetId, bytes, answer } = await savePicture();
    provider.beginSessionIncarnation(guest);
    // The owner's file is in the same data folder, under a name that follows from the id. Being
    // able to name it must not be enough to read it, nor to upload it from here.
    expect(await loadAsset({ assetId })).toEqual({ ok: false, failureCode: 'broken_reference' });
    expect(await ensureAssetRemote({ assetId, ...account() })).toMatchObject({ reason: 'local_asset_missing' });
    // Stays in force until the end of the test. The successful reads below, first by the owner and
    // then by the guest, therefore have to come from the local file.
    await cloud.fault({ ...PRESIGN, effect: 'refuse' });
    expect(await loadAsset({ assetId })).toMatchObject({ ok: false });
    provider.beginSessionIncarnation(owner);
    expect(await loadAsset({ assetId })).toEqual(answer);
    provider.beginSessionIncarnation(guest);
    // By saving the same bytes, the guest shows that it has the image. From then on it may read
    // the file, which is the same for both accounts.
    await saveAsset({ sourceBytes: bytes, mimeType: 'image/png', ...account() });
    expect(await loadAsset({ assetId })).toEqual(answer);
  });

  it('returns nothing if another account signed in during the download', async () => {
    const { assetId, file } = await savePicture();
    fs.rmSync(file);
    // The promise comes back inside an object, because `await` would otherwise wait for the read
    // itself, which can't finish while its request is held.
    const { answer } = await startWithHeldRequest(cloud, GET, () => loadAsset({ assetId }));
    // The account has to change before the faults are cleared, so that the bytes arrive when the
    // guest is already signed in. They must neither be returned nor be written to the disk.
    provider.beginSessionIncarnation(guest);
    await cloud.clearFaults();
    expect(await answer).toEqual({ ok: false, failureCode: 'remote_unavailable' });
    expect(fs.existsSync(file)).toBe(false);
  });

  it('repairs the images of a history entry, each one once', async () => {
    const { assetId, file } = await savePicture();
    fs.rmSync(file);
    // Source and result are the same image, so the total is 1 and not 2, while the single result
    // lists both references.
    const historyEntry = { id: 'h1', sourceAssetId: assetId, resultAssetId: assetId };
    expect(await repairHistoryAssetCache({ historyEntry })).toMatchObject({
      ok: true,
      historyId: 'h1',
      total: 1,
      repaired: 1,
      cacheWriteFailed: 0,
      results: [{ assetId, references: [{ refType: 'history_source' }, { refType: 'history_result' }] }],
    });
    // A missing entry is reported in the result and does not throw.
    expect(await repairHistoryAssetCache({})).toMatchObject({ ok: false, status: 'missing_history_entry' });
  });
});

describe('a background upload', () => {
  it('is awaited and retried by requests that need the image', async () => {
    const begin = { path: '/api/assets/upload-session/begin' };
    await cloud.fault({ ...begin, effect: 'status', status: 503 });
    const { assetId, saved } = await savePicture({ remoteUpload: 'background', includeRemoteMetadata: true });
    // The save succeeds although the server refuses the upload, because a background upload is not
    // awaited. `remote` is null as there is nothing to report yet.
    expect(saved).toMatchObject({ remotePending: true, remote: null, createdRemoteAsset: false });
    const ask = () =>
      requestJson('/api/assets/exists', {
        method: 'POST',
        body: { assetId },
        expectedAccountScope: provider.captureAccountScope(),
      });
    // The request names the asset, so it first waits for the upload. If that fails, the caller
    // gets the upload's error instead of an answer that the image does not exist.
    await expect(ask()).rejects.toMatchObject({ code: 'asset_background_upload_failed' });
    // The local file is the only copy as long as the upload has not succeeded, so it must not be
    // deleted.
    expect(await deleteLocalAssetCache({ assetId })).toMatchObject({ localDeleted: false });
    await cloud.clearFaults();
    // Asking again starts the failed upload again and waits for it, so the server already knows
    // the image when it answers.
    expect(await ask()).toEqual({ success: true, exists: true });
    expect(pendingCount()).toBe(0);
    expect(await deleteLocalAssetCache({ assetId })).toMatchObject({ localDeleted: true });
  });

  it('is not repeated when the same image is saved again', async () => {
    const { assetId, bytes, saved } = await savePicture({ remoteUpload: 'background' });
    expect(saved.remotePending).toBe(true);
    // This save does not ask for a background upload, so it waits for the running one and reports
    // its outcome. `createdRemoteAsset` is false because the first save created the object.
    const again = await saveAsset({
      sourceBytes: bytes,
      mimeType: 'image/png',
      ...account(),
      includeRemoteMetadata: true,
    });
    expect(again).toMatchObject({ remote: { existingAsset: true }, createdRemoteAsset: false });
    // Waits for the end of the background upload, so that its requests don't fall into the counts
    // of later tests.
    await idle(owner.user.id, assetId);
  });
});

it('uploads an image once when several AI requests need it', async () => {
  const put = { path: '/users/', method: 'PUT' };
  const bytes = await picture();
  const save = () => saveAsset({ sourceBytes: bytes, mimeType: 'image/png', ...account() });
  const saves = () => Promise.all([save(), save(), save()]);
  // The three saves run at the same time and have the same id. They must share one transfer of the
  // bytes, and all of them must succeed, as `Promise.all` rejects otherwise.
  expect(await requestsOf(saves, put)).toEqual([1]);
});

it('keeps the only copy of an image whose upload failed', async () => {
  await cloud.fault({ path: '/users/', method: 'PUT', effect: 'refuse' });
  const bytes = await picture();
  const save = () => saveAsset({ sourceBytes: bytes, mimeType: 'image/png', ...account() });
  // A refused transfer makes the save fail, in contrast to a background upload. The local file
  // stays nevertheless, and it is what `ensureAssetRemote` uploads below.
  await expect(save()).rejects.toMatchObject({ code: 'asset_upload_put_uncertain' });
  const assetId = createHash('sha256').update(bytes).digest('hex');
  expect(await deleteLocalAssetCache({ assetId })).toMatchObject({ localDeleted: false });
  await cloud.clearFaults();
  expect(await ensureAssetRemote({ assetId, ...account(), includeRemoteMetadata: true })).toMatchObject({
    ok: true,
    mimeType: 'image/png',
    assetObjectId: expect.any(String),
  });
  expect(await deleteLocalAssetCache({ assetId })).toMatchObject({ localDeleted: true });
  expect(await assetExists({ assetId })).toBe(true);
  // The image exists on the server, but there is no local file to upload. This is reported as
  // skipped and does not throw.
  expect(await ensureAssetRemote({ assetId })).toEqual({
    ok: false,
    skipped: true,
    reason: 'local_asset_missing',
    assetId,
  });
});

// The correct image is already on the server at this point. The altered file must still be
// refused, because the id is the checksum of the content.
it('refuses to upload a file whose content does not match its id', async () => {
  const { assetId, file } = await savePicture();
  fs.writeFileSync(file, 'altered');
  await expect(ensureAssetRemote({ assetId })).rejects.toMatchObject({ code: 'asset_upload_server_checksum_mismatch' });
});

it('copies an image from the web to the account, in a format that boards support', async () => {
  const copy = await copyExternalImage({ url: 'https://example.com/a.gif', ...account() });
  // The mocked download returns a GIF, so the type shows that it was converted before it was
  // saved. The storage key contains the id that the caller gets.
  expect(copy).toMatchObject({ success: true, mimeType: 'image/png', r2Key: expect.stringContaining(copy.assetId) });
  // Without an account to compare with the current one, nothing may be written.
  await expect(copyExternalImage({ url: 'https://example.com/a.gif' })).rejects.toThrow('asset_write_account_changed');
});

describe('an image on another user’s board', () => {
  it('needs a new permission for every read and is never cached', async () => {
    const { assetId, file, answer } = await savePicture();
    provider.beginSessionIncarnation(guest);
    // Without the file, the reads below can't be answered from the disk.
    fs.rmSync(file);
    // Without the board, the guest has no right to the image. The same id with `sharedBoardId`
    // works below.
    expect(await loadAsset({ assetId })).toEqual({ ok: false, failureCode: 'broken_reference' });
    await putOnBoard(assetId);
    const read = async () => expect(await loadAsset({ assetId, sharedBoardId: BOARD })).toEqual(answer);
    // The two identical checks show that neither the permission nor the bytes are kept: the second
    // read sends both requests again. Otherwise a guest could go on reading after the image was
    // removed from the board.
    expect(await requestsOf(read, PRESIGN, GET)).toEqual([1, 1]);
    expect(await requestsOf(read, PRESIGN, GET)).toEqual([1, 1]);
    expect(fs.existsSync(file)).toBe(false);
    // Checks the right to read without returning the image. The second id belongs to no stored
    // image, so it is refused like one without permission.
    const authorize = (id: string) => loadAsset({ assetId: id, sharedBoardId: BOARD, authorizeOnly: true });
    expect(await authorize(assetId)).toEqual({ ok: true, authorized: true });
    expect(await authorize('f'.repeat(64))).toEqual({ ok: false, failureCode: 'broken_reference' });
  });

  it('can be copied to the account, directly or by a paste', async () => {
    // The owner must still be signed in here, as `savePicture` saves for the current account.
    const [copied, pasted] = [await savePicture(), await savePicture()];
    for (const { assetId } of [copied, pasted]) await putOnBoard(assetId);
    provider.beginSessionIncarnation(guest);
    const { assetId } = copied;
    const clone = { sourceAssetId: assetId, sourceBoardId: BOARD, ...account() };
    // This clone determines the result of the paste below: the first image is then already in the
    // guest's account, and only the second one is new.
    expect(await cloneSharedAssetToAccount(clone)).toMatchObject({ assetId, createdRemoteAsset: true });

    const operationKey = 'instance-of-a-document';
    const paste = {
      operationId: randomUUID(),
      sourceBoardId: BOARD,
      targetBoardId: 'board_mine',
      ...account(),
      sourceAssetIds: [pasted.assetId, assetId],
    };
    const materialized = await materializeSharedAssetsToBoard({
      ...paste,
      sourceOrigin: 'shared',
      documentDescriptors: [{ assetId, operationKey }],
    });
    // The assets come back in the order of `sourceAssetIds`. The cloned image is found and not
    // created again, and its document keeps the `operationKey` from the request.
    expect(materialized).toMatchObject({
      assets: [
        { assetId: pasted.assetId, createdRemoteAsset: true },
        { assetId, createdRemoteAsset: false },
      ],
      documentAdmissions: [{ assetId, operationKey, state: 'finalized' }],
    });
    // A list that names an image twice is rejected as a whole and not reduced to one entry.
    await expect(materializeSharedAssetsToBoard({ ...paste, sourceAssetIds: [assetId, assetId] })).rejects.toThrow(
      'board_asset_materialize_input_invalid',
    );
    expect(await assetExists({ assetId: pasted.assetId })).toBe(true);
    expect(await getAssetReferenceUsage({ assetId, boardId: BOARD, nodeId: 'n' })).toMatchObject({ ok: true });
  });
});
