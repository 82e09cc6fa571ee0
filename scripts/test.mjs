import { runTypeScript, setUp } from './setup.mjs';

setUp({ forTests: true });
process.exitCode = runTypeScript('scripts/test.ts', process.argv.slice(2));
