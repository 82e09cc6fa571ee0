import { expect, test } from 'vitest';
import { codedError } from '../../shared/errors/codedError.ts';
import { takeInstanceLock } from './frozenProgram.ts';

test.each([
  ['Force quit and restart', Infinity, true, [7]],
  // It has accepted the command line of this start.
  ['Force quit and restart', 1, false, []],
  ['Cancel', Infinity, false, []],
])('asks before it ends a program that does not respond: %s (frozen for %s starts)', async (...row) => {
  const [label, frozenFor, isStarting, expected] = row;
  const ended: number[] = [];
  let starts = 0;
  const started = await takeInstanceLock({
    application: {
      locale: 'en-US',
      async takeInstanceLock() {
        starts += 1;
        if (ended.length === 0 && starts <= frozenFor) throw codedError('program_not_responding', { pid: 7 });
        return ended.length > 0;
      },
    },
    dialogs: { message: async ({ buttons }) => buttons.indexOf(label) },
    endProcess: (id) => ended.push(id),
  });
  expect([started, ended]).toEqual([isStarting, expected]);
});
