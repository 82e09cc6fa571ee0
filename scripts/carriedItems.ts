/**
 * Copies and cuts items of every kind between private, shared and team projects, and then deletes the source or removes
 * a person. Nothing may be missing or duplicated on another computer.
 * `nice npx node scripts/carriedItems.ts [seed] [minutes] [filter]`; the seed determines the order of the rows, and the
 * filter is a regular expression for their names, for example "cut .* to team".
 */
import { planRows, runCarriedItems } from '../tests/support/carriedItems/run.ts';

const [seed = '1', minutes = '60', filter = ''] = process.argv.slice(2);
const endAt = Date.now() + Number(minutes) * 60_000;
const problems = await runCarriedItems({ rows: planRows(seed, new RegExp(filter)), endAt, log: console.log });
for (const problem of problems) console.error(problem);
process.exit(problems.length > 0 ? 1 : 0);
