/** Quick work with the keyboard has the result that it has in every office program. `scripts/typing.ts` runs for longer. */
import { expect, test } from 'vitest';
import { openCloud, openProgram } from './support/screens.ts';
import { openDesk, type TypingDesk } from './support/typing/desk.ts';
import { TYPING_EDITORS } from './support/typing/editors.ts';

let opened: Promise<TypingDesk> | undefined;

async function start(): Promise<TypingDesk> {
  const cloud = await openCloud();
  const [program] = await openProgram({ cloud });
  return openDesk(cloud, program);
}

test.each(Object.entries(TYPING_EDITORS))('%s: contains what was typed', async (_name, typeIn) => {
  opened ??= start();
  expect(await typeIn(await opened, { seed: 'short', actionsInRound: 40, rounds: 1 })).toEqual([]);
});
