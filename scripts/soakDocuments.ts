/**
 * Two people or computers use the same documents of all kinds at random. Runs the same tests as `npm test`, but with
 * more seeds: `nice npx node scripts/soakDocuments.ts [first seed] [seeds] [steps]`. A failed run prints its steps.
 */
import { spawnSync } from 'node:child_process';

const [seed = '1', seeds = '50', steps = '100'] = process.argv.slice(2);
const files = ['tests/documentsInTwoWindows.test.ts', 'tests/toursOfOneAccount.test.ts'];
const { status } = spawnSync('npx', ['vitest', 'run', '--project', 'program', ...files], {
  stdio: 'inherit',
  env: { ...process.env, TEST_SEED: seed, TEST_SEEDS: seeds, TEST_STEPS: steps },
});
process.exit(status ?? 1);
