/*
 * Exercises the tour store together with the deletion of unused assets, on real files in the
 * folders of a signed-in test account. Tests build tours with tourOf, alter the stored files or
 * move the clock, then call the store or collect and look at the result and at what is left on
 * disk. Store calls and path lookups go through run, which supplies the account they belong to.
 * The store and collect share one collector: saving or deleting a tour schedules assets, and a
 * later collect deletes them. The pinned list and the faked clock are shared by all tests and set
 * anew before each.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createEmptyVrProject } from '../../../../shared/vr/project.ts';
import { createVrScene } from '../../../../shared/vr/scenes.ts';
import { runVrAccountOperation } from '../account/vrAccountScope.ts';
import { vrAssetOriginalWithExtension, vrAssetRoot, vrConfigPath } from '../account/vrPaths.ts';
import { enqueueVrProjectMutation } from '../account/vrProjectMutationQueue.ts';
import { createVrLocalAssetGc } from '../assets/vrLocalAssetGcService.ts';
import { setUpVrAccount, signIn, USERS } from '../testVrAccount.ts';
import { createVrBuilderCoordinator } from './vrBuilderCoordinator.ts';

/**
 * The deletion tests depend on this being the exact waiting time between an asset becoming unused
 * and its removal.
 */
const DAY_MS = 24 * 60 * 60 * 1000;

setUpVrAccount();
/**
 * The collector's callback returns this very array, so tests must change it in place.
 */
const pinned: string[] = [];
const gc = createVrLocalAssetGc({ listPinnedAssetIds: async () => pinned });
const store = createVrBuilderCoordinator(gc);
const run = runVrAccountOperation;
/**
 * Enters the same mutation queue as the store's writes, as a start of the app would have to while
 * tours are being saved.
 */
const collect = () => run(() => enqueueVrProjectMutation(gc.runStartupVrLocalAssetGcExclusive));

beforeEach(() => {
  pinned.length = 0;
  // Only Date is faked. Real timers keep working for file operations, while the date stands still
  // until a test moves it, so waiting times can be checked to the millisecond.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
});

/** Creates and saves a tour with one scene for each asset. */
async function tourOf(title: string, ...assetIds: string[]): Promise<VrProject> {
  const project = createEmptyVrProject(title);
  for (const assetId of assetIds) {
    const path = await run(() => vrAssetOriginalWithExtension(assetId, 'jpg'));
    mkdirSync(dirname(path), { recursive: true });
    // The content is the id itself, so the file size equals the `bytes` recorded in the scene
    // below: 10 for 'vr_asset_a'. Importing compares the two.
    writeFileSync(path, assetId);
    const scene = createVrScene({
      name: assetId,
      image: { assetId, bytes: assetId.length },
      typeId: project.activeTypeId,
    });
    project.scenes[scene.id ?? ''] = scene;
  }
  // Returns the project as it was saved, not the one built above, so tests can compare it with
  // what they load later.
  return (await run(() => store.saveConfig(project))).project;
}

/**
 * Sorted, because the order of directory entries is not guaranteed.
 */
const assets = async () => readdirSync(await run(vrAssetRoot)).sort();
/**
 * Left unsorted, because the order of the list is itself under test.
 */
const titles = async () => (await run(store.listProjects)).projects.map(({ title }) => title);

