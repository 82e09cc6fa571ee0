/*
 * Exercises local model files, board model assets and the SketchUp connection with real files in
 * temporary folders, while downloads, account reads and the clock are replaced by stubs. Each case
 * makes its own folder under one root, which is deleted after the last test. The asset cases share
 * a helper whose fake account and ownership marks can be changed between calls, so they can follow
 * a file from its first read to a later request by the same or another account.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { PROJECT_ROOT } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { createLocalModels } from './localModels.ts';
import { createModelAssets, type ModelAssetsOptions } from './modelAssets.ts';
import { createSketchUpBridge, SKETCHUP_BRIDGE_IMPORT_FILE, SKETCHUP_BRIDGE_STATUS_FILE } from './sketchUpBridge.ts';

const root = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-models-'));
afterAll(() => fs.rmSync(root, { recursive: true }));
const newFolder = () => fs.mkdtempSync(path.join(root, 'case-'));

const MODEL = Buffer.from('a model');
/**
 * Assets are named by the SHA-256 of their content, so this id is the one under which the bytes of
 * `MODEL` are accepted.
 */
const ASSET = createHash('sha256').update(MODEL).digest('hex');

describe('models by their task', () => {
  it('are downloaded once, named by their address, and found again', async () => {
    const folder = newFolder();
    let downloads = 0;
    const download = async (_url: string, file: string) => {
      downloads += 1;
      fs.writeFileSync(file, MODEL);
    };
    const models = createLocalModels({ folder: () => folder, download });
    // Two extensions compete here. The one in the path wins over `x.fbx` in the query, and it is
    // lowercased to `obj`.
    const wanted = { url: 'https://store.example/chair.OBJ?from=x.fbx', taskId: 'task_1' };
    const localPath = path.join(folder, 'task_1', 'model.obj');
    expect(await models.save(wanted)).toEqual({ success: true, localPath, ext: 'obj' });
    // The second save must find the file of the first one, which the download count of 1 proves.
    expect(await models.save(wanted)).toMatchObject({ success: true });
    expect(downloads).toBe(1);
    // The prefixed id `3d_task_1` leads to the folder of `task_1`, and the format is matched
    // without regard to case.
    expect(await models.findConverted({ taskId: '3d_task_1', format: 'OBJ' })).toBe(localPath);
    // A format that contains path parts gives null, although `model.obj` exists.
    expect(await models.findConverted({ taskId: 'task_1', format: '../obj' })).toBeNull();
    // The path has no extension, so `fbx` comes from the query. The `.obj` inside the host name
    // must not be taken for one.
    const asked = { url: 'https://store.objects.example/download?file=chair.fbx', taskId: 'task_2' };
    expect(await models.save(asked)).toMatchObject({ ext: 'fbx' });
  });

  it('never are partial downloads or files outside their folder', async () => {
    const folder = newFolder();
    const download = async (_url: string, file: string) => {
      // Leaves a half-written file behind before failing, so the empty folder below shows that the
      // partial download was removed.
      fs.writeFileSync(file, 'half');
      throw new Error('cut off');
    };
    const models = createLocalModels({ folder: () => folder, download });
    const url = 'https://store.example/a.glb';
    expect(await models.save({ url, taskId: 'task' })).toEqual({ success: false, error: 'cut off' });
    expect(fs.readdirSync(path.join(folder, 'task'))).toEqual([]);
    // A task id becomes a folder name, so one that climbs out of the folder is refused. `save`
    // reports this in its result, while `remove` rejects.
    expect(await models.save({ url, taskId: '../other' })).toMatchObject({ error: 'threed_task_id_invalid' });
    await expect(models.remove('../../tarvex')).rejects.toThrow('threed_task_id_invalid');
  });
});

const OWN = {
  ok: true,
  buffer: new Uint8Array(MODEL),
  fileExt: 'glb',
  contentType: null,
  size: 7,
  contentAddressed: true,
} as const;

