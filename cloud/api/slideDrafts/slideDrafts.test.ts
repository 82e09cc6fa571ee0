/*
 * Sends slide drafts to the real route and checks which ones it stores and which it refuses. The
 * setup creates one private board that shows a single picture, and the tests share both. They run
 * in order and change that state: the second test shares the board, and it stays shared for the
 * third.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

const BOARD = 'board_12345678';
const PICTURE = 'a'.repeat(64);

let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  owner = await server.signUp('owner@example.com');
  await server.cloud.database.asUser(owner.id, async ({ sql }) => {
    await sql("select create_project_catalog_entry($1, 'proj_1', 'Work')", [owner.id]);
    // The node refers to the picture, which is what makes its id known on the board when a draft
    // is validated.
    const shown = [{ id: 'n', data: { assetId: PICTURE } }];
    await sql("select create_private_board_snapshot($1, 'proj_1', $2)", [
      owner.id,
      { id: BOARD, canvas_id: `cv1_${BOARD}`, nodes_json: shown },
    ]);
  });
});
afterAll(() => server.stop());

const image = (assetId: string) => ({ type: 'image', x: 0, y: 0, w: 10, h: 10, assetId });
/**
 * Without elements, this is still a draft with one empty page, which the route accepts.
 */
const draftOf = (...elements: object[]) => ({ format: 'tarvexbrd.slides.v1', title: 'Concept', pages: [{ elements }] });
/**
 * `more` is spread last, so a test can replace the default draft or add fields such as
 * `documentId`.
 */
const leave = (user: TestUser, more: object) =>
  user.post('/api/markup/slide-drafts', { boardId: BOARD, clientName: 'Sketcher', draft: draftOf(), ...more });

test('stores a valid draft for its board', async () => {
  const draft = draftOf(image(PICTURE));
  expect(await leave(owner, { draft })).toMatchObject({ status: 200, body: { success: true } });
  const rows = await server.cloud.database.sql('select client_name, title, page_count, draft from api.slide_drafts');
  expect(rows).toEqual([{ client_name: 'Sketcher', title: 'Concept', page_count: 1, draft }]);
});

test('rejects a private picture of another member that was added by its id', async () => {
  const member = await server.signUp('member@example.com');
  const { sql } = server.cloud.database;
  // Makes the owner the only account with a stored copy of the picture. The board alone no longer
  // proves access once it is shared.
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, $1, 'png', 'image/png', 3)`,
    [PICTURE, owner.id],
  );
  await sql(`select internal.write_sharing_mode($1, 'shared'), internal.join_board($1, $2, 'reviewer', $2)`, [
    ...[BOARD, member.id],
  ]);
  // The member places the picture on the board knowing nothing but its id, which must not make it
  // readable for them.
  await sql('select internal.put_pictures_on_board($1, $2, $3)', [BOARD, member.id, [PICTURE]]);
  const draft = draftOf(image(PICTURE));
  // The same draft gets two answers: 422 for the member, to whom the picture counts as unknown,
  // and 200 for its owner.
  expect([(await leave(member, { draft })).status, (await leave(owner, { draft })).status]).toEqual([422, 200]);
});

test('rejects invalid drafts, and drafts for a missing board or document', async () => {
  const stranger = await server.signUp('stranger@example.com');
  expect(await leave(owner, { draft: draftOf(image('b'.repeat(64))) })).toMatchObject({
    status: 422,
    body: { error: 'slide_draft_invalid', message: expect.stringContaining('보드에 없는 그림입니다') },
  });
  // The board is checked before the draft, so an account without access learns nothing about
  // either.
  expect(await leave(stranger, {})).toMatchObject({ status: 404, body: { error: 'board_not_found' } });
  // The draft itself is valid here. The 404 comes from the insert, which adds no row if the
  // document isn't on the board.
  expect(await leave(owner, { documentId: 'drawing_gone' })).toMatchObject({ status: 404 });
});
