/** After using a control, the next keys reach the text or item as before. `scripts/walk.ts` uses all controls. */
import { expect, test } from 'vitest';
import { openCloud, openProgram } from './support/screens.ts';
import { openDesk } from './support/typing/desk.ts';
import { WALKED_EDITORS } from './support/walk/editors.ts';
import { walk } from './support/walk/walk.ts';

// At the same time, because most of them wait until the document is stored.
test.concurrent.each(Object.entries(WALKED_EDITORS))(
  '%s: keeps the keyboard where the user works',
  async (_, editorOf) => {
    const cloud = await openCloud();
    const [program, page] = await openProgram({ cloud });
    const editor = await editorOf(await openDesk(cloud, program));
    expect(await walk(page, editor, { isShort: true, patience: 20_000, random: () => 0 })).toEqual([]);
  },
);
