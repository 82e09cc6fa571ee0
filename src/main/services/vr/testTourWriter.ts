/** For tests: a program that edits tours until it is killed. It prints each saved tour with its scenes. */
import { writeSync } from 'node:fs';
import sharp from 'sharp';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../supabase/auth/testBackEnd.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { runVrAccountOperation } from './account/vrAccountScope.ts';
import { enqueueVrProjectMutation } from './account/vrProjectMutationQueue.ts';
import { createVrLocalAssetGc } from './assets/vrLocalAssetGcService.ts';
import { importPanorama } from './assets/vrMediaImport.ts';
import { createVrBuilderCoordinator } from './projects/vrBuilderCoordinator.ts';

const [userDataFolder = '', userId = '', round = '0'] = process.argv.slice(2);
bindAppPaths({ userDataFolder, packaged: false, platform: process.platform });
authSessionProvider.beginSessionIncarnation(testSession(userId));

const gc = createVrLocalAssetGc({ listPinnedAssetIds: async () => [] });
const store = createVrBuilderCoordinator(gc);
const realNow = Date.now;

/** Use only a few colors, so that tours share files, and deleted files are needed again. */
const panorama = (color: number) =>
  sharp({ create: { width: 16, height: 8, channels: 3, background: { r: color, g: 0, b: 0 } } })
    .png()
    .toBuffer();

await runVrAccountOperation(async () => {
  for (let step = Number(round); ; step += 1) {
    // Every step advances the clock by two days, so that every cleanup deletes what the previous one has marked.
    Date.now = () => realNow() + step * 2 * 24 * 60 * 60 * 1000;
    await enqueueVrProjectMutation(gc.runStartupVrLocalAssetGcExclusive);
    const { project } = await store.createProject({ title: `${step}` });
    const { scene } = await importPanorama({ projectId: project.id, fileBytesOrPath: await panorama(step % 3) });
    const saved = await store.saveConfig({ ...project, scenes: { [String(scene.id)]: scene } });
    writeSync(1, `${saved.project.id}\n`);
    const { projects } = await store.listProjects();
    for (const { id } of projects.slice(2)) {
      writeSync(1, `-${id}\n`);
      await store.deleteProject(id);
    }
  }
});
