import { runTypeScript, setUp } from './setup.mjs';

await setUp();
process.exitCode = await runTypeScript('scripts/package.ts', process.argv.slice(2));
