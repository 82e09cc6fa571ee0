/** Starts a packaged program that was made without a server: it brings the local cloud with it. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { startLocalCloud } from './localCloud.ts';

await startLocalCloud();
await import(pathToFileURL(join(import.meta.dirname, '..', 'dist', 'main', 'main.js')).href);