describe('a model of a board', () => {
  // Builds a resolver with an empty folder, a signed-in user and a read that succeeds. `options`
  // is spread last, so a case can replace `read` or add `authorize`. The returned `account` is
  // live: changing its `userId` switches the account for later checks.
  function assets(options: ModelAssetsOptions = {}) {
    const folder = newFolder();
    const reads: string[] = [];
    const account = { userId: 'user' as string | null, generation: 1 };
    const marks = new Set<string>();
    const { resolveModelAssetLocalPath: resolve } = createModelAssets({
      folder: () => folder,
      libraries: () => [],
      owners: {
        // Ownership is kept per user and asset, so a file on the disk that one account has fetched
        // is not thereby owned by another.
        isAssetOwner: async (userId, assetId) => marks.has(`${userId} ${assetId}`),
        saveAssetOwner: async (userId, assetId) => void marks.add(`${userId} ${assetId}`),
      },
      accounts: {
        // Returns a copy. With the object itself, a captured scope would change along with the
        // account and would still look current after a switch.
        captureAccountScope: () => ({ ...account }),
        isAccountScopeCurrent: (scope: { userId: string | null } | null) => scope?.userId === account.userId,
      } as never,
      async read({ assetId }) {
        reads.push(assetId);
        return OWN;
      },
      ...options,
    });
    return { folder, reads, account, resolve };
  }

  it('is read from the account once, and is then kept on this computer', async () => {
    const { resolve, reads, account, folder } = assets();
    // Both requests start before either has finished, yet `reads` holds one entry, so they share a
    // single read.
    const both = await Promise.all([resolve({ assetId: ASSET }), resolve({ assetId: ASSET })]);
    expect(both.map(({ status }) => status)).toEqual(Array(2).fill('repaired_from_presigned_remote'));
    expect(reads).toEqual([ASSET]);
    const localPath = path.join(folder, `${ASSET}.glb`);
    expect(await resolve({ assetId: ASSET })).toEqual({ ok: true, status: 'local_available', localPath });
    // Signing out withdraws access even though the file is still in the folder.
    account.userId = null;
    expect(await resolve({ assetId: ASSET })).toMatchObject({ ok: false, status: 'no_remote_session' });
  });

  it('of another account on this computer is requested from the server', async () => {
    const { resolve, account } = assets({
      // The first account's read puts the file on the disk. The second account has no ownership
      // mark for it, so its own read decides, and that one finds nothing.
      read: async () => (account.userId === 'user' ? OWN : { ok: false, error: 'not_found', notFound: true }),
    });
    await resolve({ assetId: ASSET });
    account.userId = 'other';
    expect(await resolve({ assetId: ASSET })).toMatchObject({ ok: false, status: 'remote_missing', localPath: null });
  });

  it('is not kept if it is the wrong file, or if the account has signed out', async () => {
    // Has the form of a SHA-256 id but is not the hash of `MODEL`, so the bytes read must be
    // rejected and not kept.
    const other = 'a'.repeat(64);
    const wrong = assets();
    expect(await wrong.resolve({ assetId: other })).toMatchObject({ error: 'model_asset_content_mismatch' });
    expect(fs.readdirSync(wrong.folder)).toEqual([]);
    const left = assets({
      async read() {
        // The account changes during the read, and the result must report that instead of the
        // error `late`.
        left.account.userId = 'other';
        return { ok: false, error: 'late' };
      },
    });
    expect(await left.resolve({ assetId: ASSET })).toMatchObject({ status: 'account_scope_changed' });
  });

  // The bytes and the `zip` extension are the same in each row. The archive passes only when the
  // board id has the team form and the content type is that of a ZIP.
  it.each([
    ['teamboard_a', 'application/zip', { ok: true }],
    ['teamboard_a', 'text/plain', { ok: false, error: 'model_asset_presign_non_model' }],
    ['board_a', 'application/zip', { ok: false, error: 'model_asset_presign_non_model' }],
  ])('may be an archive in a team: %s, %s', async (sharedBoardId, contentType, answer) => {
    const { resolve } = assets({
      authorize: async () => ({ ok: true, assetId: ASSET, status: 'shared_remote_authorized' }) as never,
      read: async () => ({ ...OWN, fileExt: 'zip', contentType }),
    });
    expect(await resolve({ assetId: ASSET, sharedBoardId })).toMatchObject(answer);
  });

  it.each([
    [{ assetId: 'ab.cd' }, 'missing_asset_id'],
    [{ assetId: ASSET, sharedBoardId: 'board ' }, 'board_scope_invalid'],
    [{ assetId: ASSET, sharedBoardId: 'board', ownedBoardId: 'other' }, 'board_scope_invalid'],
    [{ assetId: 'b'.repeat(32) }, 'presign_not_applicable'],
    // The file is on this computer, but the board no longer permits reading it.
    [{ assetId: ASSET, sharedBoardId: 'board' }, 'broken_reference'],
  ])('is refused: %o → %s', async (request, status) => {
    const { folder, resolve } = assets({
      authorize: async () => ({ ok: false, assetId: ASSET, status: 'broken_reference' }),
    });
    // The file is present in each of these cases, so a refusal cannot come from its absence.
    fs.writeFileSync(path.join(folder, `${ASSET}.glb`), MODEL);
    expect(await resolve(request)).toMatchObject({ ok: false, status, localPath: null });
  });
});

