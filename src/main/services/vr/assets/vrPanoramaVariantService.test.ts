/*
 * Checks the panorama import by its returned record and by the folders it leaves in the asset
 * root. Several tests import a source, alter the stored files or the manifest, and import the same
 * source again. They show that results are found by the content of the source, that missing parts
 * are rebuilt and that existing files are not overwritten. The remaining tests cover refused
 * inputs and a change of account during an import.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { sha256Of } from '../../../utils/contentHash.ts';
import { runVrAccountOperation } from '../account/vrAccountScope.ts';
import { authorizeVrTrustedExternalPath } from '../account/vrPathBoundary.ts';
import { vrAssetRoot } from '../account/vrPaths.ts';
import { panorama, setUpVrAccount, signIn } from '../testVrAccount.ts';
import { preparePanoramaVariantGroup } from './vrPanoramaVariantService.ts';

const account = setUpVrAccount();
/**
 * The default name has a double space, a question mark and an upper-case extension, all of which
 * must be gone from the file names in the result.
 */
const prepare = (input: Uint8Array, name = 'Living  Room?.JPEG') =>
  runVrAccountOperation(() => preparePanoramaVariantGroup(input, name));
const assetRoot = () => runVrAccountOperation(vrAssetRoot);
/**
 * The filter leaves out the folders for manifests and temporary work, which lie in the same root.
 */
const assetFolders = async () => readdirSync(await assetRoot()).filter((name) => name.startsWith('vr_asset_'));
/**
 * Takes the first manifest, which is enough because each test using it imports a single source.
 */
const manifestPath = async () => {
  const folder = join(await assetRoot(), '.panorama-groups');
  return join(folder, readdirSync(folder)[0] ?? '');
};

it('keeps the original and creates two sizes and a thumbnail of it, once', async () => {
  const source = await panorama(6000, 3000).jpeg().toBuffer();
  const image = await prepare(source);
  expect(image).toMatchObject({
    fileName: 'Living Room.high.webp',
    width: 6000,
    height: 3000,
    mimeType: 'image/webp',
    source: { fileName: 'Living Room.jpg', bytes: source.length, width: 6000 },
    variants: { high: { width: 6000 }, standard: { width: 4096, height: 2048 } },
    thumbnail: { fileName: 'Living Room.thumbnail.webp', width: 320, height: 240 },
    originalWidth: 6000,
    originalHeight: 3000,
  });
  // At 6000 pixels the high variant keeps the full width. Only the standard variant is reduced,
  // from 6000 x 3000 to 4096 x 2048.
  expect(image).not.toHaveProperty('downscaled');
  expect(readFileSync(join(await assetRoot(), image.source?.assetId ?? '', 'original.jpg'))).toEqual(source);

  const path = join(account.userData, 'again.jpg');
  writeFileSync(path, source);
  // Same content, but from a path and under another name. The assets must be found again, while
  // the file name in the answer follows the new request.
  const again = await runVrAccountOperation(async (context) =>
    preparePanoramaVariantGroup(await authorizeVrTrustedExternalPath(context, path), 'again.jpg'),
  );
  expect(again).toMatchObject({ assetId: image.assetId, source: { fileName: 'again.jpg' } });
  // Still four folders after two imports: the source, two sizes and the thumbnail.
  expect(await assetFolders()).toHaveLength(4);
  expect(readdirSync(join(await assetRoot(), '.panorama-work'))).toEqual([]);
});

it('applies the EXIF orientation, and scales down an image that is too wide', async () => {
  // Orientation 6 turns 20 x 9000 into 9000 x 20. That is far below the pixel limit, so only the
  // width exceeds the 8192 of the high variant.
  const source = await panorama(20, 9000).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  expect(await prepare(source)).toMatchObject({
    width: 8192,
    originalWidth: 9000,
    originalHeight: 20,
    downscaled: true,
  });
});

// The codes show how far each input gets. 10,240 x 5,120 is about 52.4 million pixels and already
// fails when the header is read. The shortened PNG has a good header, so it fails only during
// encoding.
it.each([
  ['nothing', async () => new Uint8Array(), 'vr_panorama_file_bytes_unsafe'],
  ['a text', async () => Buffer.from('no picture'), 'vr_panorama_type_unsupported'],
  ['a GIF', () => panorama(4, 2).gif().toBuffer(), 'vr_panorama_type_unsupported'],
  ['more than 48 megapixels', () => panorama(10_240, 5_120).png().toBuffer(), 'vr_panorama_type_unsupported'],
  [
    'a photo whose download was interrupted',
    async () => (await panorama(400, 200).png().toBuffer()).subarray(0, 100),
    'vr_panorama_damaged',
  ],
  ['a single pixel', () => panorama(1, 1).png().toBuffer(), 'vr_panorama_dimensions_unavailable'],
])('refuses %s', async (_case, make, code) => {
  await expect(prepare(await make())).rejects.toMatchObject({ code });
  // Holds for the damaged photo too, although its temporary folder had already been created.
  expect(await assetFolders()).toEqual([]);
});

it('imports a panorama again after some of its files were deleted and the encoder has changed', async () => {
  const source = await panorama(64, 32).png().toBuffer();
  const image = await prepare(source);
  // Stands for the output of an older encoder: a valid picture with other bytes than the import
  // would create now.
  const older = await sharp(source).webp({ quality: 10 }).toBuffer();
  writeFileSync(join(await assetRoot(), image.assetId ?? '', 'original.webp'), older);
  const stored = JSON.parse(readFileSync(await manifestPath(), 'utf8'));
  // The manifest must match the replaced file in size and hash. Otherwise the file would count as
  // unknown, and the import would end in a conflict.
  Object.assign(stored.image.variants.high, { bytes: older.length, sha256: await sha256Of(older) });
  writeFileSync(await manifestPath(), JSON.stringify(stored));
  // With one part missing the group is incomplete, so the import has to build the thumbnail and
  // still keep the older high variant.
  rmSync(join(await assetRoot(), image.thumbnail?.assetId ?? ''), { recursive: true });

  expect(await prepare(source)).toMatchObject({ assetId: image.assetId, bytes: older.length });
  expect(await assetFolders()).toHaveLength(4);
});

it('imports a panorama again after its files were deleted and its record was damaged', async () => {
  const source = await panorama(64, 32).png().toBuffer();
  const image = await prepare(source);
  writeFileSync(await manifestPath(), 'damaged');
  for (const name of await assetFolders()) rmSync(join(await assetRoot(), name), { recursive: true });
  // Equality includes the asset ids, so tours that refer to the deleted files find them again.
  expect(await prepare(source)).toEqual(image);
});

it('never replaces a file that it did not create', async () => {
  const source = await panorama(64, 32).png().toBuffer();
  const image = await prepare(source);
  const high = join(await assetRoot(), image.assetId ?? '', 'original.webp');
  // The size no longer matches the manifest, so the import encodes the variant again and meets the
  // occupied folder.
  writeFileSync(high, 'foreign');
  await expect(prepare(source)).rejects.toMatchObject({ code: 'vr_panorama_variant_asset_conflict' });
  expect(readFileSync(high, 'utf8')).toBe('foreign');
});

it('stops an import when its account signs in again', async () => {
  const importing = prepare(await panorama(4000, 2000).png().toBuffer());
  // The import has been started but not awaited, so the new sign-in happens while it is running.
  signIn();
  await expect(importing).rejects.toMatchObject({ code: 'vr_account_changed' });
  // The failed import must not block the queue for the next one.
  expect(await prepare(await panorama(64, 32).png().toBuffer())).toMatchObject({ width: 64 });
});
