/*
 * Runs the media and panorama imports against a test account and checks both the returned records
 * and the bytes that end up in storage. Calls go through runVrAccountOperation, because the
 * imports need an account context. Files on disk have to be registered with rememberChosenFiles
 * before an import accepts their path. Pictures are generated on the spot, so the expected sizes
 * follow from the numbers in each test.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { createEmptyVrProject, normalizeVrProject } from '../../../../shared/vr/project.ts';
import { rememberChosenFiles } from '../../file/localFileAccess.ts';
import { runVrAccountOperation } from '../account/vrAccountScope.ts';
import { createVrBuilderCoordinator } from '../projects/vrBuilderCoordinator.ts';
import { panorama, setUpVrAccount } from '../testVrAccount.ts';
import { getAssetFileUrl, importInfoMedia, importPanorama } from './vrMediaImport.ts';

const MEBIBYTE = 1024 * 1024;

const account = setUpVrAccount();
const projectId = 'vr_project_1';
const importMedia = (request: object) => runVrAccountOperation(() => importInfoMedia({ projectId, ...request }));

it('scales a plan down and applies its EXIF orientation', async () => {
  // Orientation 6 means a quarter turn, so the 2000 x 3000 pixels count as 3000 x 2000. Fitting
  // that into 1500 halves both edges to 1500 x 1000.
  const bytes = await panorama(2000, 3000).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  // The spaces and the capital in the kind must not matter. The name ends in .png afterwards
  // because plans are stored as PNG whatever format came in.
  const answer = await importMedia({ kind: ' Floorplan ', bytes, fileName: 'Level 1.jpeg' });
  expect(answer).toMatchObject({
    asset: { fileName: 'Level 1.png', width: 1500, height: 1000, originalWidth: 3000, downscaled: true },
    floorplanResize: { resized: true, maxEdge: 1500 },
  });
  // Passes the bare id, while the next test passes an object with assetId. Both forms have to
  // work.
  const stored = await runVrAccountOperation(() => getAssetFileUrl(answer.asset.assetId));
  expect(stored).toMatchObject({ ext: '.png', mimeType: 'image/png' });
  expect(await sharp(stored.buffer).metadata()).toMatchObject({ width: 1500, height: 1000 });
});

it.each([
  ['video', 'Tour.MOV', 'mov', 'video/quicktime'],
  ['audio', 'Rain.mp3', 'mp3', 'audio/mpeg'],
])('keeps a file of the type %s unchanged', async (kind, fileName, ext, mimeType) => {
  const bytes = Buffer.from('media');
  const { asset } = await importMedia({ kind, bytes, fileName });
  expect(asset).toMatchObject({ fileName, ext, mimeType, width: null });
  const stored = await runVrAccountOperation(() => getAssetFileUrl({ assetId: asset.assetId }));
  expect(stored).toMatchObject({ mimeType, buffer: bytes });
});

// The rows also fix the order of the checks. A row without a file name gets the default name of
// its kind and so passes the type check, which lets the later size and header checks be reached.
it.each<[request: { kind: string; size?: number; [member: string]: unknown }, code: string]>([
  [{ kind: 'sound', bytes: [1] }, 'vr_info_media_kind_invalid'],
  [{ kind: 'image' }, 'vr_info_media_file_required'],
  [{ kind: 'image', bytes: [1] }, 'vr_info_image_dimensions_unavailable'],
  [{ kind: 'floorplan', bytes: [1] }, 'vr_floorplan_dimensions_unavailable'],
  [{ kind: 'floorplan', bytes: [1], fileName: 'plan.pdf' }, 'vr_floorplan_type_unsupported'],
  [{ kind: 'video', bytes: [1], fileName: 'film.avi' }, 'vr_info_video_type_unsupported'],
  [{ kind: 'video', size: 200 * MEBIBYTE + 1 }, 'vr_info_video_file_too_large'],
  [{ kind: 'floorplan', size: 50 * MEBIBYTE + 1 }, 'vr_floorplan_file_too_large'],
  [{ kind: 'audio', bytes: [1], fileName: 'song.ogg' }, 'vr_audio_type_unsupported'],
  [{ kind: 'image', filePath: 'relative.jpg' }, 'vr_external_path_invalid'],
])('refuses %j with a specific error code', async ({ size, ...request }, code) => {
  // Builds the large inputs here, one byte above the limit. Without a size this spreads undefined,
  // which adds nothing and keeps the bytes of the row.
  const bytes = size && { bytes: new Uint8Array(size) };
  await expect(importMedia({ ...request, ...bytes })).rejects.toMatchObject({ code });
});

it('reads only files that the user has selected', async () => {
  const path = join(account.userData, 'room.png');
  writeFileSync(path, await panorama(8, 4).png().toBuffer());
  const request = { kind: 'image', fileBytesOrPath: path };
  await expect(importMedia(request)).rejects.toMatchObject({ code: 'vr_external_path_not_authorized' });
  // The same request is sent before and after this call, so the selection alone makes the
  // difference.
  rememberChosenFiles(path);
  expect(await importMedia(request)).toMatchObject({ asset: { fileName: 'room.png', width: 8, height: 4 } });
});

it('reads files in a folder behind a link', async () => {
  const folder = join(account.userData, 'disk2');
  mkdirSync(folder);
  writeFileSync(join(folder, 'room.png'), await panorama(8, 4).png().toBuffer());
  // The chosen path runs through the link, while the file itself lies in disk2.
  symlinkSync(folder, join(account.userData, 'pictures'));
  const path = join(account.userData, 'pictures', 'room.png');
  rememberChosenFiles(path);
  expect(await importMedia({ kind: 'image', fileBytesOrPath: path })).toMatchObject({ asset: { width: 8 } });
});

it('refuses an empty file, with which the tour could not be exported', async () => {
  const path = join(account.userData, 'film.mp4');
  // The path itself is valid, so the refusal has to come from the size of 0 that is read from the
  // disk.
  writeFileSync(path, '');
  rememberChosenFiles(path);
  const request = { kind: 'video', fileBytesOrPath: path };
  await expect(importMedia(request)).rejects.toMatchObject({ code: 'vr_info_media_file_required' });
});

it('stores the panorama of a new scene in the option set that the tour shows', async () => {
  const store = createVrBuilderCoordinator({ scheduleUnreferencedVrAssetsExclusive: async () => {} });
  const globalOptionSets = [{ id: 'set_day', name: 'Day', role: 'group' as const }];
  const bytes = await panorama(8, 4).png().toBuffer();
  const { project, scene } = await runVrAccountOperation(async () => {
    // Save first: the import reads the stored project to find the type and the option sets for the
    // scene.
    const { project } = await store.saveConfig({ ...createEmptyVrProject('Loft'), globalOptionSets });
    return { project, ...(await importPanorama({ projectId: project.id, bytes, fileName: 'Hall.png' })) };
  });
  expect(scene).toMatchObject({ name: 'Hall', typeId: project.activeTypeId });
  // The import returns the scene without adding it to the project, so the test adds it. If the
  // image were filed under an option set unknown to the project, the normalized scene would not
  // show this asset.
  const saved = normalizeVrProject({ ...project, scenes: { hall: scene } });
  expect(saved.scenes.hall?.image.assetId).toBe(scene.image.assetId);
});
