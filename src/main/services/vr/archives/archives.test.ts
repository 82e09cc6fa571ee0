import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { describe, expect, it, vi } from 'vitest';
import type { ChannelEvent } from '../../../../desktop/contract.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { type ZipStreamEntry, zipStream } from '../../storage/zipStream.ts';
import { runVrAccountOperation } from '../account/vrAccountScope.ts';
import { vrAssetDir, vrAssetRoot, vrProjectRoot, vrRootDir } from '../account/vrPaths.ts';
import { importPanorama } from '../assets/vrMediaImport.ts';
import type { DialogHost } from '../exports/exportDestination.ts';
import type { ExportTask } from '../exports/exportTask.ts';
import { createVrExportZipService } from '../exports/vrExportZipService.ts';
import { createVrBuilderCoordinator } from '../projects/vrBuilderCoordinator.ts';
import { panorama, setUpVrAccount, signIn, USERS } from '../testVrAccount.ts';
import { createVrProjectArchiveService } from './vrProjectArchiveService.ts';

const account = setUpVrAccount();
/** Returns a path in one of the user's folders. */
const at = (...names: string[]) => join(account.userData, 'Documents', ...names);
const event = { sender: {} } as ChannelEvent;
const dialogs = { save: vi.fn(), open: vi.fn() };
const host = {
  dialogs,
  windows: { fromPage: () => null },
  application: { folder: () => '/home/ann/Documents' },
} as unknown as DialogHost;
const task: ExportTask = { signal: new AbortController().signal, begin: () => {}, advance: () => {} };
const archives = createVrProjectArchiveService(host);
const store = createVrBuilderCoordinator({ scheduleUnreferencedVrAssetsExclusive: async () => {} });

/** Creates and saves a tour with one scene. */
async function makeTour(title = 'Loft'): Promise<VrProject> {
  mkdirSync(at(), { recursive: true });
  const { project } = await store.createProject({ title, persist: true });
  const fileBytesOrPath = await panorama(64, 32).png().toBuffer();
  const { scene } = await importPanorama({ projectId: project.id, fileBytesOrPath });
  return (await store.saveConfig({ ...project, scenes: { [String(scene.id)]: scene } })).project;
}

function backUp(project: VrProject, name = 'tour.vrproj', running = task) {
  dialogs.save.mockResolvedValueOnce(at(name));
  return archives.exportVrproj(event, { projectId: project.id }, running);
}

function restore(name = 'tour.vrproj') {
  dialogs.open.mockResolvedValueOnce([at(name)]);
  return archives.importVrproj(event, task);
}

const contentOf = ({ id, createdAt, updatedAt, ...content }: VrProject) =>
  JSON.stringify(content).replace(/vr_asset_[\w-]+/g, 'asset');