describe('tours', () => {
  it('belong to one account', async () => {
    const { id } = await tourOf('Loft');
    signIn(USERS[1]);
    expect(await titles()).toEqual([]);
    // For the second account the file is simply missing. It reads as an empty object, which has no
    // id, and that leads to this code.
    await expect(run(() => store.loadProject(id))).rejects.toMatchObject({ code: 'vr_project_not_found' });
  });

  it('are listed newest first, without those whose first save was interrupted', async () => {
    await tourOf('Older');
    // The list is ordered by the time of the last save. With a clock that stands still, both tours
    // would otherwise have the same time.
    vi.setSystemTime(Date.now() + 1000);
    await tourOf('Newer', 'vr_asset_a');
    // Imitates a crash during the first save: the folder holds nothing but the temporary file with
    // half of its JSON.
    const staging = `${await run(() => vrConfigPath('vr_project_crashed'))}.save-tmp`;
    mkdirSync(dirname(staging), { recursive: true });
    writeFileSync(staging, '{"id": "vr_pro');
    expect(await titles()).toEqual(['Newer', 'Older']);
    // The collector must treat such a folder as no tour. If it counted as unreadable, it would
    // block every deletion.
    expect(await collect()).toMatchObject({ failures: [] });
  });

  it('are listed although another entry is a link, a file or can not be read', async () => {
    const loft = await run(() => vrConfigPath('vr_project_loft'));
    await tourOf('Loft');
    // The config file lies two levels below the root, in the folder of its tour.
    const root = dirname(dirname(loft));
    // A directory entry for a link does not count as a directory, even if its target is one, so
    // the list never follows it.
    symlinkSync('/', join(root, 'vr_project_link'));
    writeFileSync(join(root, 'vr_project_file'), '');
    mkdirSync(join(root, 'vr_project_odd'));
    // This folder is a real one with a valid name, so it passes the filter and is dropped only
    // when its config is read.
    symlinkSync('/etc/hostname', join(root, 'vr_project_odd', 'config.json'));
    expect(await titles()).toEqual(['Loft']);
  });

  it('keep the binding to their cloud copy, whatever a window sends', async () => {
    const personalSource = { userId: USERS[0], revision: 3, assetIds: {}, assetHashes: {}, savedContentHash: 'a' };
    const project = await tourOf('Loft');
    // Written straight to the file, because saveConfig discards a binding that arrives with the
    // incoming project.
    writeFileSync(await run(() => vrConfigPath(project.id)), JSON.stringify({ ...project, personalSource }));
    // Stands for a window that was opened before the last upload: it still has revision 1 while
    // the file has 3.
    const outdated = { ...project, personalSource: { ...personalSource, revision: 1 } };
    const other = await tourOf('Other');
    expect((await run(() => store.saveConfig(outdated))).project.personalSource?.revision).toBe(3);
    // The import writes its target the same way as a save, so the stored revision must win here
    // too.
    const merged = await run(() => store.importProjectAsType({ project: outdated, sourceProjectId: other.id }));
    expect(merged.project.personalSource?.revision).toBe(3);
    const copy = await run(() => store.duplicateProject(project.id));
    expect(copy.project).not.toHaveProperty('personalSource');
  });

  it('are copied with a new title and unpublished, and share their files', async () => {
    const project = await tourOf('Loft', 'vr_asset_a');
    await run(() => store.saveConfig({ ...project, status: 'published', publishUrl: 'https://a.example' }));
    const { project: copy, assetCount } = await run(() => store.duplicateProject(project.id));
    expect(copy).toMatchObject({ title: 'Loft (복사본)', status: 'draft', publishUrl: null, scenes: project.scenes });
    // The new title also becomes the name of the tour's only type.
    expect(copy.types.map(({ name }) => name)).toEqual([copy.title]);
    expect(assetCount).toBe(1);
    // The copy refers to the same asset id, so there is still one asset folder.
    expect(await assets()).toEqual(['vr_asset_a']);
  });
});

