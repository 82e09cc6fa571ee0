/** Creates a board for tests, with its owner, a guest who may edit it, and a stranger. */
import { randomUUID } from 'node:crypto';
import { startForTest } from './testing.ts';

export const BOARD = 'board_1';

export type TestAccount = Awaited<ReturnType<typeof startWithBoard>>['owner'];

export async function startWithBoard() {
  const cloud = await startForTest();
  const owner = await cloud.signUp('owner@example.com');
  const guest = await cloud.signUp('guest@example.com');
  const stranger = await cloud.signUp('stranger@example.com');
  const { sql } = cloud.backEnd.database;
  await owner.client.rpc('create_project_catalog_entry', {
    p_expected_user_id: owner.userId,
    p_project_id: 'proj_1',
    p_name: 'Work',
  });
  await sql(
    "insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name) values ($1, $2, 'proj_1', 'proj_1', $3, 'Lobby')",
    [BOARD, owner.userId, `personal_${owner.userId}`],
  );
  await sql('insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $3)', [
    BOARD,
    guest.userId,
    randomUUID(),
  ]);
  return { cloud, owner, guest, stranger };
}
