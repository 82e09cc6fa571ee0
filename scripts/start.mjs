/*
 * Runs `start.ts` with the given arguments, after the display check and the setup.
 */
import { requireDisplay, runTypeScript, setUp } from './setup.mjs';

requireDisplay();
await setUp();
process.exitCode = await runTypeScript('scripts/start.ts', process.argv.slice(2));
