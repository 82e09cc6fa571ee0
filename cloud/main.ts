/** Runs the cloud as a separate process: `node cloud/main.ts <folder>`. It exits when no program uses it anymore. */
import { FolderLockedError } from './folder.ts';
import { startCloud } from './start.ts';

const [folder] = process.argv.slice(2);
if (!folder) throw new Error('The folder of the cloud is missing.');
const cloud = await startCloud({ folder, settings: process.env, endWhenUnused: true }).catch((error: unknown) => {
  if (error instanceof FolderLockedError) process.exit(0); // another start was faster
  throw error;
});
// An error outside of a request affects one service and must not stop the others.
process.on('uncaughtException', (error) => console.error('[cloud]', error));
process.once('SIGTERM', cloud.stop);
process.once('SIGINT', cloud.stop);
