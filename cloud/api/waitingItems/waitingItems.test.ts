/*
 * Follows waiting photos from their arrival to the moment when a program starts to place them. The
 * owner creates a board, three photos are inserted for it in SQL, and the counts are then read as
 * the owner and as a stranger.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startTestCloud } from '../testCloud.ts';
import { family } from './index.ts';

test('counts the photos that wait for each board, but not those that a program is adding', async () => {
  const server = await startTestCloud(family);
  onTestFinished(() => server.stop());
  const [owner, stranger] = [await server.signUp('owner@example.com'), await server.signUp('stranger@example.com')];
  const { sql, asUser } = server.cloud.database;
  const board = { id: 'board_house', canvas_id: 'cv1_board_house', nodes_json: [] };
  // Runs as the owner, since the board has to belong to that account for the counts below to
  // differ.
  await asUser(owner.id, async (user) => {
    await user.sql("select create_project_catalog_entry($1, 'proj_1', 'Work')", [owner.id]);
    await user.sql("select create_private_board_snapshot($1, 'proj_1', $2)", [owner.id, board]);
  });
  // The series from 1 to 3 inserts three rows, which is the count expected below.
  await sql(
    `insert into api.waiting_photos (id, board_id, canvas_id, asset_id, mime_type, photo_date)
     select gen_random_uuid(), $1, $2, 'photo', 'image/png', '20260101' from generate_series(1, 3)`,
    [board.id, board.canvas_id],
  );
  const count = async ({ get }: typeof owner) =>
    (await get(`/api/board-items/waiting-photos?boardId=${board.id}`)).body.boards;
  expect(await count(owner)).toEqual([{ canvasId: board.canvas_id, count: 3 }]);
  // A board of somebody else is left out of the list; the request itself doesn't fail.
  expect(await count(stranger)).toEqual([]);
  await asUser(owner.id, (user) =>
    user.sql('select rpc_mobile_photo_pending_placements($1, $2, gen_random_uuid())', [board.id, board.canvas_id]),
  );
  // A board whose photos are all being placed disappears from the list and isn't reported with a
  // count of 0.
  expect(await count(owner)).toEqual([]);
});
