/**
 * Two people edit a shared board in a random order, as in `tests/sharedBoardRuns.test.ts`, but for longer.
 * `nice npx node scripts/soakSharedBoard.ts [first seed] [runs] [steps]`
 */
import { spawnSync } from 'node:child_process';

const [seed = '100', runs = '50', steps = '150'] = process.argv.slice(2);
const { status } = spawnSync('vitest', ['run', '--project', 'program', 'tests/sharedBoardRuns.test.ts'], {
  env: { ...process.env, TEST_SEED: seed, TEST_SEEDS: runs, TEST_STEPS: steps },
  stdio: 'inherit',
});
process.exitCode = status ?? 1;
