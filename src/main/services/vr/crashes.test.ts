/*
 * Kills a child process with SIGKILL at eight different moments and checks that no tour it
 * reported as saved is lost or damaged. Each output line holds the id of a saved tour, or "-" and
 * the id of a tour whose deletion has started. All rounds use the same account folder, so later
 * rounds also run on what earlier kills left behind.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { runVrAccountOperation } from './account/vrAccountScope.ts';
import { referenceImportedVrAssets } from './assets/vrImportAssetCopy.ts';
import { createVrBuilderCoordinator } from './projects/vrBuilderCoordinator.ts';
import { setUpVrAccount, USERS } from './testVrAccount.ts';

const account = setUpVrAccount();
const store = createVrBuilderCoordinator({ scheduleUnreferencedVrAssetsExclusive: async () => {} });
const writer = new URL('./testTourWriter.ts', import.meta.url).pathname;

it('keeps every saved tour complete when the program is killed during an import, save or cleanup', async () => {
  const saved = new Set<string>();
  for (let round = 0; round < 8; round += 1) {
    const child = spawn(process.execPath, [writer, account.userData, USERS[0], String(round * 100)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const output = text(child.stdout);
    await once(child.stdout, 'readable');
    // Moves the kill from 0 ms after the first output in round 0 to 420 ms in round 7.
    await wait(60 * round);
    child.kill('SIGKILL');
    for (const line of (await output).split('\n').filter(Boolean)) {
      // A deletion that was only started may or may not have been completed.
      if (line.startsWith('-')) saved.delete(line.slice(1));
      else saved.add(line);
    }
    await runVrAccountOperation(async () => {
      const { projects } = await store.listProjects();
      // Extra tours are allowed, because a tour whose deletion was cut short may still be listed.
      expect(projects.map(({ id }) => id)).toEqual(expect.arrayContaining([...saved]));
      for (const { id } of projects) {
        const { project } = await store.loadProject(id);
        expect(await referenceImportedVrAssets(project)).toHaveLength(4);
      }
    });
  }
  // Without this, a child that never saves anything would pass.
  expect(saved.size).toBeGreaterThan(0);
});