describe('a backup', () => {
  it('restores an identical tour with its own files', () =>
    runVrAccountOperation(async () => {
      const tour = await makeTour();
      const bound = { organizationId: 'org', projectId: 'p', revision: 1, assetIds: {}, sessionId: 'PRIVATE' };
      await backUp(await store.saveConfig({ ...tour, teamSource: bound }).then(({ project }) => project));
      expect(readFileSync(at('tour.vrproj'), 'latin1')).not.toContain('PRIVATE');
      const restored = await restore();
      if ('canceled' in restored) throw new Error('canceled');
      expect(contentOf(restored.project)).toBe(contentOf(tour));
      expect(restored.projectId).not.toBe(tour.id);
      const [before, after] = [tour, restored.project].map(
        (project) => Object.values(project.scenes)[0]?.image.assetId ?? '',
      );
      expect(after).not.toBe(before);
      expect(readdirSync(vrAssetDir(after))).toEqual(readdirSync(vrAssetDir(before)));
      expect(readdirSync(at())).toEqual(['tour.vrproj']);
    }));

  it('keeps the existing file when it fails, and leaves no other files', () =>
    runVrAccountOperation(async () => {
      const tour = await makeTour();
      writeFileSync(at('tour.vrproj'), 'earlier');
      const assetId = Object.values(tour.scenes)[0]?.image.assetId ?? '';
      const [name = ''] = readdirSync(vrAssetDir(assetId));
      const whole = readFileSync(join(vrAssetDir(assetId), name));
      writeFileSync(
        join(vrAssetDir(assetId), name),
        whole.map((byte, index) => (index === 40 ? byte ^ 1 : byte)),
      );
      await expect(backUp(tour)).rejects.toThrow('vrproj_export_asset_integrity_mismatch');
      rmSync(vrAssetDir(assetId), { recursive: true });
      await expect(backUp(tour)).rejects.toThrow(`vrproj_asset_missing:${assetId}`);
      expect(readdirSync(at())).toEqual(['tour.vrproj']);
      expect(readFileSync(at('tour.vrproj'), 'utf8')).toBe('earlier');
    }));

  it('replaces only the file that was confirmed in the dialog', () =>
    runVrAccountOperation(async () => {
      const tour = await makeTour();
      writeFileSync(at('tour.vrproj'), 'other');
      await expect(backUp(tour, 'tour')).rejects.toThrow('vr_export_destination_exists');
      const edited = { ...task, begin: () => writeFileSync(at('tour.vrproj'), 'edited meanwhile') };
      await expect(backUp(tour, 'tour.vrproj', edited)).rejects.toThrow('vr_export_destination_changed');
      const { atime, mtime } = statSync(at('tour.vrproj'));
      const restored = {
        ...task,
        begin() {
          writeFileSync(at('tour.vrproj'), 'EDITED MEANWHILE');
          utimesSync(at('tour.vrproj'), atime, mtime);
        },
      };
      await expect(backUp(tour, 'tour.vrproj', restored)).rejects.toThrow('vr_export_destination_changed');
      const appeared = { ...task, begin: () => writeFileSync(at('new.vrproj'), 'somebody else') };
      await expect(backUp(tour, 'new.vrproj', appeared)).rejects.toThrow('vr_export_destination_exists');
      expect(readdirSync(at()).map((name) => readFileSync(at(name), 'utf8'))).toEqual([
        'somebody else',
        'EDITED MEANWHILE',
      ]);
      const onlyAttributes = { ...task, begin: () => chmodSync(at('tour.vrproj'), 0o600) };
      await backUp(tour, 'tour.vrproj', onlyAttributes);
      expect(readFileSync(at('tour.vrproj'), 'latin1')).toMatch(/^PK/);
    }));

  it('stops when another account signs in, and is cleaned up when its own account returns', async () => {
    const tour = await runVrAccountOperation(() => makeTour());
    const switched = { ...task, advance: () => signIn(USERS[1]) };
    await expect(runVrAccountOperation(() => backUp(tour, 'tour.vrproj', switched))).rejects.toThrow(
      'vr_account_changed',
    );
    expect(readdirSync(at())).toEqual([expect.stringMatching(/^\.tour\.vrproj\..*\.tmp$/)]);
    signIn();
    await runVrAccountOperation(() => backUp(tour));
    expect(readdirSync(at())).toEqual(['tour.vrproj']);
  });
});