describe('the SketchUp connection', () => {
  it('ships the extension with its current sources', async () => {
    const extension = await files.loadZipArchive(
      fs.readFileSync(path.join(PROJECT_ROOT, 'public/tarvexboard_bridge.rbz')),
    );
    // Compares the packed scripts with their sources as text, so editing a source without packing
    // the archive again fails here.
    for (const name of ['tarvexboard_bridge.rb', 'tarvexboard_bridge/main.rb']) {
      const source = fs.readFileSync(path.join(PROJECT_ROOT, 'public/sketchup', name), 'utf8');
      expect(await extension.entry(name)?.text()).toBe(source);
    }
  });

  // The clock stands at 100,000 and the limit is 15,000. A heartbeat at 85,000 is exactly old
  // enough to pass, 84,999 is one too old, and 100,001 lies in the future. The first row also
  // shows that a number given as text is accepted.
  it.each([
    [{ status: 'ok', heartbeatAtMs: '85000' }, true],
    [{ status: 'ok', heartbeatAtMs: 84_999 }, false],
    [{ status: 'ok', heartbeatAtMs: 100_001 }, false],
    [{ status: 'OK', heartbeatAtMs: 100_000 }, false],
    [{ status: 'ok' }, false],
  ])('is available while the extension is running: %o → %s', async (status, isOpen) => {
    const folder = newFolder();
    fs.writeFileSync(path.join(folder, SKETCHUP_BRIDGE_STATUS_FILE), JSON.stringify(status));
    const bridge = createSketchUpBridge({ folder: () => folder, now: () => 100_000 });
    expect(await bridge.isConnected()).toBe(isOpen);
    // Sent before the branch, so the closed cases also prove that `send` refuses by itself. The
    // uppercase `.GLB` checks that case is ignored.
    const sent = bridge.send('/models/chair.GLB');
    if (!isOpen) return expect(sent).rejects.toThrow('not connected');
    const answer = await sent;
    const request = JSON.parse(fs.readFileSync(path.join(folder, SKETCHUP_BRIDGE_IMPORT_FILE), 'utf8'));
    expect(answer).toEqual({ success: true, ...request });
    expect(request).toMatchObject({ path: '/models/chair.GLB', requestedAtMs: 100_000 });
    await expect(bridge.send('/models/chair.fbx')).rejects.toThrow('GLB/glTF files only');
  });
});
