/*
 * Tests the library from its channels down to the files and the database, using a real database in
 * a temporary folder and fake windows. Most state is in module variables that beforeEach sets up
 * again, and the helpers read them at call time, so a test changes account just by assigning user.
 * Later tests build the transfer relay, the window keeper and the project catalog directly and
 * move fake timers forward to reach their time limits. The last one imports an older database.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { NewLibraryItem } from '../../../shared/channels/library.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { FAVORITES, NO_FOLDER } from '../../../shared/library/libraryRecords.ts';
import { connect } from '../../db/localDatabase.ts';
import { bindAppPaths, PATHS } from '../../utils/appPaths.ts';
import { saveAssetOwner } from '../file/assets/assetOwners.ts';
import { rememberChosenFiles } from '../file/localFileAccess.ts';
import { createFakeWindow } from '../window/fakeWindow.ts';
import { createBoardCanvasTransferRelay } from './boardCanvasTransferRelay.ts';
import { createLibraryCoordinator } from './libraryCoordinator.ts';
import { exportLibraryFile } from './libraryExport.ts';
import { ensureLibraryFolders } from './libraryFiles.ts';
import { createLibraryRepository } from './libraryRepository.ts';
import { createLibraryWindowKeeper } from './libraryWindow.ts';
import { importOlderLibrary } from './olderLibrary.ts';
import { createProjectCatalog } from './projectCatalog.ts';

/**
 * The first two accounts are recorded as owners of the sofa image in beforeEach. The third is not,
 * so it stands for an account without access. The cast is needed because map returns string[] and
 * not a tuple of three.
 */
const [MINA, JUN, STRANGER] = ['1', '2', '3'].map((digit) => `00000000-0000-4000-8000-00000000000${digit}`) as [
  string,
  string,
  string,
];
/**
 * A made-up id with 64 characters, not computed from the content. The file behind it contains
 * 'sofa', and a file with other content under the same id is expected to be refused.
 */
const SOFA = 'a'.repeat(64);
const PNG = new Uint8Array([1, 2, 3]);

let folder: string;
let db: ReturnType<typeof connect>;
let user: string | null;
/**
 * Assigned by the tests that download something. beforeEach does not reset it, so a test should
 * not rely on the value left by an earlier one.
 */
let download: (url: string, file: string) => Promise<void>;
let main: ReturnType<typeof createFakeWindow>;
let library: ReturnType<typeof createLibraryCoordinator>;
let relay: ReturnType<typeof createBoardCanvasTransferRelay>;
/**
 * One mock serves the whole file, so its calls are cleared before each test.
 */
const changed = vi.fn();

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  changed.mockClear();
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'library-'));
  // Has to come before the first use of PATHS below, so that the folders are created inside the
  // temporary folder.
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: 'linux' });
  await ensureLibraryFolders();
  fs.mkdirSync(PATHS.ASSET_DIR(), { recursive: true });
  fs.writeFileSync(path.join(PATHS.ASSET_DIR(), `${SOFA}.png`), 'sofa');
  for (const owner of [MINA, JUN]) await saveAssetOwner(owner, SOFA);
  db = connect(path.join(folder, 'tarvex.db'));
  db.init();
  user = MINA;
  main = createFakeWindow();
  library = open();
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

/**
 * Also replaces the shared relay, so that the tests and the coordinator use the same one. A second
 * call within a test acts like a new start on the same database. The empty host means that
 * channels which need dialogs or other parts of it can't be tested through this coordinator.
 */
function open() {
  relay = createBoardCanvasTransferRelay();
  return createLibraryCoordinator({
    repository: createLibraryRepository(db, { download: (url, file) => download(url, file) }),
    currentUser: () => user,
    getMainWindow: () => main.window,
    notifyLibraryWindow: changed,
    relay,
    host: {} as never,
  });
}

/**
 * Calls a channel handler directly, without a bridge. The casts tie the argument and the result to
 * the channel name. The default event has no sender, so tests that depend on the calling page pass
 * one.
 */
