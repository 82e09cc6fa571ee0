/*
 * Checks how the access state follows a release, a receipt or a switch of account or board, using
 * plain objects and inline callbacks instead of a server. The update tests record the order of
 * steps in an array and flip a currency flag during the refresh, so that the path between the two
 * awaits is covered.
 */
import { expect, test } from 'vitest';
import {
  afterAuthorityReleased,
  afterAuthorityUncertain,
  contextChange,
  releasedPreparationAuthority,
  shareModeChange,
} from './releasedPreparations.ts';

const failed = { phase: 'failed', operationId: 'op_1', projectId: 'proj_1', boardRevision: 3 };

test.each([
  ['releases a failed preparation', {}, true, 3],
  ['needs the confirmation of the server', {}, false, undefined],
  ['leaves a running preparation alone', { phase: 'requested' }, true, undefined],
  ['refuses a negative revision', { boardRevision: -1 }, true, undefined],
])('%s', async (_, change, isConfirmed, revision) => {
  const released = await releasedPreparationAuthority(
    'user_1',
    'b_1',
    { ...failed, ...change },
    async () => isConfirmed,
  );
  // A refusal comes back as null, which the optional chaining turns into undefined, so one column
  // covers both outcomes.
  expect(released?.revision).toBe(revision);
});

const place = { accountUserId: 'user_1', boardId: 'b_1', projectId: 'proj_1' };

test.each([
  ['reloads the access after the refresh', place, true, ['refresh', 'reload']],
  ['ignores the receipt of another board', { ...place, boardId: 'b_2' }, true, []],
  ['does not reload the access of a board that was opened again meanwhile', place, false, ['refresh']],
])('%s', async (_, receipt, staysOpen, expected) => {
  for (const after of [afterAuthorityReleased, afterAuthorityUncertain]) {
    const steps: string[] = [];
    let isCurrent = true;
    const notify = async () => {
      steps.push('refresh');
      // The flag changes during the refresh, after the first currency check has passed. With
      // staysOpen false the second check fails, so the reload is never reached and the steps end
      // at 'refresh'.
      isCurrent = staysOpen;
    };
    const change = {
      ...place,
      receipt,
      isCurrent: () => isCurrent,
      notifyAuthorityReleased: notify,
      notifyAuthorityUncertain: notify,
      reloadAccess: async () => steps.push('reload'),
    };
    const answer = await after(change);
    expect(steps).toEqual(expected);
    // The reload callback returns what push returns, the new length of the array, hence a
    // reloadResult of 2. For a shorter list the expression is false, which is also the answer of a
    // discarded update.
    expect(answer).toEqual(expected.length === 2 && { ok: true, refreshResult: undefined, reloadResult: 2 });
  }
});

test.each([
  ['no receipt', null, { mutationKind: 'share-mode', sharingEnabled: false, sharingMode: null }],
  ['an unknown revision', { sharingMode: 'shared', boardRevision: null }, { sharingEnabled: true, revision: null }],
])('describes a change of the sharing mode with %s', (_, receipt, expected) => {
  const change = shareModeChange('user_1', 'b_1', 'proj_1', receipt);
  expect(change).toMatchObject({ ...place, ...expected });
  // toMatchObject tolerates extra keys, so the presence of revision is checked separately. A null
  // revision is kept as a key, while no receipt yields no key at all.
  expect('revision' in change).toBe('revision' in expected);
});

test('tells a change of the account from a change of the board', () => {
  const context = { accountScope: { userId: 'user_1', generation: 1 }, liveBoardId: 'b_1' };
  // Generation and board both differ here, which shows that a change of the account takes
  // precedence.
  const signedInAgain = { accountScope: { userId: 'user_1', generation: 2 }, liveBoardId: 'b_2' };
  expect(contextChange(context, signedInAgain)).toBe('account');
  expect(contextChange(context, { ...context, liveBoardId: 'b_2' })).toBe('board');
  expect(contextChange(context, { ...context })).toBeNull();
});
