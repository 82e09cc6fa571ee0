import { join } from 'node:path';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { getDb, initDb } from '../src/main/db/index.ts';
import { startLocalCloud } from '../tests/support/program.ts';
import { connectToCloud, signInAs } from '../tests/support/signedInAccount.ts';

type OpenAccount = Awaited<ReturnType<typeof signInToOwnCloud>>;

let opened: Promise<OpenAccount> | undefined;

/**
 * Starts the services of the main process in this process and signs in to a local cloud. All benchmarks of a run share
 * them, because the services keep the address of the first cloud.
 */
export function openAccount(): Promise<OpenAccount> {
  opened ??= signInToOwnCloud();
  return opened;
}

async function signInToOwnCloud() {
  for (const method of ['log', 'info', 'warn'] as const) console[method] = () => undefined;
  const folder = makeTestFolder('tarvexbrd-bench');
  const cloud = await startLocalCloud();
  connectToCloud(cloud, join(folder, 'data'));
  await initDb();
  getDb().init();
  const session = await signInAs(cloud, 'bench@example.com');
  return { folder, cloud, userId: session.user.id };
}
