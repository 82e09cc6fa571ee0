import { runTypeScript, setUp } from './setup.mjs';

setUp();
process.exitCode = runTypeScript('scripts/start.ts', process.argv.slice(2));
