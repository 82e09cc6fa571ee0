import { runTypeScript, setUp } from './setup.mjs';

setUp({ forTests: true });
process.exitCode = runTypeScript('bench/run.ts', process.argv.slice(2));