describe('importing another tour as a type', () => {
  it('creates new ids, and keeps its links and its start scene', async () => {
    const source = await tourOf('Type B', 'vr_asset_a', 'vr_asset_b');
    const [first, second] = Object.keys(source.scenes);
    // One link leads to a scene of the source and one to a scene that does not exist. After the
    // import, the first must point to the new id of its scene and the second must be null.
    Object.assign(source.scenes[first!]!, { linkHotspots: [{ target: second }, { target: 'elsewhere' }] });
    Object.assign(source.types[0]!, { startSceneId: second });
    await run(() => store.saveConfig(source));
    const target = await tourOf('Type A', 'vr_asset_c');
    const merged = await run(() => store.importProjectAsType({ project: target, sourceProjectId: source.id }));

    const type = merged.project.types[1]!;
    expect(type).toMatchObject({ id: merged.typeId, name: 'Type B' });
    // The target's own scene comes first and is skipped. The imported scenes follow in the order
    // of the source.
    const [, b, c] = Object.entries(merged.project.scenes);
    expect([b![1].name, c![1].name, type.startSceneId]).toEqual(['vr_asset_a', 'vr_asset_b', c![0]]);
    expect(b![1].linkHotspots.map(({ target }) => target)).toEqual([c![0], null]);
    expect(Object.keys(source.scenes)).not.toContain(b![0]);
    expect(merged.project.sceneOrder).toEqual(Object.keys(merged.project.scenes));
    // A second import of the same tour finds the name 'Type B' taken and gets a number.
    const again = await run(() => store.importProjectAsType({ project: merged.project, sourceProjectId: source.id }));
    expect(again.project.types.map(({ name }) => name)).toEqual(['Type A', 'Type B', 'Type B 2']);
  });

  // In each case, `target` and `source` name the option sets of both tours, `images` lists the
  // asset expected under each set, and `shown` is the panorama seen first. In the fourth case,
  // 'day' is the source's first set and joins the base set 'oak', 'evening' finds its namesake,
  // and 'winter' finds no room. In the last one, the source has an 'oak' of its own, so 'day' may
  // not join the base set and is skipped.
  it.each([
    [
      'uses the option sets with the same names, in whatever order',
      {
        target: ['oak', 'walnut'],
        source: ['walnut', 'oak'],
        images: { oak: 'vr_asset_oak', walnut: 'vr_asset_walnut' },
        shown: 'vr_asset_walnut',
        skipped: [],
      },
    ],
    [
      'creates an option set that the tour lacks',
      {
        target: ['oak'],
        source: ['oak', 'walnut'],
        images: { oak: 'vr_asset_oak', walnut: 'vr_asset_walnut' },
        shown: 'vr_asset_oak',
        skipped: [],
      },
    ],
    [
      'joins the base sets, although their names differ',
      {
        target: ['basic'],
        source: ['white'],
        images: { basic: 'vr_asset_white' },
        shown: 'vr_asset_white',
        skipped: [],
      },
    ],
    [
      'reports the option sets that do not fit',
      {
        target: ['oak', 'evening', 'empty'],
        source: ['day', 'evening', 'winter'],
        images: { oak: 'vr_asset_day', evening: 'vr_asset_evening' },
        shown: 'vr_asset_day',
        skipped: ['winter'],
      },
    ],
    [
      'never replaces a panorama with one of an option set that does not fit',
      {
        target: ['oak', 'evening', 'empty'],
        source: ['day', 'oak'],
        images: { oak: 'vr_asset_oak' },
        shown: 'vr_asset_oak',
        skipped: ['day'],
      },
    ],
  ])('%s', async (_, { target, source, images, shown, skipped }) => {
    // The ids differ between the tours, such as target_0 and source_0, so sets can be matched by
    // name only.
    const sets = (names: string[], ids: string) => names.map((name, index) => ({ id: `${ids}_${index}`, name }));
    const added = await tourOf('B', ...source.map((name) => `vr_asset_${name}`));
    const [scene] = Object.values(added.scenes);
    // Gives each option set a panorama of its own: for ['walnut', 'oak'], source_0 shows
    // vr_asset_walnut and source_1 shows vr_asset_oak.
    const photos = source.map((name, index) => [`source_${index}`, { assetId: `vr_asset_${name}` }]);
    const scenes = { vr_scene_kitchen: { ...scene, images: Object.fromEntries(photos) } };
    await run(() => store.saveConfig({ ...added, scenes, globalOptionSets: sets(source, 'source') }));
    // The option sets of the target are not saved first. The import takes the target from its
    // argument and only the source from disk.
    const project = { ...(await tourOf('A', 'vr_asset_a')), globalOptionSets: sets(target, 'target') };

    const merged = await run(() => store.importProjectAsType({ project, sourceProjectId: added.id }));
    const kitchen = Object.values(merged.project.scenes).at(-1);
    // Added sets get new random ids, so the results are compared by name.
    const nameOf = (setId: string) => merged.project.globalOptionSets.find(({ id }) => id === setId)?.name;
    const found = Object.entries(kitchen?.images ?? {}).map(([setId, { assetId }]) => [nameOf(setId), assetId]);
    expect(Object.fromEntries(found)).toEqual(images);
    expect(kitchen?.image.assetId).toBe(shown);
    expect(merged.skippedSets.map(({ name }) => name)).toEqual(skipped);
  });

  it('adds each type of the other tour with its own scenes, plans and start scene', async () => {
    const source = await tourOf('Both', 'vr_asset_a', 'vr_asset_b', 'vr_asset_c');
    const [a, b, c] = Object.keys(source.scenes) as [string, string, string];
    // No scene or plan uses the type 'empty', so the import must leave it out. 'one' has no start
    // scene and must get its first scene instead.
    const types = [
      { id: 'empty', name: 'Both', startSceneId: null },
      { id: 'one', name: '84A', startSceneId: null },
      { id: 'two', name: '84B', startSceneId: c },
    ];
    const scenes = Object.fromEntries(
      [a, b, c].map((id) => [id, { ...source.scenes[id], typeId: id === a ? 'one' : 'two' }]),
    );
    const floorplans = [{ id: 'plan', name: 'Plan', typeId: 'two', image: { assetId: 'vr_asset_a' } }];
    await run(() => store.saveConfig({ ...source, types, scenes, floorplans }));
    // The target's type is called '84A' as well, which forces the imported one to become '84A 2'.
    const target = await tourOf('84A');
    const { project, typeId } = await run(() =>
      store.importProjectAsType({ project: target, sourceProjectId: source.id }),
    );
    const contents = project.types.map(({ id, name, startSceneId }) => ({
      name,
      start: project.scenes[startSceneId ?? '']?.name,
      scenes: Object.values(project.scenes).flatMap((scene) => (scene.typeId === id ? scene.name : [])),
      plans: project.floorplans.filter((plan) => plan.typeId === id).length,
    }));
    expect(contents).toEqual([
      { name: '84A', start: undefined, scenes: [], plans: 0 },
      { name: '84A 2', start: 'vr_asset_a', scenes: ['vr_asset_a'], plans: 0 },
      { name: '84B', start: 'vr_asset_c', scenes: ['vr_asset_b', 'vr_asset_c'], plans: 1 },
    ]);
    expect(typeId).toBe(project.types[1]?.id);
  });

  it('fails if a file is missing, and changes nothing', async () => {
    const source = await tourOf('B', 'vr_asset_a');
    // Leaves 3 bytes where the scene records 10.
    writeFileSync(await run(() => vrAssetOriginalWithExtension('vr_asset_a', 'jpg')), 'cut');
    const target = await tourOf('A');
    const merge = run(() => store.importProjectAsType({ project: target, sourceProjectId: source.id }));
    await expect(merge).rejects.toMatchObject({ code: 'vr_import_source_asset_size_mismatch:vr_asset_a' });
    // The files of the source are checked before the target is written, so the stored target is
    // still the same.
    expect((await run(() => store.loadProject(target.id))).project).toEqual(target);
  });
});

