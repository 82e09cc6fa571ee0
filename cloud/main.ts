/** The cloud as a process of its own: `node cloud/main.ts <folder>`. It ends by itself once no program uses it. */
import { FolderTaken } from './folder.ts';
import { startCloud } from './start.ts';

const [folder] = process.argv.slice(2);
if (!folder) throw new Error('The folder of the cloud is missing.');
const cloud = await startCloud({ folder, settings: process.env, endWhenUnused: true }).catch((error: unknown) => {
  if (error instanceof FolderTaken) process.exit(0); // another start was quicker
  throw error;
});
// What fails beside the requests belongs to one service and must not take down the others.
process.on('uncaughtException', (error) => console.error('[cloud]', error));
process.once('SIGTERM', cloud.stop);
process.once('SIGINT', cloud.stop);
