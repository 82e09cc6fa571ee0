import { runTypeScript, setUp } from './setup.mjs';

await setUp();
process.exitCode = await runTypeScript('scripts/dev.ts', process.argv.slice(2));