const ask = ((name: keyof typeof library, argument?: unknown, event = {}) =>
  library[name](argument as never, event as never)) as unknown as <Name extends keyof typeof library>(
  name: Name,
  argument?: Parameters<(typeof library)[Name]>[0],
  event?: object,
) => ReturnType<(typeof library)[Name]>;
/**
 * The extra fields go into the item and may replace its defaults. Fields beside the item, such as
 * srcAssetPath, are added by spreading the result.
 */
const sofa = (id: string, more: Partial<NewLibraryItem> = {}) => ({
  item: { id, name: 'Sofa', assetType: 'image', assetId: SOFA, mimeType: 'image/png', ...more },
  thumbnailBuffer: PNG,
});
const kept = () => fs.readdirSync(PATHS.LIBRARY_ASSETS());
/**
 * Keeps the order of the answer, so the comparisons below also check the sorting.
 */
const ids = async (request: object = {}) => (await ask('library:list-items', request)).items.map(({ id }) => id);

test('shares one image file between two accounts, and deletes it with the last item', async () => {
  expect(await ask('library:save-item', sofa('m1'))).toMatchObject({ success: true });
  expect(await ask('library:save-item', sofa('m2'))).toEqual({ success: false, duplicate: true });
  // The refused duplicate m2 sends no notice, so the count stays at the one for m1.
  expect(changed).toHaveBeenCalledTimes(1);
  // The library window then keeps the item, even if the user has just deleted it there.
  await ask('library:save-item', sofa('m3'), { sender: main.page });
  expect(changed).toHaveBeenLastCalledWith({ addedAgain: SOFA });
  user = JUN;
  expect(await ids()).toEqual([]);
  expect(await ask('library:save-item', sofa('j1'))).toMatchObject({ success: true });
  for (const [channel, argument] of [
    ['library:delete-item', 'm1'],
    ['library:rename-item', { id: 'm1', name: 'Mine' }],
    ['library:send-to-board', { id: 'm1' }],
  ] as const) {
    await expect(ask(channel, argument as never)).rejects.toThrow('not_authorized');
  }
  // This channel returns the refusal as an answer, while the three above reject.
  expect(await ask('library:read-thumb', 'm1')).toEqual({ success: false, error: 'not_authorized' });
  user = MINA;
  await ask('library:delete-item', 'm1');
  // The row of the other account still uses the file, so deleting m1 leaves it in place.
  expect(kept()).toEqual([`${SOFA}.png`]);
  user = JUN;
  expect(await ask('library:read-asset', { assetId: SOFA })).toMatchObject({ success: true, size: 4 });
  await ask('library:delete-item', 'j1');
  expect(kept()).toEqual([]);
  expect(fs.readdirSync(PATHS.LIBRARY_THUMBS())).toEqual([]);
  user = null;
  await expect(ask('library:list-items')).rejects.toThrow('not_authenticated');
});

test('deletes the library of a deleted account, but no files that others use', async () => {
  await ask('library:save-item', sofa('m1'));
  user = JUN;
  await ask('library:save-item', sofa('j1'));
  const repository = createLibraryRepository(db);
  await repository.deleteAll(MINA);
  // The account is still the second one here. Its row, the shared image and its own thumbnail
  // remain. Thumbnails are named after the item and images after the asset, so only the images can
  // be shared.
  expect([await ids(), kept(), fs.readdirSync(PATHS.LIBRARY_THUMBS())]).toEqual([['j1'], [`${SOFA}.png`], ['j1.png']]);
  await repository.deleteAll(JUN);
  expect([await ids(), kept(), fs.readdirSync(PATHS.LIBRARY_THUMBS())]).toEqual([[], [], []]);
});

