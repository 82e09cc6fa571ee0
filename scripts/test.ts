/** Every check of the project: types, lint and format side by side, then the tests. */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildProgram, root } from './build.ts';

const chosen = process.argv.slice(2);

function run(tool: string, args: string[]): Promise<number> {
  return new Promise((done) => {
    const child = spawn(join(root, 'node_modules', '.bin', tool), args, { cwd: root, stdio: 'inherit' });
    child.on('error', () => done(1));
    child.on('close', (code) => done(code ?? 1));
  });
}

const checks = await Promise.all([
  run('tsc', ['-p', '.']),
  run('biome', ['ci', '--colors=off', '.']),
  buildProgram().then(
    () => 0,
    (error) => {
      console.error(error);
      return 1;
    },
  ),
]);
const tests = await run('vitest', ['run', ...chosen]);
process.exitCode = Math.max(tests, ...checks);
