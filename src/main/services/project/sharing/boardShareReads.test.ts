/*
 * Runs the real shared-board reads over a fake client, so no server is needed. Each case hands
 * membership rows and board rows to backEnd, whose handler answers every request by its name and
 * records it in calls. The tests then check the resulting folder, the opened board, the requests
 * made or the error code. The last table calls composeSharedProject directly, because it needs no
 * client.
 */
import { expect, it } from 'vitest';
import { testParts } from '../testClient.ts';
import { composeSharedProject, fetchSharedBoardDetail, readSharedProject } from './boardShareReadRepository.ts';

/**
 * The version is a string here, while the first test expects the number 3, so the read has to
 * convert it.
 */
const membership = {
  board_id: 'board_1',
  owner_user_id: 'owner',
  member_user_id: 'user-1',
  status: 'active',
  access_origin: 'board',
  project_id: null,
  source_invite_id: 'invite-1',
  role: 'reviewer',
  state_version: '3',
  accepted_at: null,
};
const board = { id: 'board_1', user_id: 'owner', project_id: 'proj_theirs', revision: 2, node_count: 4, starred: true };

function backEnd(memberships: object[], rows: object[] = [board]) {
  // Any name other than the catalog and 'boards' is answered as a canvas query.
  const { account, calls } = testParts(({ name, query }) => {
    if (name === 'list_active_shared_board_catalog') return memberships;
    if (name === 'boards') return rows;
    const canvas = { id: 'cv1_board_1', board_id: 'board_1', name: 'Plan' };
    // The selected columns decide the answer: only a query that asks for nodes_json gets the nodes
    // and the joined board, so a list read cannot pick up board contents by accident.
    return [query.get('select')?.includes('nodes_json') ? { ...canvas, nodes_json: [{}], boards: board } : canvas];
  });
  return { ...account.getUserReadContext()!, calls };
}

it("shows shared boards in one folder, with their location in the owner's projects", async () => {
  const { client, userId } = backEnd([membership]);
  expect(await readSharedProject(client, userId)).toMatchObject({
    id: '__shared_with_me__',
    boardCount: 1,
    nodeCount: 4,
    readOnly: true,
    boards: [
      {
        projectId: '__shared_with_me__',
        ownerProjectId: 'proj_theirs',
        accessMode: 'shared-read-only',
        shareRole: 'reviewer',
        membershipStateVersion: 3,
        bodyLoaded: false,
        // Only the owner has starred it.
        starred: false,
      },
    ],
  });
  // The requested canvas is not the one the fake returns, so the board must open on its existing
  // canvas, cv1_board_1.
  const opened = await fetchSharedBoardDetail(client, userId, 'board_1', 'cv_trashed00');
  expect(opened).toMatchObject({ canvasId: 'cv1_board_1', nodes: [{}], sharedOwnerUserId: 'owner', bodyLoaded: true });
});

it('requests no data of a board that is not shared with the account', async () => {
  const { client, userId, calls } = backEnd([]);
  expect([await readSharedProject(client, userId), await fetchSharedBoardDetail(client, userId, 'board_1')]).toEqual([
    null,
    null,
  ]);
  // Two reads make two catalog requests and nothing else: without a membership, neither the boards
  // nor the canvases are queried.
  expect(calls.map(({ name }) => name)).toEqual(Array(2).fill('list_active_shared_board_catalog'));
});

// One bad row must fail the entire read instead of being left out. The revision 2147483648 is one
// more than a signed 32-bit integer can hold.
it.each<[string, object[], object[], string]>([
  ['an ended membership', [{ ...membership, status: 'revoked' }], [board], 'shared_membership_invalid'],
  ['access through a folder', [{ ...membership, access_origin: 'project' }], [board], 'shared_membership_invalid'],
  ['somebody else’s membership', [{ ...membership, member_user_id: 'x' }], [board], 'shared_membership_invalid'],
  ['a duplicated membership', [membership, membership], [board], 'shared_membership_duplicate'],
  ['a board of another owner', [membership], [{ ...board, user_id: 'x' }], 'shared_board_scope_invalid'],
  ['an impossible revision', [membership], [{ ...board, revision: 2147483648 }], 'shared_board_scope_invalid'],
  ['a board that was not requested', [membership], [{ ...board, id: 'board_2' }], 'shared_board_unrequested'],
])('rejects the whole list for %s', async (_name, memberships, rows, code) => {
  const { client, userId } = backEnd(memberships, rows);
  await expect(readSharedProject(client, userId)).rejects.toMatchObject({ code, boardId: expect.any(String) });
});

// The text 'soon' is not a time and must be ignored. In the first row the newest time comes first
// and in the second it comes last, so position cannot decide. Without a valid time the result is
// null.
it.each([
  [['2026-01-01T10:00:00Z', 'soon', '2026-01-01T09:00:00Z'], '2026-01-01T10:00:00Z'],
  [['soon', '2026-01-01T09:00:00Z'], '2026-01-01T09:00:00Z'],
  [[null], null],
])('uses the newest valid time of %j', (times, newest) => {
  const boards = times.map((updatedAt, index) => ({ id: `b${index}`, name: '', updatedAt }));
  expect(composeSharedProject(boards)?.updatedAt).toBe(newest);
});