test('restores the deleted file of an item when the user adds the same file again', async () => {
  const chosen = path.join(folder, 'chosen.png');
  fs.writeFileSync(chosen, 'sofa');
  rememberChosenFiles(chosen);
  await ask('library:save-item', { ...sofa('m1'), srcAssetPath: chosen });
  // Removes both the library's copy and the original asset. The item m2 names no other source and
  // therefore can't be saved.
  for (const directory of [PATHS.LIBRARY_ASSETS(), PATHS.ASSET_DIR()]) fs.rmSync(path.join(directory, `${SOFA}.png`));
  // A board then downloads the file first and tries again.
  expect(await ask('library:save-item', sofa('m2'))).toEqual({ success: false, reason: 'asset_unavailable' });
  const again = { ...sofa('m3'), srcAssetPath: chosen };
  // The answer is still a duplicate, but the chosen file has been used to fill the gap: the next
  // read succeeds with 4 bytes, and the list still holds only m1.
  expect(await ask('library:save-item', again)).toEqual({ success: false, duplicate: true });
  expect(await ask('library:read-asset', { assetId: SOFA })).toMatchObject({ success: true, size: 4 });
  expect(await ids()).toEqual(['m1']);
});

test('opens no file of another account', async () => {
  await ask('library:save-item', sofa('m1'));
  const other = path.join(folder, 'other.png');
  fs.writeFileSync(other, 'other');
  rememberChosenFiles(other);
  const model = { id: 's2', name: 'Sofa', assetType: 'model_3d', assetId: SOFA, fileExt: '.png' };
  // Writes content that differs from the stored 'sofa', so the download collides with the asset id
  // that is already in use.
  download = async (_url, file) => fs.writeFileSync(file, 'other');
  user = STRANGER;
  for (const [channel, request, answer] of [
    ['library:save-item', sofa('s1'), { reason: 'asset_unavailable' }],
    ['library:save-item', { item: model }, { reason: 'asset_unavailable' }],
    ['library:save-item', { ...sofa('s3'), srcAssetPath: other }, { error: 'library_asset_id_taken' }],
    [
      'library:download-online-item',
      { item: { ...model, onlineId: 'o1', downloadUrl: 'https://media.test/sofa.png' } },
      { error: 'library_asset_id_taken' },
    ],
    ['library:get-asset-path', SOFA, { error: 'not_authorized' }],
    ['library:read-asset', { assetId: SOFA }, { error: 'not_authorized' }],
  ] as const) {
    expect(await ask(channel, request as never), channel).toMatchObject({ success: false, ...answer });
  }
  // Only the file name from the first account is left, so the refused attempts added nothing.
  expect(kept()).toEqual([`${SOFA}.png`]);
});

test('refuses items that cannot be saved, and leaves no files behind', async () => {
  const [text, photo, model] = ['secret.txt', 'secret.png', 'chosen.glb'].map((name) => path.join(folder, name));
  for (const file of [text, photo, model]) fs.writeFileSync(String(file), 'secret');
  // The photo is left out on purpose. Its path was not chosen by the user, so it is refused
  // although the file exists and has an image extension.
  rememberChosenFiles(String(text), String(model));
  // No stored file has this id, so srcAssetPath is the only possible source in the cases that use
  // it.
  const elsewhere = { assetId: 'b'.repeat(64) };
  const program = { ...elsewhere, assetType: 'model_3d', fileExt: '.xll' };
  for (const [request, answer] of [
    [{ ...sofa('a', elsewhere), srcAssetPath: text }, { reason: 'asset_unavailable' }],
    [{ ...sofa('a', elsewhere), srcAssetPath: photo }, { reason: 'asset_unavailable' }],
    [{ ...sofa('a', program), srcAssetPath: model }, { error: 'library_file_name_invalid' }],
    [sofa('b', { nodeType: 'stickerNode' }), { reason: 'unsupported_type' }],
    [sofa('../../c'), { error: 'library_file_name_invalid' }],
    [sofa('d', { fileExt: '/../../x.png', assetId: `${SOFA}/..` }), { reason: 'asset_unavailable' }],
    [sofa('e', { name: '' }), { error: 'library_item_name_required' }],
  ] as const) {
    expect(await ask('library:save-item', request)).toMatchObject({ success: false, ...answer });
  }
  // The request expects no account while one is signed in. This rejects instead of returning an
  // answer with success: false.
  await expect(ask('library:save-item', { ...sofa('f'), expectedUserId: null })).rejects.toThrow(
    'library_account_scope_changed',
  );
  expect([...kept(), ...fs.readdirSync(PATHS.LIBRARY_THUMBS())]).toEqual([]);
  expect(changed).not.toHaveBeenCalled();
});

