/** Quick work with the keyboard has the result that it has in every office program. `scripts/typing.ts` runs for longer. */
import { expect, test } from 'vitest';
import { openCloud, openProgram, button } from './support/screens.ts';
import { signUp } from './support/program.ts';
import { TYPING_EDITORS, type TypingDesk } from './support/typing/editors.ts';

let opened: Promise<TypingDesk> | undefined;

async function openDesk(): Promise<TypingDesk> {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '건너뛰기').click();
  return { cloud, program, page };
}

test.each(Object.entries(TYPING_EDITORS))('%s: contains what was typed', async (_name, typeIn) => {
  opened ??= openDesk();
  expect(await typeIn(await opened, { seed: 'short', actionsInRound: 40, rounds: 2 })).toEqual([]);
});
