import { runTypeScript, setUp } from './setup.mjs';

await setUp();
process.exitCode = runTypeScript('scripts/start.ts', process.argv.slice(2));