test('writes a model for another program to a private folder', async () => {
  // On Linux and macOS, os.tmpdir() follows TMPDIR, so the file lands in the test folder and is
  // deleted with it.
  vi.stubEnv('TMPDIR', folder);
  const file = String(await ask('library:write-temp-glb', { assetId: SOFA, buffer: PNG }));
  vi.unstubAllEnvs();
  expect(path.basename(file)).toBe(`${SOFA}.glb`);
  // The mask keeps the permission bits and drops the file type: 0o100600 & 0o777 = 0o600. The
  // expected values let only the owner enter the folder and read or write the file.
  const modes = [path.dirname(file), file].map((name) => fs.lstatSync(name).mode & 0o777);
  expect(modes).toEqual([0o700, 0o600]);
});

test('stores items in folders, and keeps the items when a folder is deleted', async () => {
  const folderOf = (id: string) => ({ id, name: id, parentId: null, createdAt: '2026-01-01' });
  await ask('library:add-folder', folderOf('living'));
  // The other account needs a real folder, so that the refusals below are about ownership and not
  // about a missing folder.
  user = JUN;
  await ask('library:add-folder', folderOf('juns'));
  user = MINA;
  await expect(ask('library:save-item', sofa('a', { folderId: 'juns' }))).rejects.toThrow('not_authorized');
  await ask('library:save-item', sofa('a', { folderId: 'living', createdAt: '2026-01-01' }));
  // The name is stored with its Korean syllables split into single letters (NFD), while the
  // searches below use whole syllables. They match only if both sides are brought to the same
  // form.
  await ask('library:save-item', {
    item: {
      id: 'b',
      name: '평면도 100%'.normalize('NFD'),
      nodeType: 'documentFileNode',
      tags: ['가구'],
      createdAt: '2026-01-02',
    },
  });
  await ask('library:set-favorite', { itemId: 'b', value: true });
  expect(await ask('library:item-counts')).toEqual({
    folderCounts: { living: 1, [NO_FOLDER]: 1 },
    favoriteCount: 1,
    itemCount: 2,
  });
  // Without options the newest item comes first. Search ignores capitals, outer spaces and the
  // order of words, but every word must match: '평면도 sofa' finds nothing because no item has both.
  // It also covers tags, which is how '가구' finds b. The percent sign is ordinary text. As an SQL
  // wildcard it would match a as well.
  for (const [request, found] of [
    [{}, ['b', 'a']],
    [{ sortBy: 'oldest', limit: 1 }, ['a']],
    [{ folderId: 'living' }, ['a']],
    [{ folderId: FAVORITES }, ['b']],
    [{ filterType: 'document' }, ['b']],
    [{ search: ' 가구 ' }, ['b']],
    [{ search: 'SOF', filterType: 'image' }, ['a']],
    [{ search: '평면도' }, ['b']],
    [{ search: '평면도100' }, ['b']],
    [{ search: '100 평면도' }, ['b']],
    [{ search: '평면도 sofa' }, []],
    [{ search: '%' }, ['b']],
  ] as const) {
    expect(await ids(request), JSON.stringify(request)).toEqual(found);
  }
  await expect(ask('library:move-item', { itemId: 'a', folderId: 'juns' })).rejects.toThrow('not_authorized');
  await ask('library:delete-folder', 'living');
  // Both items are still listed, so a lost its folder but not its row.
  expect(await ids()).toEqual(['b', 'a']);
  expect((await ask('library:list-folders')).folders).toEqual([]);
});

