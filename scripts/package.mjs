import { runTypeScript, setUp } from './setup.mjs';

setUp();
process.exitCode = runTypeScript('scripts/package.ts', process.argv.slice(2));
