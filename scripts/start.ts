/** Opens the program of this checkout. Without a configured server it runs on the local cloud of this computer. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readLocalEnvironment } from '../src/main/bootstrap/localEnvironment.ts';
import { buildProgram } from './build.ts';
import { startLocalCloud } from './localCloud.ts';

readLocalEnvironment();
const [folder] = await Promise.all([buildProgram(), process.env.SUPABASE_URL ? undefined : startLocalCloud()]);
// In this process, so that the cloud sees the program itself end.
await import(pathToFileURL(join(folder, 'main', 'main.js')).href);