test('finds items by the size on their cards', async () => {
  const size = { sizeWidthMm: 300, sizeHeightMm: 600, sizeBasis: 'single_tile' };
  // The tile has two kinds of size: 300 by 600 mm in nodeData, and 1024 by 2048 for the picture.
  // Searches are expected to find the first and not the second.
  await ask('library:save-item', sofa('tile', { nodeData: size, width: 1024, height: 2048 }));
  const strip = { sizeWidthMm: 12.5, sizeHeightMm: 300.5, sizeBasis: 'single_tile' };
  await ask('library:save-item', {
    item: { id: 'strip', name: 'Strip', nodeType: 'documentFileNode', nodeData: strip },
  });
  // This item has no size in nodeData. Its width and height are found as the full pair 800X600,
  // but its height of 600 does not answer the search '60'.
  const plan = { nodeType: 'documentFileNode', width: 800, height: 600 };
  await ask('library:save-item', { item: { ...plan, id: 'plan', name: 'Oak 90*900' } });
  // The sides may come in either order, and x, × and * mean the same. A pair must match two
  // different sides: 300x300 finds nothing because the tile has only one side of 300. Half-typed
  // text such as '300 ×' or '12.' must keep its match, or the list would flicker while the user
  // types.
  for (const [search, found] of [
    ['300x600', ['tile']],
    ['sofa 300 × 600 mm', ['tile']],
    ['600 * 300', ['tile']],
    ['300x300', []],
    // The list changes with each letter of "600 × 300 mm".
    ['60', ['tile']],
    ['300 ×', ['tile']],
    ['600 × 300 m', ['tile']],
    ['12.5', ['strip']],
    ['12.5 × 300.5 mm', ['strip']],
    ['300.5 x 12.', ['strip']],
    // Most photos have some size with these digits.
    ['80', []],
    ['1024x2048', []],
    ['800X600', ['plan']],
    ['90×900', ['plan']],
  ] as const) {
    expect(await ids({ search }), search).toEqual(found);
  }
});

test('removes only items that the library no longer supports', async () => {
  await ask('library:save-item', sofa('picture'));
  // Written straight into the table, because saving an item with this node type is refused.
  db.run(
    `INSERT INTO library_items (id, name, asset_type, node_type, asset_id, file_ext, user_id, created_at)
     VALUES ('note', 'Note', 'image', 'stickerNode', ?, '.png', ?, '2026')`,
    [SOFA, MINA],
  );
  library = open();
  expect(await ids()).toEqual(['picture']);
  expect(db.query('SELECT id FROM library_items')).toEqual([{ id: 'picture' }]);
  // The removed row pointed to the same image as the remaining item, so the file has to stay.
  expect(kept()).toEqual([`${SOFA}.png`]);
});

test('leaves no partial file after an interrupted download, and completes the next one', async () => {
  const item = { id: 'chair', name: 'Chair', assetType: 'model_3d', assetId: 'chair', fileExt: '.glb', onlineId: 'o1' };
  const request = { item: { ...item, downloadUrl: 'https://media.test/chair.glb' } };
  // Writes a part of the file and then fails, like a connection that drops halfway.
  download = async (_url, file) => {
    fs.writeFileSync(file, 'ha');
    throw codedError('connection_lost');
  };
  expect(await ask('library:download-online-item', request)).toEqual({ success: false, error: 'connection_lost' });
  expect(kept()).toEqual([]);
  download = async (_url, file) => fs.writeFileSync(file, 'whole');
  // The same id works on the second attempt, so the failed one left no row behind. The third
  // attempt is then refused because the item exists.
  expect(await ask('library:download-online-item', request)).toMatchObject({ success: true });
  expect(await ask('library:download-online-item', request)).toMatchObject({ error: 'already_exists' });
  expect(kept()).toEqual(['chair.glb']);
});

