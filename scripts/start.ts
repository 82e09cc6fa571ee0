/** Opens the program of this checkout. Without a configured server it runs on the local cloud of this computer. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureLocalCloud } from '../cloud/life.ts';
import { systemFolder } from '../src/desktop/application/systemFolders.ts';
import { readLocalEnvironment } from '../src/main/bootstrap/localEnvironment.ts';
import { buildProgram } from './build.ts';
import { FULL_PRODUCT } from './fullProduct.ts';

readLocalEnvironment();
const hasServer = Boolean(process.env.SUPABASE_URL);
const [folder, cloud] = await Promise.all([
  buildProgram(),
  hasServer ? {} : ensureLocalCloud({ folder: join(systemFolder('appData'), 'tarvexbrd-cloud') }),
]);
if (!hasServer) Object.assign(process.env, { ...FULL_PRODUCT, ...process.env, ...cloud });
// In this process, so that the cloud sees the program itself end.
await import(pathToFileURL(join(folder, 'main', 'main.js')).href);
