import { runTypeScript, setUp } from './setup.mjs';

await setUp({ forTests: true });
process.exitCode = await runTypeScript('bench/run.ts', process.argv.slice(2));