test('suggests a file name that is valid on every system', async () => {
  const save = vi.fn(async () => null);
  // Called directly with a small host of its own, because the coordinator in these tests has an
  // empty one.
  const host = { dialogs: { save }, windows: { fromPage: () => null } };
  const stored = { filePath: path.join(PATHS.ASSET_DIR(), `${SOFA}.png`), ext: '.png', dir: PATHS.ASSET_DIR() };
  await exportLibraryFile(stored, { defaultName: 'Sofa 1/2.png' }, { sender: main.page as never }, host as never);
  // A slash would be read as a folder separator, so 'Sofa 1/2.png' becomes 'Sofa 1 2.png'.
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ defaultPath: 'Sofa 1 2.png' }));
});

test('sends an item to the main window as it is stored, and returns the result once', async () => {
  await ask('library:save-item', sofa('a'));
  const asking = createFakeWindow();
  const boardTransferRequestId = 'request_0123456789';
  const send = () =>
    ask('library:send-to-board', { id: 'a', name: 'forged', boardTransferRequestId } as never, { sender: asking.page });
  expect(await send()).toEqual({ success: true, requestId: boardTransferRequestId });
  // The page sent the name 'forged', but the board receives 'Sofa', so the item is read from the
  // database and not taken from the request.
  expect(main.sent).toMatchObject([{ channel: 'library:add-to-canvas', payload: { name: 'Sofa' } }]);
  // The first transfer with this id is still open, so the same id is not accepted again.
  expect(await send()).toEqual({ success: false, error: 'board_import_request_rejected' });
});

test('does not report a video as failed that takes minutes to upload', async () => {
  await ask('library:save-item', sofa('a'));
  vi.useFakeTimers();
  const asking = createFakeWindow();
  const requestId = 'request_0123456789';
  await ask('library:send-to-board', { id: 'a', boardTransferRequestId: requestId }, { sender: asking.page });
  // The main window is the target of the transfer, so its page is the one whose reports count.
  const say = (outcome: object) => relay.handleBoardCanvasTransferResult({ requestId, ...outcome }, main.page as never);
  say({ started: true });
  // Two minutes is far beyond the usual limit of 30 seconds. A timeout would show up as an
  // additional message in the final comparison.
  vi.advanceTimersByTime(120_000);
  say({ success: true });
  vi.useRealTimers();
  expect(asking.sent.map(({ payload }) => payload)).toEqual([{ requestId, success: true }]);
});

test('accepts a result only from the page that received the items, and reports a timeout if there is none', async () => {
  vi.useFakeTimers();
  const [source, target] = [createFakeWindow(), createFakeWindow()];
  const pages = { source: source.page as never, target: target.page as never };
  // Hides the shared relay, so this test has no coordinator or database work behind it.
  const relay = createBoardCanvasTransferRelay();
  const [first, second] = ['first_0123456789', 'second_0123456789'];
  expect(relay.registerPendingBoardCanvasTransfer('too short', pages)).toBe(false);
  for (const id of [first, second]) expect(relay.registerPendingBoardCanvasTransfer(id, pages)).toBe(true);
  // The source page reports on its own transfer. This is ignored, and the transfer stays open for
  // the target.
  relay.handleBoardCanvasTransferResult({ requestId: first, success: true }, source.page as never);
  expect(source.sent).toEqual([]);
  // The second report finds the transfer already finished, so the source hears about it once.
  for (let twice = 0; twice < 2; twice += 1) {
    relay.handleBoardCanvasTransferResult({ requestId: first, success: true }, target.page as never);
  }
  // The second transfer got no report at all and ends when its 30 seconds are over.
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
  expect(source.sent.map(({ payload }) => payload)).toEqual([
    { requestId: first, success: true },
    { requestId: second, success: false, error: 'board_import_timeout' },
  ]);
});

