/**
 * Types at random in an editor and compares the result with what the keys do in every office program.
 * `nice npx node scripts/typing.ts <editor> [seed] [minutes] [actions in a round]`; the same seed repeats the same
 * actions. With "steps" at the end, the screen is compared after each action.
 */
import { startLocalCloud, startProgram } from '../tests/support/program.ts';
import { openDesk } from '../tests/support/typing/desk.ts';
import { TYPING_EDITORS } from '../tests/support/typing/editors.ts';

/** Enough to reduce a round of 60 actions to the few that matter. */
const REPEATS = 40;

const [name = '', seed = '1', minutes = '10', actions = '60', mode] = process.argv.slice(2);
const typeIn = TYPING_EDITORS[name];
if (!typeIn) {
  console.error(`Name one of these editors: ${Object.keys(TYPING_EDITORS).join(', ')}`);
  process.exit(2);
}
const cloud = await startLocalCloud();
const program = await startProgram({ cloud });
const page = await program.page('main');
await page.setViewportSize({ width: 1400, height: 900 });
const problems = await typeIn(await openDesk(cloud, program), {
  seed,
  actionsInRound: Number(actions),
  rounds: Infinity,
  endAt: Date.now() + Number(minutes) * 60_000,
  isStepwise: mode === 'steps',
  repeats: mode === 'steps' ? 0 : REPEATS,
  log: console.log,
});
await program.kill();
await cloud.stop();
process.exit(problems.length > 0 ? 1 : 0);
