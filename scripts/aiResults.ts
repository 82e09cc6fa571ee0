/**
 * Starts AI jobs of every kind on private, shared and team boards while the program is killed, the user signs out,
 * changes the computer, or cuts and pastes the source. Each result must arrive exactly once.
 * `nice npx node scripts/aiResults.ts [seed] [minutes]`; the same seed repeats the same interruptions.
 */
import { runAiResults } from '../tests/support/aiResultsRun.ts';

const [seed = '1', minutes = '30'] = process.argv.slice(2);
const endAt = Date.now() + Number(minutes) * 60_000;
const problems = await runAiResults({ seed, rounds: Infinity, endAt, log: console.log });
for (const problem of problems) console.error(problem);
process.exit(problems.length > 0 ? 1 : 0);
