import { join } from 'node:path';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { getDb, initDb } from '../src/main/db/index.ts';
import { startLocalCloud } from '../tests/support/program.ts';
import { connectToCloud, signInAs } from '../tests/support/signedInAccount.ts';

/** The main process's services in this process, with an account of their own. */
export async function openAccount() {
  for (const method of ['log', 'info', 'warn'] as const) console[method] = () => undefined;
  const folder = makeTestFolder('tarvexbrd-bench');
  const cloud = await startLocalCloud();
  connectToCloud(cloud, join(folder, 'data'));
  await initDb();
  getDb().init();
  const session = await signInAs(cloud, 'bench@example.com');
  return { folder, cloud, userId: session.user.id };
}
