/**
 * Simulates two people who work on boards and documents of all kinds, while the program, the browser and the cloud get
 * killed, the disk is full and responses get lost. Nothing that was shown as saved may be missing or duplicated, and both
 * screens must show the same. `nice npx node scripts/soak.ts [seed] [minutes] [kinds of work]`; the same seed repeats the
 * same actions in the same order.
 */
import { runSoak } from '../tests/support/soak/run.ts';

const STEPS_IN_ROUND = 10;

const [seed = '1', minutes = '60', ...kinds] = process.argv.slice(2);
const endAt = Date.now() + Number(minutes) * 60_000;
const report = await runSoak({
  seed,
  stepsInRound: STEPS_IN_ROUND,
  rounds: Infinity,
  endAt,
  log: console.log,
  ...(kinds.length > 0 && { kinds }),
});
for (const problem of report.problems) console.error(problem);
process.exit(report.problems.length > 0 ? 1 : 0);
