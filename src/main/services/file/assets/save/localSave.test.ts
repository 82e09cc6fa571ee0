/** Tests saves while nobody is signed in, which happen only on this computer. */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { bindAppPaths } from '../../../../utils/appPaths.ts';
import { findAssetFile } from '../assetFolder.ts';
import { plainPicture } from '../images/testPictures.ts';
import { prepareAssetLocally } from './assetPreparation.ts';
import { saveAsset } from './assetSave.ts';
import { assertAssetSaveSizeAllowed } from './assetUploadAbuseGuard.ts';
import type { PrepareLocalAssetOptions } from './preparedAsset.ts';

let folder: string;
/**
 * Builds a path in the asset folder, which the app creates below its user data folder.
 */
const at = (...names: string[]) => path.join(folder, 'assets', 'images', ...names);
/**
 * Computes the hash independently of the app's own helper, so a mistake there would show up as a
 * different id.
 */
const idOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

// Each test gets its own empty user data folder, so files from one test can't affect the next.
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'local-save-'));
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: 'linux' });
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

// Text in `base64Data` is stored without a check of its signature, which is why these bytes pass
// as a PNG.
it('stores the bytes unchanged with their hash as the name', async () => {
  const bytes = Buffer.from('not even a picture');
  const save = () =>
    saveAsset({ base64Data: bytes.toString('base64'), mimeType: 'image/png', includeRemoteMetadata: true });
  // There is no `dataUrl`, because `returnResult` is not set. The remote fields are present but
  // empty, because nobody is signed in.
  expect(await save()).toEqual({
    assetId: idOf(bytes),
    mimeType: 'image/png',
    timingsMs: { localPrepare: expect.any(Number), leaseSession: 0, r2Put: 0, finalize: 0 },
    remote: null,
    assetObjectId: null,
    r2Key: null,
    createdRemoteAsset: false,
  });
  const file = at(`${idOf(bytes)}.png`);
  const first = fs.statSync(file);
  // The mask removes the file type bits, so only the permissions are compared: read and write for
  // the owner alone.
  expect(first.mode & 0o777).toBe(0o600);
  await save();
  // An unchanged inode shows that the second save recognized the existing file and did not replace
  // it.
  expect(fs.statSync(file).ino).toBe(first.ino);
  expect(fs.readdirSync(at())).toEqual([path.basename(file)]);
  expect(fs.readFileSync(file)).toEqual(bytes);
});

it('renames a damaged file and writes the correct one, unless there are already too many damaged ones', async () => {
  const picture = await plainPicture().png().toBuffer();
  const save = () => saveAsset({ sourceBytes: picture, mimeType: 'image/png' });
  const file = at(`${idOf(picture)}.png`);
  await save();
  fs.writeFileSync(file, 'damaged');
  // Both saves see the same damaged file. They are queued by path, so the first moves it away and
  // writes the picture, and the second finds it correct. That is why only one file ends up in
  // quarantine.
  await Promise.all([save(), save()]);
  expect(fs.readFileSync(file)).toEqual(picture);
  // The name consists of the asset's file name and 12 random bytes as 24 hex digits, so repeated
  // damage to one asset does not overwrite earlier copies.
  expect(fs.readdirSync(at('.corrupt'))).toEqual([expect.stringMatching(/^[0-9a-f]{64}\.png\.[0-9a-f]{24}\.corrupt$/)]);

  // One damaged file is already there, and this loop adds 127, which makes 128 and reaches the
  // limit.
  for (let count = 1; count < 128; count += 1) fs.writeFileSync(at('.corrupt', `${count}`), '');
  fs.writeFileSync(file, 'damaged');
  await expect(save()).rejects.toMatchObject({ code: 'asset_local_publish_quarantine_backpressure' });
  // The limit is checked before the rename and the write, so a refused save leaves even the
  // damaged file in place.
  expect(fs.readFileSync(file, 'utf8')).toBe('damaged');
});

