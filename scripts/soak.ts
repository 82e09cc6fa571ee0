/**
 * Simulates two people who work on boards, pages, sheets, slides, image documents, uploads and tours, while the
 * program, the browser and the cloud get killed and responses get lost. Nothing that was shown as saved may be missing
 * or duplicated. `nice npx node scripts/soak.ts [seed] [minutes]`; the same seed repeats the same actions in the same
 * order.
 */
import { runSoak } from '../tests/support/soak/run.ts';

const STEPS_IN_ROUND = 10;

const [seed = '1', minutes = '60'] = process.argv.slice(2);
const endAt = Date.now() + Number(minutes) * 60_000;
const report = await runSoak({ seed, stepsInRound: STEPS_IN_ROUND, rounds: Infinity, endAt, log: console.log });
for (const problem of report.problems) console.error(problem);
process.exit(report.problems.length > 0 ? 1 : 0);
