/** Runs all checks of the project: types, lint, format and unused code in parallel, then the tests. */
import { spawn } from 'node:child_process';
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildProgram, root } from './build.ts';
import { startPostgresServer } from './postgresServer.ts';

const chosen = process.argv.slice(2);

function run(tool: string, args: string[], env = process.env): Promise<number> {
  return new Promise((done) => {
    const child = spawn(join(root, 'node_modules', '.bin', tool), args, { cwd: root, env, stdio: 'inherit' });
    child.on('error', () => done(1));
    child.on('close', (code) => done(code ?? 1));
  });
}

let builtProgram = '';
const checks = await Promise.all([
  run('tsc', ['-p', '.']),
  // Check again without the types of other platforms: finds Node modules in pages, and Node or the DOM in shared code.
  run('tsc', ['-p', 'src/shared']),
  run('tsc', ['-p', 'src/renderer']),
  run('biome', ['ci', '--colors=off', '.']),
  run('knip', []),
  buildProgram().then(
    (folder) => {
      builtProgram = folder;
      return 0;
    },
    (error) => {
      console.error(error);
      return 1;
    },
  ),
]);
// Killed programs and browsers leave temporary files, so all of them go into one folder. Some run as another user.
const scratch = await mkdtemp(join(tmpdir(), 'tests-'));
await chmod(scratch, 0o1777);
const postgres = await startPostgresServer(join(scratch, 'postgres'));
if (!postgres) console.warn('Postgres is not installed: the cloud is tested with the embedded database only.');
const tests = await run('vitest', ['run', ...chosen], {
  ...process.env,
  TMPDIR: scratch,
  TARVEXBRD_BUILT_PROGRAM: builtProgram,
  ...(postgres ? { TARVEXBRD_TEST_DATABASE_URL: postgres.address } : {}),
});
await postgres?.stop();
process.exitCode = Math.max(tests, ...checks);
// A process that is still exiting may write into the folder. That is no reason to fail the run.
await rm(scratch, { recursive: true, force: true, maxRetries: 10 }).catch(console.warn);
