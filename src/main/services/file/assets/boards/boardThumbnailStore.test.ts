/*
 * Runs the store on a real disk cache and a real picture in a temporary folder, with only the
 * server's permission check mocked. Before each test, the first user is signed in and the
 * permission is granted, so a test changes just what it needs. Hits and misses are then provoked
 * by changing the session, the picture or the mocked answer. The order of steps within a test
 * matters, because a read can delete an entry.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authSessionProvider as provider } from '../../../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../../../supabase/auth/testBackEnd.ts';
import { bindAppPaths } from '../../../../utils/appPaths.ts';
import { CACHE_ROOT_NAME, createBoardThumbnailDiskCache } from './boardThumbnailDiskCache.ts';
import { createBoardThumbnailStore, type ThumbnailWrite } from './boardThumbnailStore.ts';

/**
 * 64 hexadecimal digits, the form that the scope and the source name require.
 */
const ASSET = 'ab'.repeat(32);
const USERS = ['11111111-1111-4111-8111-111111111111', '22222222-2222-4222-8222-222222222222'] as const;
const own = { assetId: ASSET, level: 1 };
const shared = { ...own, sharedBoardId: 'board_1' };
const preview = { bytes: new Uint8Array([1, 2, 3]), mimeType: 'image/webp', width: 800, height: 600 } as const;
const hit = { hit: true, bytes: Buffer.from([1, 2, 3]), mimeType: 'image/webp', width: 800, height: 600 };
const miss = { hit: false };

let folder: string;
let picture: string;
const authorize = vi.fn();

/**
 * Each call builds a new store and cache on the same folder, so a hit after a second call must
 * come from the disk.
 */
const open = () =>
  createBoardThumbnailStore({
    cache: createBoardThumbnailDiskCache({ getRoot: () => path.join(folder, CACHE_ROOT_NAME) }),
    authorize,
  });

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'thumbnails-'));
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: 'linux' });
  // The store looks up the source of an own image here, so without this file no personal preview
  // could be written.
  picture = path.join(folder, 'assets', 'images', `${ASSET}.png`);
  fs.mkdirSync(path.dirname(picture), { recursive: true });
  fs.writeFileSync(picture, 'the picture');
  provider.beginSessionIncarnation(testSession(USERS[0]));
  // The reset also drops one-time answers that an earlier test left unused.
  authorize.mockReset().mockResolvedValue({ ok: true });
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

it('returns the preview of an own image while its file is unchanged', async () => {
  expect(await open().write({ ...own, ...preview })).toEqual({ ok: true });
  const store = open();
  expect(await store.read(own)).toEqual(hit);
  // The user id is part of the cache key, so the second user misses although the picture is the
  // same. The first user's entry stays.
  provider.beginSessionIncarnation(testSession(USERS[1]));
  expect(await store.read(own)).toEqual(miss);
  provider.beginSessionIncarnation(testSession(USERS[0]));
  // The size changes from 11 to 15 bytes, which the store notices.
  fs.writeFileSync(picture, 'another picture');
  expect(await store.read(own)).toEqual(miss);
  fs.writeFileSync(picture, 'the picture');
  // Restoring the picture doesn't help, because the previous read has removed the entry.
  expect(await store.read(own)).toEqual(miss);
  expect(authorize).not.toHaveBeenCalled();
  fs.rmSync(picture);
  expect(await store.write({ ...own, ...preview })).toEqual({ ok: false });
});

it('returns the preview of another user’s image only after the server has confirmed the permission again', async () => {
  const store = open();
  expect(await store.read(shared)).toEqual(miss);
  // Without a cached entry, the server isn't asked.
  expect(authorize).not.toHaveBeenCalled();
  await store.write({ ...shared, ...preview });
  expect(await store.read(shared)).toEqual(hit);
  expect(authorize).toHaveBeenCalledWith({ assetId: ASSET, sharedBoardId: 'board_1' });
  // The first read is refused and the second fails offline. The third misses because only the
  // shared preview was written, not a personal one.
  authorize.mockResolvedValueOnce({ ok: false }).mockRejectedValueOnce(new Error('offline'));
  expect([await store.read(shared), await store.read(shared), await store.read(own)]).toEqual([miss, miss, miss]);
  // Signs out while the permission is being checked, so the read must give up although the server
  // agreed.
  authorize.mockImplementationOnce(async () => {
    provider.clearCurrentSession();
    return { ok: true };
  });
  expect(await store.read(shared)).toEqual(miss);
  provider.beginSessionIncarnation(testSession(USERS[0]));
  // Refusals and failures have left the entry in place.
  expect(await store.read(shared)).toEqual(hit);
  expect([await store.discard(shared), await store.discard(shared)]).toEqual([{ ok: true }, { ok: false }]);
  expect(await store.read(shared)).toEqual(miss);
});

// Each case spoils one field of an otherwise valid request. The oversized one exceeds the limit of
// 4 MiB by a single byte.
it.each([
  ['another level', { level: 2 }],
  ['no asset id', { assetId: '../../x' }],
  ['a board id with a space', { sharedBoardId: ' board_1' }],
  ['no bytes', { bytes: new Uint8Array() }],
  ['too many bytes', { bytes: new Uint8Array(4 * 1024 * 1024 + 1) }],
  ['a text instead of bytes', { bytes: 'AQID' }],
  ['a type that is no picture', { mimeType: 'text/html' }],
  ['no size', { width: 0 }],
])('stores nothing for %s', async (_case, change) => {
  const request = { ...own, ...preview, ...change } as ThumbnailWrite;
  expect(await open().write(request)).toEqual({ ok: false });
  // Where only the content was invalid, the scope is still valid, so this miss proves that nothing
  // was stored.
  expect(await open().read(request)).toEqual(miss);
});
