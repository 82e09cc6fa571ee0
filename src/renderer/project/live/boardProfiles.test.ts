/*
 * Checks `learn` through a fake `invoke`: when it reads again, how it splits long lists, and when
 * a user may be asked for once more. Retries run on timers, so the tests that need them fake the
 * clock.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { InvokeMain } from '../../bridge/index.ts';
import { createBoardProfiles } from './boardProfiles.ts';

afterEach(() => vi.useRealTimers());

const listing = (...userIds: string[]) => ({
  success: true,
  profiles: userIds.map((userId) => ({ userId, displayName: userId })),
});

// Each row gives the answers in order, the expected read times and the loaded names. The waits are
// 1 and then 2 seconds, hence 0, 1,000 and 3,000. In the last row, jun never appears, so reading
// stops after the third try, and the empty answer doesn't remove mina.
it.each([
  ['at once', [listing('mina', 'jun')], [0], ['mina', 'jun']],
  ['after a failure', [{ success: false }, listing('mina', 'jun')], [0, 1_000], ['mina', 'jun']],
  ['that three requests return', [listing('mina'), listing('mina'), listing()], [0, 1_000, 3_000], ['mina']],
])('loads the names %s', async (_case, answers, times, named) => {
  vi.useFakeTimers({ now: 0 });
  const readAt: number[] = [];
  // `push` returns the new length, so the first read gets the answer at index 0.
  const invoke = (async () => answers[readAt.push(Date.now()) - 1]) as unknown as InvokeMain;
  const { learn, profiles } = createBoardProfiles({ userId: 'me', boardId: 'b' }, invoke);
  await learn(['mina', 'jun']);
  await vi.runAllTimersAsync();
  expect([readAt, [...profiles.getState().keys()]]).toEqual([times, named]);
});

it('loads the names of more people on a team board than one request may name', async () => {
  const requests: number[] = [];
  const invoke = (async (_channel: string, { participantUserIds }: { participantUserIds: string[] }) => {
    requests.push(participantUserIds.length);
    return listing(...participantUserIds);
  }) as unknown as InvokeMain;
  const { learn, profiles } = createBoardProfiles({ userId: 'me', boardId: 'teamboard_b' }, invoke);
  await learn(Array.from({ length: 150 }, (_, index) => `user-${index}`));
  expect([requests, profiles.getState().size]).toEqual([[64, 64, 22], 150]);
});

it('asks again for people whose names could not be loaded before', async () => {
  vi.useFakeTimers();
  let isOnline = false;
  const invoke = (async () => (isOnline ? listing('mina') : { success: false })) as unknown as InvokeMain;
  const { learn, profiles } = createBoardProfiles({ userId: 'me', boardId: 'b' }, invoke);
  await learn(['mina']);
  // Lets all three reads fail. Only then is mina removed from `asked`; before that, the second
  // `learn` would return without a request.
  await vi.runAllTimersAsync();
  isOnline = true;
  await learn(['mina']);
  expect([...profiles.getState().keys()]).toEqual(['mina']);
});