it('measures an image after applying its EXIF orientation, and lets the window measure unreadable ones', async () => {
  // Orientation 6 means that the image is shown turned by 90 degrees, so its width and height
  // swap. The stored pixels are 40 by 20, and the expected size is 20 by 40.
  const turned = await plainPicture().withMetadata({ orientation: 6 }).jpeg().toBuffer();
  // `returnResult` is false, so a data URL in the result can only come from the failed
  // measurement.
  const measured = { includeImageDimensions: true, returnResult: false };
  expect(await saveAsset({ sourceBytes: turned, mimeType: 'image/jpeg', ...measured })).toMatchObject({
    width: 20,
    height: 40,
  });
  // The first two letters satisfy the signature check for a bitmap, but the rest is no image, so
  // the library fails and the window gets the data URL.
  const bitmap = Buffer.from('BM, as only a window reads it');
  expect(await saveAsset({ sourceBytes: bitmap, mimeType: 'image/bmp', ...measured })).toMatchObject({
    dataUrl: `data:image/bmp;base64,${bitmap.toString('base64')}`,
  });
});

it('returns the stored form of an imported image', async () => {
  const gif = await plainPicture().gif().toBuffer();
  const saved = await saveAsset({
    base64Data: gif.toString('base64'),
    mimeType: 'image/gif',
    storageFormatRole: 'import',
    returnResult: true,
  });
  expect(saved).toMatchObject({
    mimeType: 'image/png',
    dataUrl: expect.stringMatching(/^data:image\/png;base64,iVBOR/),
  });
  // The extension and the hash both belong to the converted image, and no GIF is left beside it.
  expect(fs.readdirSync(at())).toEqual([`${saved.assetId}.png`]);
  // The same GIF is prepared with and without the import role. Only the converted one offers a
  // `dataUrl`, because the caller already has the bytes of an unchanged image.
  const [converted, kept] = await Promise.all(
    ['import', null].map((storageFormatRole) =>
      prepareAssetLocally({ sourceBytes: gif, mimeType: 'image/gif', storageFormatRole }),
    ),
  );
  expect([converted?.dataUrl, kept?.dataUrl]).toEqual([saved.dataUrl, undefined]);
});

describe('refuses', () => {
  const text = Buffer.from('text');
  // Each row replaces one part of options that would otherwise be accepted, so the expected code
  // can come only from that change. In the row with `x/../../../y`, the joined path ends up as `y`
  // directly in the user data folder, whose parent is not the asset folder. The last row is one
  // byte over the limit of 20 MiB.
  it.each<[string, Partial<PrepareLocalAssetOptions>, string]>([
    ["bytes that don't match their type", { sourceBytes: text }, 'image_storage_magic_mismatch'],
    ['a text instead of bytes', { sourceBytes: 'text' as never }, 'asset_local_prepare_source_bytes_invalid'],
    ['a dot before the extension', { sourceFileExt: '.png' }, 'asset_local_prepare_file_ext_invalid'],
    ['an extension of another type', { sourceFileExt: 'jpg' }, 'asset_local_prepare_file_ext_invalid'],
    ['an extension that leads elsewhere', { sourceFileExt: 'x/../../../y' }, 'asset_local_publish_parent_unsafe'],
    ['an account that is not signed in', { expectedUserId: 'somebody' }, 'asset_write_account_changed'],
    [
      'more than the maximum size of a file',
      { base64Data: Buffer.alloc(20 * 1024 * 1024 + 1).toString('base64') },
      'asset_upload_single_file_limit_exceeded',
    ],
  ])('%s', async (_case, change, code) => {
    const options = { base64Data: text.toString('base64'), mimeType: 'image/png', ...change };
    await expect(prepareAssetLocally(options)).rejects.toMatchObject({ code });
    // Most refusals happen before the asset folder is created, so it may not exist.
    const names = fs.existsSync(at()) ? fs.readdirSync(at()) : [];
    expect(names).toEqual([]);
    // Also looks one level higher, where the extension with `..` would have put its file.
    expect(fs.readdirSync(folder).filter((name) => name !== 'assets')).toEqual([]);
  });
});

