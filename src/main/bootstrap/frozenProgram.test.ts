import { expect, test } from 'vitest';
import { codedError } from '../../shared/errors/codedError.ts';
import { takeInstanceLock } from './frozenProgram.ts';

test.each([
  ['Force quit and restart', true, [7]],
  ['Cancel', false, []],
])('asks before it ends a program that does not respond: %s', async (label, isStarting, expected) => {
  const ended: number[] = [];
  const started = await takeInstanceLock({
    application: {
      locale: 'en-US',
      async takeInstanceLock() {
        if (ended.length === 0) throw codedError('program_not_responding', { pid: 7 });
        return true;
      },
    },
    dialogs: { message: async ({ buttons }) => buttons.indexOf(label) },
    endProcess: (id) => ended.push(id),
  });
  expect([started, ended]).toEqual([isStarting, expected]);
});
