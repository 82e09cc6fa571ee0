import { expect, test, vi } from 'vitest';
import { afterAuthorityReleased, contextChange, releasedPreparationAuthority } from './releasedPreparations.ts';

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
  expect(released?.revision).toBe(revision);
});

test('does not reload the access of a board that was opened again meanwhile', async () => {
  let isCurrent = true;
  const reloadAccess = vi.fn(async () => 'reloaded');
  const steps = { isCurrent: () => isCurrent, notifyAuthorityReleased: async () => 'refreshed', reloadAccess };
  expect(await afterAuthorityReleased(steps)).toEqual({
    ok: true,
    refreshResult: 'refreshed',
    reloadResult: 'reloaded',
  });
  const reopened = afterAuthorityReleased({
    ...steps,
    notifyAuthorityReleased: async () => {
      isCurrent = false;
      return 'refreshed';
    },
  });
  expect(await reopened).toBe(false);
  expect(reloadAccess).toHaveBeenCalledOnce();
});

test('tells a change of the account from a change of the board', () => {
  const context = { accountScope: { userId: 'user_1', generation: 1 }, liveBoardId: 'b_1' };
  const signedInAgain = { accountScope: { userId: 'user_1', generation: 2 }, liveBoardId: 'b_2' };
  expect(contextChange(context, signedInAgain)).toBe('account');
  expect(contextChange(context, { ...context, liveBoardId: 'b_2' })).toBe('board');
  expect(contextChange(context, { ...context })).toBeNull();
});