test('gives a started transfer unlimited time, but ends it when its window closes', () => {
  vi.useFakeTimers();
  const [source, target] = [createFakeWindow(), createFakeWindow()];
  const relay = createBoardCanvasTransferRelay();
  const onResult = vi.fn();
  const begin = (requestId: string) =>
    relay.registerPendingBoardCanvasTransfer(requestId, {
      source: source.page as never,
      target: target.page as never,
      handoffStartGuard: true,
      onResult,
    });
  const [slow, odd] = ['slow_picture_0123', 'odd_marker_012345'];
  const say = (payload: object) => relay.handleBoardCanvasTransferResult(payload, target.page as never);
  expect([begin(slow), begin(odd)]).toEqual([true, true]);
  // With the start guard, a success that comes before the start is ignored, so onResult is not
  // called for it.
  say({ requestId: slow, success: true });
  say({ requestId: slow, started: true });
  // The additional field makes this start message invalid, so the time limit of this transfer
  // keeps running.
  say({ requestId: odd, started: true, more: 1 });
  vi.advanceTimersByTime(60_000);
  // After a minute only the transfer without a valid start has failed. The slow one is still open.
  expect(onResult.mock.calls).toEqual([[{ requestId: odd, success: false, error: 'board_import_timeout' }]]);
  target.page.crash();
  // Comes after the crash has ended the transfer, so it must not produce a second result.
  say({ requestId: slow, success: true });
  vi.useRealTimers();
  const gone = { requestId: slow, success: false, error: 'board_import_target_unavailable' };
  expect(onResult.mock.calls.slice(1)).toEqual([[gone]]);
});

test('prepares the hidden window for each account and again after closing, but never without the main window', () => {
  vi.useFakeTimers();
  // Records every created window together with its show option, in order. false means that it was
  // prepared in the background.
  const opened: { window: ReturnType<typeof createFakeWindow>; show: unknown }[] = [];
  let mainWindow: typeof main.window | null = main.window;
  const keeper = createLibraryWindowKeeper({
    windows: {
      create: ({ show }) => {
        const window = createFakeWindow();
        Object.assign(window.page, { load: async () => {} });
        opened.push({ window, show });
        return window.window;
      },
    },
    developmentServer: null,
    getMainWindow: () => mainWindow,
    currentUser: () => user,
  });
  keeper.schedulePrewarmLibraryWindow();
  vi.advanceTimersByTime(4_000);
  // The prepared window is reused. The tab is sent to it and also kept for the page to fetch, and
  // fetching it once clears it.
  expect(keeper.openLibraryWindow({ tab: 'projectMaterials' })).toEqual({ ok: true, prewarmed: true });
  expect(opened[0]?.window.sent).toEqual([{ channel: 'library:select-tab', payload: { tab: 'projectMaterials' } }]);
  expect([keeper.takePendingLibraryTab(), keeper.takePendingLibraryTab()]).toEqual(['projectMaterials', null]);
  user = JUN;
  expect(keeper.openLibraryWindow()).toEqual({ ok: true, prewarmed: false });
  // The window prepared for the first account is destroyed and not shown to the second. The new
  // one is created visible, because none was ready.
  expect(opened.map(({ window, show }) => [show, window.window.destroyed])).toEqual([
    [false, true],
    [true, false],
  ]);
  opened[1]?.window.window.destroy();
  vi.advanceTimersByTime(4_000);
  // Closing the visible window leads to a new hidden one, which makes three in total.
  expect(opened.map(({ show }) => show)).toEqual([false, true, false]);
  mainWindow = null;
  expect(keeper.releaseLibraryWindowForShutdown()).toBe(true);
  // Without a main window nothing more is prepared, even after a minute, so the count stays at
  // three.
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  expect(opened).toHaveLength(3);
});

