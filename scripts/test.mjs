/*
 * Sets up for tests, then exits with the result of `test.ts`.
 */
import { runTypeScript, setUp } from './setup.mjs';

await setUp({ forTests: true });
process.exitCode = await runTypeScript('scripts/test.ts', process.argv.slice(2));
