/*
 * Tests the trash clients for personal and team boards against a prepared requestJson, a test
 * session and a mocked local cache, so that neither a network nor a database is needed. The cases
 * cover emptying in batches, refusing input before anything is sent, matching receipts to the
 * request, and account changes during a request. The session state and the cache mocks are shared
 * by all cases in the file. A change in one case, such as a raised generation, therefore stays
 * visible in the following ones.
 */
import { expect, it, vi } from 'vitest';
import type { TrashItem } from '../../../../shared/channels/personalBoardTrash.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { RequestJson } from '../../ai/server/paidAiServerClient.ts';
import { createTestSessions } from '../testClient.ts';
import { createPersonalBoardTrashClient } from './personalBoardTrashClient.ts';
import { createTeamBoardTrashClient } from './teamBoardTrashClient.ts';

// Failed cache updates are logged as warnings, and one case below causes such a failure.
vi.spyOn(console, 'warn').mockImplementation(() => {});
const { sessions: auth, held } = createTestSessions();
/**
 * The generation 7 differs from the session's own count, which starts at 0. The calls are still
 * accepted, which shows that the page's count isn't compared with the session's.
 */
const account = { expectedAccountScope: { userId: 'user-1', generation: 7 } };
/**
 * The 45 items need three requests, two full ones of 20 and a last one of 5, so a failure can be
 * placed before, between or after full batches.
 */
const items = Array.from({ length: 45 }, (_, index) => ({ boardId: `board_${index}`, expectedLifecycleVersion: 1 }));
const cache = {
  applyPersonalBoardTrashReceiptToSqlite: vi.fn(async () => ({ skipped: false })),
  removePurgedPersonalBoardsFromSqlite: vi.fn(async () => ({ removed: 0 })),
};

/** Purges all requested items, unless the test case gives another answer for the nth request. */
function clientWith(answers: Record<number, (items: TrashItem[]) => unknown> = {}) {
  const sizes: number[] = [];
  const requestJson: RequestJson = async (_path, { body }) => {
    const { items: asked } = body as { items: TrashItem[] };
    sizes.push(asked.length);
    const purge = () => ({
      success: true,
      receipt: { purgedBoardIds: asked.map(({ boardId }) => boardId), skipped: [] },
    });
    return (answers[sizes.length] ?? purge)(asked);
  };
  return { client: createPersonalBoardTrashClient({ requestJson, auth, cache }), sizes };
}
const fail = () => {
  throw codedError('http_503');
};

it('empties the trash in steps, and reports which items were not sent after an error', async () => {
  const whole = clientWith();
  expect(await whole.client.empty({ ...account, items })).toMatchObject({ receipt: { unsent: 0 }, cacheSynced: true });
  expect(whole.sizes).toEqual([20, 20, 5]);

  // The first 20 boards are purged and the second request fails. The 20 items of the failed
  // request and the 5 after it count as unsent, which gives 25.
  const broken = await clientWith({ 2: fail }).client.empty({ ...account, items });
  expect(broken.receipt).toMatchObject({ unsent: 25, skipped: [] });
  expect(broken.receipt.purgedBoardIds).toHaveLength(20);
  // If the first request fails, nothing has been achieved that could be reported, so the error
  // itself is passed on.
  await expect(clientWith({ 1: fail }).client.empty({ ...account, items })).rejects.toThrow('http_503');
  // A batch in which everything was skipped doesn't count as progress. The refusal of the second
  // request is therefore thrown, and not turned into a partial receipt.
  const skipAll = (asked: TrashItem[]) => ({
    success: true,
    receipt: { purgedBoardIds: [], skipped: asked.map(({ boardId }) => ({ boardId, reason: 'stale' })) },
  });
  const onlySkipped = clientWith({ 1: skipAll, 2: () => ({ success: false, error: 'busy' }) });
  await expect(onlySkipped.client.empty({ ...account, items })).rejects.toThrow('busy');
  // A receipt that names a board outside the request is an error even after a successful first
  // batch, unlike a failed request at the same place.
  const foreign = clientWith({ 2: () => ({ success: true, receipt: { purgedBoardIds: ['board_x'], skipped: [] } }) });
  await expect(foreign.client.empty({ ...account, items })).rejects.toThrow('personal_board_trash_result_invalid');
});

