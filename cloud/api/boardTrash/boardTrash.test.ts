/*
 * Runs the trash routes against a test cloud with a real set of rows: one personal board and one
 * team board, both managed by the same owner, and a stranger who has access to neither. The first
 * test takes each board through its whole life, passing on the lifecycle version that the previous
 * step produced. The second checks that the two kinds of trash and the teams stay apart. The rows
 * and users are created once and shared, so changes made by one test are visible to the next.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;
let stranger: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  owner = await server.signUp('owner@example.com');
  stranger = await server.signUp('stranger@example.com');
  const { sql } = server.cloud.database;
  await sql("insert into organizations (id, name) values ('org_1', 'Studio'), ('org_2', 'Other')");
  // The owner belongs to both organizations. The last test depends on this: its request for org_2
  // comes from a member, so what makes it fail is the board's team and not missing membership.
  await sql("insert into organization_members values ('org_1', $1, 'owner'), ('org_2', $1, 'owner')", [owner.id]);
  await sql(
    "insert into projects_v2 (id, user_id, org_id, scope_type, name) values ('personal_x', $1, null, 'personal', 'x'), ('teamproj_1', null, 'org_1', 'team', 'x')",
    [owner.id],
  );
  await sql(
    "insert into board_folders (id, project_id, name) values ('proj_1', 'personal_x', 'x'), ('teamfolder_1', 'teamproj_1', 'x')",
  );
  await sql(
    `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name) values
       ('board_1', $1, 'proj_1', 'proj_1', 'personal_x', 'Mine'),
       ('teamboard_1', null, 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Ours')`,
    [owner.id],
  );
});
afterAll(() => server.stop());

// The scope is sent as the query of the list and in the body of the emptying request, and it has
// to come back in the receipt. It is empty for personal boards, so their receipt must have no
// organizationId.
test.each([
  ['personal', 'board_1', {}],
  ['team', 'teamboard_1', { organizationId: 'org_1' }],
])('moves a %s board to the trash, restores it and purges it', async (kind, boardId, scope) => {
  const path = `/api/${kind}/boards/trash`;
  const listed = async (user: TestUser) => (await user.get(`${path}?${new URLSearchParams(scope)}`)).body;
  expect((await owner.get(`${path}/context?boardId=${boardId}`)).body).toMatchObject({
    success: true,
    receipt: { boardId, lifecycleVersion: 0 },
  });
  expect((await stranger.get(`${path}/context?boardId=${boardId}`)).body).toEqual({
    success: false,
    error: 'board_trash_not_found',
  });
  // Each move raises the version by one: 0 becomes 1 in the trash, 2 after restoring and 3 in the
  // trash again, which is the version that the purge has to name.
  const trashed = await owner.post(path, { boardId, expectedLifecycleVersion: 0 });
  expect(trashed.body).toMatchObject({
    success: true,
    receipt: { boardId, lifecycleVersion: 1, alreadyTrashed: false },
  });
  expect(await listed(owner)).toMatchObject({ receipt: { boards: [{ boardId, lifecycleVersion: 1 }] } });
  expect(await listed(stranger)).toMatchObject({ receipt: { boards: [] } });
  const restored = await owner.post(`${path}/restore`, { boardId, expectedLifecycleVersion: 1 });
  expect(restored.body).toMatchObject({ receipt: { lifecycleVersion: 2, alreadyRestored: false } });

  await owner.post(path, { boardId, expectedLifecycleVersion: 2 });
  const items = [{ boardId, expectedLifecycleVersion: 3 }];
  const emptied = await owner.post(`${path}/empty`, { ...scope, items });
  expect(emptied.body).toEqual({ success: true, receipt: { ...scope, purgedBoardIds: [boardId], skipped: [] } });
});

test('rejects requests for the other kind of trash, and keeps boards of other teams', async () => {
  // The first test has already purged this board, which doesn't matter here: the id fails the
  // pattern for personal boards before the database is asked.
  const wrongKind = await owner.post('/api/personal/boards/trash', {
    boardId: 'teamboard_1',
    expectedLifecycleVersion: 0,
  });
  expect(wrongKind).toMatchObject({ status: 400, body: { error: 'personal_board_trash_input_invalid' } });
  // The board starts out in the trash with version 1, the same version that the request names, so
  // the wrong organization is the one thing left to cause the skip.
  await server.cloud.database.sql(`insert into boards (id, project_id, board_folder_id, real_project_id, name, deleted_at, lifecycle_version)
    values ('teamboard_2', 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Ours', now(), 1)`);
  const items = [{ boardId: 'teamboard_2', expectedLifecycleVersion: 1 }];
  const emptied = await owner.post('/api/team/boards/trash/empty', { organizationId: 'org_2', items });
  expect(emptied.body.receipt).toMatchObject({
    purgedBoardIds: [],
    skipped: [{ boardId: 'teamboard_2', reason: 'not_found' }],
  });
});
