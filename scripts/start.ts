/** Opens the program of this checkout. Without a configured server it uses the local cloud on this computer. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readLocalEnvironment } from '../src/main/bootstrap/localEnvironment.ts';
import { buildProgram } from './build.ts';
import { startLocalCloud } from './localCloud.ts';

readLocalEnvironment();
const [folder] = await Promise.all([buildProgram(), process.env.SUPABASE_URL ? undefined : startLocalCloud()]);
// Run the program in this process: the local cloud exits when the process that started it ends.
await import(pathToFileURL(join(folder, 'main', 'main.js')).href);