it('sends nothing for invalid items or accounts', async () => {
  const { client, sizes } = clientWith();
  // Zero, a fraction and a numeric string are all refused. The input has no account scope, so the
  // expected code also shows that items are checked before the account.
  for (const expectedLifecycleVersion of [0, 1.5, '3']) {
    const asked = client.empty({ items: [{ boardId: 'board_1', expectedLifecycleVersion }] });
    await expect(asked).rejects.toThrow('personal_board_trash_input_invalid');
  }
  // The generation equals the session's count here, so the different user id is the reason for the
  // refusal.
  const foreign = { expectedAccountScope: { userId: 'user-2', generation: 0 } };
  await expect(client.empty({ ...foreign, items })).rejects.toThrow('personal_board_trash_account_changed');
  expect(sizes).toEqual([]);
});

it('applies only confirmed changes to the local copy, and discards answers for an account that has signed out', async () => {
  // Version 3 confirms a step that expected version 2. The first call expects 1 and would need 2,
  // so its receipt is refused.
  const receipt = {
    boardId: 'board_1',
    lifecycleVersion: 3,
    deletedAt: '2026-01-01T00:00:00Z',
    purgeAfter: '2026-02-01T00:00:00Z',
    alreadyTrashed: false,
  };
  const requestJson = vi.fn<RequestJson>(async () => ({ success: true, receipt }));
  const client = createPersonalBoardTrashClient({ requestJson, auth, cache });
  const step = { ...account, boardId: 'board_1', expectedLifecycleVersion: 1 };
  await expect(client.trash(step)).rejects.toThrow('personal_board_trash_result_invalid');
  // This relies on the earlier cases just emptying the trash, which uses the other cache function.
  expect(cache.applyPersonalBoardTrashReceiptToSqlite).not.toHaveBeenCalled();

  // The failure applies to one call. The first result therefore has cacheSynced: false, while the
  // second comes back without that field.
  cache.applyPersonalBoardTrashReceiptToSqlite.mockRejectedValueOnce(new Error('disk full'));
  const second = { ...step, expectedLifecycleVersion: 2 };
  expect(await client.trash(second)).toEqual({ success: true, receipt, cacheSynced: false });
  expect(await client.trash(second)).toEqual({ success: true, receipt });
  // The account changes while the request is running, so even a valid, matching receipt must not
  // reach the page.
  requestJson.mockImplementationOnce(async () => {
    held.generation += 1;
    return { success: true, receipt };
  });
  await expect(client.trash(second)).rejects.toThrow('personal_board_trash_account_changed');
});

it('returns the answers about a team unchanged, and empties only the requested organization', async () => {
  const requestJson = vi.fn<RequestJson>(async () => ({ success: false, error: 'board_trash_stale' }));
  const client = createTeamBoardTrashClient({ requestJson, auth });
  // The team client hands a refusal back as an answer, whereas the personal client throws it.
  expect(await client.trash({ ...account, boardId: 'teamboard_1' })).toEqual({
    success: false,
    error: 'board_trash_stale',
  });
  // The receipt names org_2 although org_1 was to be emptied, so it is refused even though its
  // lists are empty.
  const receipt = { organizationId: 'org_2', purgedBoardIds: [], skipped: [] };
  requestJson.mockResolvedValue({ success: true, receipt });
  const asked = {
    ...account,
    organizationId: 'org_1',
    items: [{ boardId: 'teamboard_1', expectedLifecycleVersion: 1 }],
  };
  await expect(client.empty(asked)).rejects.toThrow('team_board_trash_result_invalid');
  await expect(client.empty({ ...asked, organizationId: 'x' })).rejects.toThrow('team_board_trash_input_invalid');
});