describe('deleting unused assets', () => {
  it('deletes an asset a day after the last tour has stopped using it', async () => {
    const { id } = await tourOf('Loft', 'vr_asset_a');
    const copy = await run(() => store.duplicateProject(id));
    await run(() => store.deleteProject(id));
    // Two days have passed since the original was deleted, but the copy still uses the asset.
    vi.setSystemTime(Date.now() + 2 * DAY_MS);
    expect(await collect()).toMatchObject({ deletedCount: 0 });
    await run(() => store.deleteProject(copy.projectId));
    // The waiting time starts with the deletion of the copy. One millisecond before its end
    // nothing may happen; at exactly one day the asset goes.
    vi.setSystemTime(Date.now() + DAY_MS - 1);
    expect(await collect()).toMatchObject({ deletedCount: 0 });
    vi.setSystemTime(Date.now() + 1);
    expect(await collect()).toMatchObject({ deletedCount: 1 });
    expect(await assets()).toEqual([]);
  });

  // Each case gives a reason to keep the asset after it has been scheduled: a tour that shows it
  // again, a pin, or a new file in its folder.
  it.each([
    ['is shown again', async (project: VrProject) => void (await run(() => store.saveConfig(project)))],
    ['is needed by a publication', async () => void pinned.push('vr_asset_a')],
    [
      'was imported anew',
      async () => writeFileSync(await run(() => vrAssetOriginalWithExtension('vr_asset_a', 'png')), 'new'),
    ],
  ])('keeps an asset that %s meanwhile', async (_case, use) => {
    const project = await tourOf('Loft', 'vr_asset_a');
    // Saving the tour without scenes makes the asset unused and starts its waiting time.
    await run(() => store.saveConfig({ ...project, scenes: {} }));
    await use(project);
    vi.setSystemTime(Date.now() + DAY_MS);
    await collect();
    expect(await assets()).toEqual(['vr_asset_a']);
  });

  it('deletes an asset although its drive got another device number after a restart', async () => {
    const { id } = await tourOf('Loft', 'vr_asset_a');
    await run(() => store.deleteProject(id));
    const candidates = join(await run(vrAssetRoot), '..', 'vr-local-asset-gc', 'candidates');
    const manifest = join(candidates, 'vr_asset_a', 'manifest.json');
    // Changes only the device number in the record made when the asset was scheduled. It must not
    // be taken for a sign that the asset has been replaced.
    writeFileSync(manifest, readFileSync(manifest, 'utf8').replace(/"dev": \d+/, '"dev": 1234567'));
    vi.setSystemTime(Date.now() + DAY_MS);
    expect(await collect()).toMatchObject({ deletedCount: 1 });
  });

  it('deletes nothing while one tour can not be read', async () => {
    const project = await tourOf('Loft', 'vr_asset_a');
    const damaged = await run(() => vrConfigPath(project.id));
    // Makes vr_asset_b due for deletion. The damaged tour has nothing to do with it, but that
    // can't be known while the tour is unreadable.
    await tourOf('Other', 'vr_asset_b').then(({ id }) => run(() => store.deleteProject(id)));
    vi.setSystemTime(Date.now() + DAY_MS);
    const whole = readFileSync(damaged, 'utf8');
    // Three kinds of damage: broken JSON, an invalid asset id and an unsupported schema version.
    // The replacements rely on the space after each colon in the saved JSON.
    for (const content of [
      '{',
      whole.replaceAll('"assetId": "vr_', '"assetId": "../vr_'),
      whole.replace('"schemaVersion": 1', '"schemaVersion": 2'),
    ]) {
      writeFileSync(damaged, content);
      await expect(collect()).rejects.toThrow('vr_local_asset_gc_project_scan_failed');
    }
    expect(await assets()).toEqual(['vr_asset_a', 'vr_asset_b']);
    writeFileSync(damaged, whole);
    // Once the tour is readable again, only vr_asset_b is deleted, because vr_asset_a is in use.
    expect(await collect()).toMatchObject({ deletedCount: 1 });
  });

  it('completes an interrupted deletion', async () => {
    await tourOf('Loft', 'vr_asset_a');
    const trash = join(await run(vrAssetRoot), '..', 'vr-local-asset-gc', 'trash');
    // A folder in the trash, as it remains if the app stops between moving an asset there and
    // removing it.
    const left = join(trash, `vr_asset_b.${'0'.repeat(32)}`);
    mkdirSync(left, { recursive: true });
    await collect();
    expect(existsSync(left)).toBe(false);
  });
});