it('deletes temporary files of a crash, but none that are being written', async () => {
  fs.mkdirSync(at(), { recursive: true });
  for (const name of ['.old.tmp', '.new.tmp']) fs.writeFileSync(at(name), '');
  // Sets the file's time to 1970, so it looks like the remains of a crash. The other file keeps
  // the current time, as if a save were still writing it.
  fs.utimesSync(at('.old.tmp'), 0, 0);
  await saveAsset({ base64Data: 'AQID', mimeType: 'image/png' });
  // The save does not promise that the cleanup has finished when it returns, so the test waits for
  // it.
  await vi.waitFor(() => expect(fs.existsSync(at('.old.tmp'))).toBe(false));
  expect(fs.existsSync(at('.new.tmp'))).toBe(true);
});

it('finds an asset by its id alone', async () => {
  const { assetId } = await saveAsset({ base64Data: 'AQID', mimeType: 'video/mp4' });
  fs.writeFileSync(at('.staging.png.tmp'), '');
  expect(await findAssetFile(at(), assetId)).toBe(at(`${assetId}.mp4`));
  // The search must not depend on a list of known extensions, so an unusual one is found too.
  fs.renameSync(at(`${assetId}.mp4`), at(`${assetId}.odd`));
  expect(await findAssetFile(at(), assetId)).toBe(at(`${assetId}.odd`));
  // None of these may find a file: empty values, the start of a temporary file's name, a path that
  // leads back to the real file, and a well-formed hash that is not stored.
  for (const id of ['', null, '.staging', `../images/${assetId}`, 'b'.repeat(64)]) {
    expect(await findAssetFile(at(), id)).toBeNull();
  }
});

it('searches the folder once for many missing assets', async () => {
  fs.mkdirSync(at(), { recursive: true });
  const listing = vi.spyOn(fs.promises, 'readdir');
  // The ids have the right form, so each lookup really has to find out whether a file exists.
  for (const id of ['a', 'b', 'c']) expect(await findAssetFile(at(), id.repeat(64))).toBeNull();
  expect(listing).toHaveBeenCalledTimes(1);
  // Restores the real function, because the spy is on an object that later tests share.
  listing.mockRestore();
});

// A fraction is rounded down, a text that is not a number gives the default, and a negative number
// becomes 0, which turns the check off. An unknown value for the switch leaves the guard on.
it.each([
  [{ TARVEXBRD_ASSET_UPLOAD_MAX_BYTES: '100.9' }, { limitBytes: 100 }],
  [{ SORN_ASSET_UPLOAD_MAX_BYTES: '5000' }, { limitBytes: 5000 }],
  [{ TARVEXBRD_ASSET_UPLOAD_MAX_BYTES: 'many' }, { limitBytes: 20_971_520 }],
  [{ TARVEXBRD_ASSET_UPLOAD_MAX_BYTES: '-5' }, { reason: 'asset_upload_guard_disabled' }],
  [{ TARVEXBRD_ASSET_UPLOAD_GUARD_ENABLED: 'OFF' }, { reason: 'asset_upload_guard_disabled' }],
  [{ TARVEXBRD_ASSET_UPLOAD_GUARD_ENABLED: 'perhaps' }, { limitBytes: 20_971_520 }],
])('reads the size limit for one file from %j', (env, expected) => {
  // In the first row the size equals the limit of 100 and is still accepted, since only larger
  // files are refused.
  expect(assertAssetSaveSizeAllowed({ sizeBytes: 100, env })).toMatchObject({ ok: true, ...expected });
  expect(assertAssetSaveSizeAllowed({ sizeBytes: 1e9, skipSingleFileLimit: true, env })).toMatchObject({
    reason: 'asset_upload_single_file_limit_skipped',
  });
});