test('the library window finishes its changes before it closes or the program quits', async () => {
  vi.useFakeTimers();
  // Runs even if an expectation fails, so the fake timers do not leak into the next test.
  onTestFinished(() => void vi.useRealTimers());
  const { window, page, sent } = createFakeWindow();
  Object.assign(page, { load: async () => {} });
  Object.assign(window, { hide: () => Object.assign(window, { visible: false }) });
  const keeper = createLibraryWindowKeeper({
    windows: { create: () => window },
    developmentServer: null,
    getMainWindow: () => main.window,
    currentUser: () => user,
  });
  keeper.openLibraryWindow();
  window.show();
  keeper.notePending(window.page, true);
  // With changes pending, closing only hides the window and asks its page to finish the removals.
  window.close();
  expect([window.destroyed, window.visible]).toEqual([false, false]);
  expect(sent.at(-1)?.channel).toBe('library:finish-removals');
  const isFinished = keeper.finishChanges();
  // The async variant also lets promise callbacks run between the timers. After five seconds
  // without news, the wait ends with false.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await isFinished).toBe(false);
  expect(keeper.openLibraryWindow()).toEqual({ ok: true, prewarmed: true });
  const isFinishedNow = keeper.finishChanges();
  // The page reports that it is done, which ends the second wait with true. Closing then really
  // destroys the window.
  keeper.notePending(window.page, false);
  expect(await isFinishedNow).toBe(true);
  window.close();
  expect(window.destroyed).toBe(true);
  expect(keeper.releaseLibraryWindowForShutdown()).toBe(false);
});

test("accepts the project list only from the main window's page and for the account that requested it", async () => {
  const catalog = createProjectCatalog({ currentUser: () => user });
  const row = { id: 'b', projectId: 'p', kind: 'other', name: 'x'.repeat(300), editedAt: 'late' };
  // The request has to be started first, because its id is read from the last message to the main
  // window. The answer from a foreign sender comes before the real one and has to be ignored.
  const answerAs = async (userId: string) => {
    const reading = catalog.readProjectCatalog(MINA, main.window);
    const { requestId } = (main.sent.at(-1)?.payload ?? {}) as { requestId?: string };
    catalog.receiveProjectCatalog({ requestId, userId: JUN, rows: [] }, {} as never);
    catalog.receiveProjectCatalog({ requestId, userId, rows: [row, { id: 'no folder' }] }, main.page as never);
    return reading;
  };
  // Only one row is left, because the other has no project id. The unknown kind becomes
  // 'personal', the name is cut from 300 to 200 characters, and the unreadable time becomes 0.
  expect(await answerAs(MINA)).toMatchObject({
    rows: [{ id: 'b', kind: 'personal', name: 'x'.repeat(200), editedAt: 0, teamRole: '' }],
  });
  expect(await answerAs(JUN)).toEqual({ success: false, error: 'project_catalog_account_changed' });
});

test('imports the library of an early version once', async () => {
  const older = connect(PATHS.LIBRARY_DB_OLD());
  older.exec(`CREATE TABLE folders (id, name, parent_id, created_at);
    CREATE TABLE items (id, name, asset_type, node_type, folder_id, asset_id, file_name, file_ext, mime_type, file_size,
      width, height, node_data, source, online_id, download_url, cdn_thumb_url, tags, category, brand, is_downloaded,
      created_at, updated_at);
    INSERT INTO folders VALUES ('f', 'Folder', NULL, '2020');
    INSERT INTO items (id, name, asset_type, folder_id, created_at) VALUES ('i', 'Item', 'image', 'f', '2020')`);
  older.saveDb();
  expect(await importOlderLibrary(db)).toEqual({ skipped: false, folders: 1, items: 1 });
  // The older table has no column for favourites or accounts, so the item arrives with 0 and null.
  expect(db.query('SELECT id, is_favorite, user_id FROM library_items')).toEqual([
    { id: 'i', is_favorite: 0, user_id: null },
  ]);
  expect(fs.existsSync(`${PATHS.LIBRARY_DB_OLD()}.bak`)).toBe(true);
  expect(await importOlderLibrary(db)).toEqual({ skipped: true, items: 1 });
  // The imported item belongs to no account yet, so it does not appear in the list of the current
  // user.
  expect(await ids()).toEqual([]);
});
