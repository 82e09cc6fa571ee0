/** Starts a packaged program that was built without a server, together with the local cloud that it contains. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startLocalCloud } from './localCloud.ts';

await startLocalCloud();
await import(pathToFileURL(join(import.meta.dirname, '..', 'dist', 'main', 'main.js')).href);
