import { runTypeScript, setUp } from './setup.mjs';

await setUp();
process.exitCode = runTypeScript('scripts/package.ts', process.argv.slice(2));
