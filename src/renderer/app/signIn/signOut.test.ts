// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { SaveOutcome } from '../../../shared/channels/window.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createSignOut } from './signOut.ts';

/**
 * What the fakes answer in one case. An omitted field takes the harmless default set in the test
 * body: the other windows are saved, the user declines every question, nothing is unconfirmed and
 * the cut items return.
 */
interface Case {
  saves: boolean;
  others?: SaveOutcome;
  agrees?: boolean;
  unconfirmed?: boolean;
  losesCutItems?: boolean;
}

// The last column lists the effects in order, without the return of the cut items, which happens
// in each case. An empty list means that the session must stay untouched.
test.each<[string, Case, string[]]>([
  ['saved work', { saves: true }, ['auth:signout', 'refresh']],
  ['cut items whose board is closed, and back', { saves: true, losesCutItems: true }, []],
  ['cut items whose board is closed', { saves: true, losesCutItems: true, agrees: true }, ['auth:signout', 'refresh']],
  ['unsaved work in another window', { saves: true, others: 'unsaved' }, []],
  ['a running import in another window, and back', { saves: true, others: 'canceled' }, []],
  ['unsaved work, and back', { saves: false, agrees: false }, []],
  ['unsaved work, anyway', { saves: false, agrees: true, unconfirmed: true }, ['auth:force-signout']],
])('signing out with %s', async (_case, { saves, others = 'saved', agrees = false, ...more }, steps) => {
  const { unconfirmed = false, losesCutItems = false } = more;
  const done: string[] = [];
  const questions: string[] = [];
  let isFrozen = false;
  const user = { id: 'user-a' };
  const signOut = createSignOut({
    invoke: (async (channel: string, argument: unknown) => {
      // Both queries answer before `done.push`, so `done` records only calls that change
      // something.
      if (channel === 'board-collaboration:has-unconfirmed-changes') return { ok: true, unconfirmed };
      if (channel === 'window:save-others') return { outcome: others };
      done.push(channel);
      if (channel === 'auth:force-signout') {
        // The account and its session come from the state read before saving began, so a forced
        // sign-out can't hit a later session.
        expect(argument).toEqual({ expectedUserId: 'user-a', expectedSessionIncarnation: 7 });
      }
      return { ok: true };
    }) as never,
    returnCutItems: async () => {
      done.push('return cut items');
      return !losesCutItems;
    },
    freeze: async () => {
      isFrozen = true;
      // Failing here stops the save before the other windows are asked.
      if (!saves) throw codedError('close_local_write_failed');
    },
    thaw: () => {
      isFrozen = false;
    },
    ask: async ({ message = '' }) => {
      questions.push(message);
      return agrees;
    },
    current: {
      store: { getState: () => ({ status: 'signed-in', sessionIncarnation: 7, user }) } as never,
      refresh: async () => void done.push('refresh'),
    },
  });
  await signOut();
  // Only before a sign-out that saves: the returned items must be saved, too.
  expect(done.shift()).toBe('return cut items');
  expect(done).toEqual(steps);
  // A canceled save in another window ends the sign-out without a question, because the user has
  // already decided there. Each other obstacle leads to exactly one.
  expect(questions).toHaveLength(saves && others !== 'unsaved' && !losesCutItems ? 0 : 1);
  // Edits made during the sign-out would be lost. If the user stays, the window must accept them again.
  expect(isFrozen).toBe(steps.includes('auth:signout'));
  // The warning is in the language of the setting, so either text counts.
  if (unconfirmed) expect(questions[0]).toMatch(/팀 보드|Team board/);
});