describe('a restore', () => {
  const ID = 'vr_asset_a';
  const content = Buffer.from('panorama');
  const sha256 = createHash('sha256').update(content).digest('hex');
  const configOf = (image: object) => ({ id: 'vr_project_x', title: 'X', scenes: { s: { image } } });
  const asset = { assetId: ID, sha256, bytes: content.length };
  const entry = (name: string, bytes: string | Uint8Array, more: Partial<ZipStreamEntry> = {}): ZipStreamEntry => ({
    name,
    async *read() {
      yield Buffer.from(bytes);
    },
    ...more,
  });
  const config = entry('config.json', JSON.stringify(configOf(asset)));
  const file = entry(`assets/${ID}/original.jpg`, content);
  const zip = (...entries: ZipStreamEntry[]) => buffer(zipStream(entries));
  /** Changes bytes in the directory record of the last entry. */
  const patched = async (bytes: Promise<Buffer>, offset: number, ...values: number[]) => {
    const archive = await bytes;
    archive.set(values, archive.lastIndexOf(Buffer.from('PK\x01\x02')) + offset);
    return archive;
  };

  it.each<[string, () => Promise<Uint8Array>, string]>([
    ['no archive', async () => Buffer.from('not a zip'), 'vrproj_invalid_zip'],
    ['an empty file', async () => Buffer.alloc(0), 'vrproj_archive_file_unsafe'],
    ['no tour', () => zip(file), 'vrproj_config_missing'],
    ['a tour that is no JSON', () => zip(entry('config.json', '{'), file), 'vrproj_config_invalid'],
    ['a tour without id', () => zip(entry('config.json', '{"a":1}')), 'vrproj_config_project_id_missing'],
    ['a missing file', () => zip(config), `vrproj_asset_missing:${ID}`],
    [
      'two files of one asset',
      () => zip(config, file, entry(`assets/${ID}/original.png`, 'x')),
      `vrproj_asset_duplicate:${ID}`,
    ],
    ['a duplicated file', () => zip(config, file, file), `vrproj_duplicate_entry:${file.name}`],
    ['a foreign file', () => zip(config, file, entry('readme.txt', 'x')), 'vrproj_unexpected_entry:readme.txt'],
    [
      'a file that no tour shows',
      () => zip(config, file, entry('assets/x/original.jpg', 'x')),
      'vrproj_unexpected_asset_entry:assets/x/original.jpg',
    ],
    ['an empty asset', () => zip(config, entry(file.name, '')), 'vrproj_archive_entry_size_unsafe'],
    ['a path that leads out', () => zip(config, file, entry('assets/../../x', 'x')), 'vrproj_invalid_zip'],
    [
      'a bomb',
      () => zip(config, entry(file.name, Buffer.alloc(1e6), { deflate: { level: 9 } })),
      'vrproj_archive_compression_ratio_unsafe',
    ],
    [
      'too many entries',
      () => zip(...Array.from({ length: 2049 }, (_, index) => entry(`assets/${index}`, 'x'))),
      'vrproj_archive_entry_limit_exceeded',
    ],
    ['a link', () => patched(zip(config, file), 38, 0, 0, 0xff, 0xa1), 'vrproj_archive_symlink_rejected'],
    [
      'an encrypted file',
      () => patched(zip(config, { ...file, deflate: {} }), 8, 9),
      'vrproj_archive_encrypted_rejected',
    ],
    ['an unknown compression', () => patched(zip(config, file), 10, 12), 'vrproj_archive_compression_unsupported'],
    ['a wrong checksum', () => patched(zip(config, file), 16, 1), 'vrproj_archive_crc_mismatch'],
    ['a changed panorama', () => zip(config, entry(file.name, 'panoramb')), 'vrproj_asset_hash_mismatch'],
    ['a shortened panorama', () => zip(config, entry(file.name, 'pano')), 'vrproj_asset_size_mismatch'],
    [
      'a tour that contradicts itself',
      () =>
        zip(entry('config.json', JSON.stringify(configOf({ ...asset, thumbnail: { assetId: ID, bytes: 9 } }))), file),
      `vrproj_asset_integrity_conflict:${ID}`,
    ],
    [
      'an asset id that leads elsewhere',
      () => zip(entry('config.json', JSON.stringify(configOf({ assetId: 'x' }))), entry('assets/x/original.jpg', 'x')),
      'asset_id_invalid',
    ],
  ])('refuses %s and leaves no files behind', (_case, make, code) =>
    runVrAccountOperation(async () => {
      await makeTour();
      const before = [readdirSync(vrProjectRoot()), readdirSync(vrAssetRoot())];
      writeFileSync(at('tour.vrproj'), await make());
      await expect(restore()).rejects.toThrow(code);
      expect([readdirSync(vrProjectRoot()), readdirSync(vrAssetRoot())]).toEqual(before);
      expect(readdirSync(join(vrRootDir(), 'vr-project-archive-jobs'))).toEqual([]);
    }),
  );

  it('accepts a valid archive of another program, also through a link', () =>
    runVrAccountOperation(async () => {
      await makeTour();
      writeFileSync(at('tour.zip'), await zip(entry(`assets/${ID}/original.JPG`, content, { deflate: {} }), config));
      const restored = await restore('tour.zip');
      expect(restored).toMatchObject({ assetCount: 1, project: { title: 'X', status: 'draft' } });
      symlinkSync(at('tour.zip'), at('link.zip'));
      expect(await restore('link.zip')).toMatchObject({ assetCount: 1 });
    }));
});

describe('an offline export', () => {
  it('is refused while another one uses the same tour or destination', () =>
    runVrAccountOperation(async () => {
      const [one, other] = [await makeTour('One'), await makeTour('Other')];
      mkdirSync(at('viewer', 'assets'), { recursive: true });
      writeFileSync(at('viewer', 'index.html'), '<script type="module" src="./assets/viewer.js"></script>');
      writeFileSync(at('viewer', 'assets', 'viewer.js'), 'start()');
      const { exportZip } = createVrExportZipService(host, at('viewer'));
      dialogs.save.mockResolvedValue(at('tour.zip'));
      let second: Promise<unknown> = Promise.resolve();
      let third: Promise<unknown> = Promise.resolve();
      const busy = {
        ...task,
        begin() {
          second = exportZip(event, one.id, task).catch((error) => error.message);
          third = exportZip(event, other.id, task).catch((error) => error.message);
        },
        advance: () => {},
      };
      expect(await exportZip(event, one.id, busy)).toMatchObject({ viewerEntryCount: 2, assetEntryCount: 2 });
      expect([await second, await third]).toEqual(['vr_export_already_running', 'vr_export_destination_busy']);
      expect(existsSync(at('tour.zip'))).toBe(true);
      const missing = createVrExportZipService(host, at('nowhere'));
      await expect(missing.exportZip(event, one.id, task)).rejects.toThrow('vr_export_viewer_bundle_missing');
    }));
});
