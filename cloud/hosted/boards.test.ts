/*
 * Exercises the stored procedures and tables for folders, projects, boards and their copies
 * against a running back end, mostly through the clients of two accounts and with direct SQL where
 * a state has to be forced. One back end serves all tests, so rows survive from one test to the
 * next: the trash test expects a project that the folder test deleted. The helpers at the top
 * build valid requests, and each test overrides only the part it is about.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { buildPhotoCard, photoItemIdFromCard } from '../../src/shared/board/nodes/boardPhotoDrop.ts';
import { startForTest, type TestBackEnd } from './testing.ts';

type Account = Awaited<ReturnType<TestBackEnd['signUp']>>;

let cloud: TestBackEnd;
let mina: Account;
let other: Account;

// The first account owns the two folders that most tests use. The second owns nothing at first and
// serves as the stranger, and in some tests as an invited member.
beforeAll(async () => {
  cloud = await startForTest();
  mina = await cloud.signUp('mina@example.com');
  other = await cloud.signUp('other@example.com');
  await createFolder(mina, 'proj_default', '__default__');
  await createFolder(mina, 'proj_house', 'House');
});
afterAll(() => cloud.stop());

/**
 * Has the shape of a picture id, 64 characters. No file needs to exist for it, except where a test
 * inserts an asset row.
 */
const picture = 'a'.repeat(64);
const node = (id: string) => ({ id, type: 'mediaNode', data: { assetId: picture }, z: 1.0 });

/**
 * The name '__default__' selects the procedure for the default folder; any other name goes to the
 * one for ordinary folders.
 */
function createFolder({ client, userId }: Account, id: string, name: string) {
  const procedure = name === '__default__' ? 'create_default_project_catalog_entry' : 'create_project_catalog_entry';
  return client.rpc(procedure, { p_expected_user_id: userId, p_project_id: id, p_name: name });
}

/** Returns the row that the program sends for a new project. */
function boardRow(id: string, changes: object = {}) {
  // The owner and the folder are fixed to the first account and proj_house unless the changes
  // replace them. The fixed creation time lets a test compare it, and the first canvas gets the id
  // 'cv1_' plus the board id.
  return {
    id,
    user_id: mina.userId,
    project_id: 'proj_house',
    name: id,
    starred: false,
    unsaved: false,
    thumbnail_asset_id: null,
    node_count: 1,
    nodes_json: [node('n1')],
    edges_json: [],
    draw_strokes_map_json: {},
    planning_json: {},
    schema_version: 1,
    created_at: '2026-01-02T03:04:05.678Z',
    canvas_id: `cv1_${id}`,
    ...changes,
  };
}

/**
 * The folder argument stays proj_house for every account, so a call for the second account names a
 * folder that it does not own.
 */
function createBoard(id: string, changes: object = {}, account = mina) {
  return account.client.rpc('create_private_board_snapshot', {
    p_user_id: account.userId,
    p_project_id: 'proj_house',
    p_row: boardRow(id, changes),
  });
}

/**
 * Sends a save that is valid by default and replaces the content by the node n2. Entries in
 * payload change the saved content, entries in changes replace arguments of the procedure. The
 * result is the error message if the call failed, and otherwise the status with the revision on
 * the server, such as ['saved', 1].
 */
async function save(id: string, expected: number, payload: object = {}, changes: object = {}) {
  const { data, error } = await mina.client.rpc('save_board_snapshot_cas', {
    p_user_id: mina.userId,
    p_board_id: id,
    p_project_id: 'proj_house',
    p_expected_revision: expected,
    p_payload: { canvas_id: `cv1_${id}`, nodes_json: [node('n2')], node_count: 1, ...payload },
    ...changes,
  });
  return error ? error.message : [data.status, data.server_revision];
}

/**
 * Gives null when the row does not exist or is not visible, because single() then reports an error
 * without data.
 */
const readBoard = async (id: string) => (await mina.client.from('boards').select().eq('id', id).single()).data;

test('creates a folder once and adds it to both tables', async () => {
  const receipt = (await createFolder(mina, 'proj_new', 'New')).data;
  expect(receipt).toEqual({
    project_id: 'proj_new',
    project_name: 'New',
    is_default: false,
    owner_user_id: mina.userId,
    workspace_id: `personal_${mina.userId}`,
    folder_id: 'proj_new',
    created_at: expect.any(String),
    updated_at: expect.any(String),
    already_existed: false,
  });
  // A repeated request succeeds but keeps the first name, so a client may send it again after a
  // lost answer.
  expect((await createFolder(mina, 'proj_new', 'Again')).data).toMatchObject({
    project_name: 'New',
    already_existed: true,
  });
  // The rename goes to projects and is read from board_folders, which shows that the two stay in
  // step. In board_folders, project_id holds the personal workspace and not the folder.
  await mina.client.from('projects').update({ name: 'Renamed' }).eq('id', 'proj_new');
  expect(
    (await mina.client.from('board_folders').select('name, project_id').eq('id', 'proj_new').single()).data,
  ).toEqual({
    name: 'Renamed',
    project_id: `personal_${mina.userId}`,
  });
  // Folder ids are unique across accounts, so the second account cannot take one that the first
  // already uses.
  expect((await createFolder(other, 'proj_new', 'Mine')).error?.message).toBe('project_catalog_project_id_taken');
  // The expected user must be the signed-in one, whatever folder is named.
  const foreign = await other.client.rpc('create_project_catalog_entry', {
    p_expected_user_id: mina.userId,
    p_project_id: 'proj_x',
    p_name: 'x',
  });
  expect(foreign.error?.message).toBe('account_mismatch');
});

test('lists show the first picture that is not rotated on the board', async () => {
  // The rotated node comes first and has its own picture, so taking simply the first node would
  // give 'b' repeated instead of 'a'.
  const rotated = { ...node('n0'), data: { assetId: 'b'.repeat(64), rotation: 90 } };
  await createBoard('board_rotated', { nodes_json: [rotated, node('n1')] });
  expect(await readBoard('board_rotated')).toMatchObject({ catalog_thumbnail_asset_id: picture });
  // With nothing but rotated pictures, the list falls back to the rotated one rather than showing
  // none.
  await createBoard('board_all_rotated', { nodes_json: [rotated] });
  expect(await readBoard('board_all_rotated')).toMatchObject({ catalog_thumbnail_asset_id: rotated.data.assetId });
});

test('creates a project together with its first board, and never reuses its id', async () => {
  const { data } = await createBoard('board_new');
  expect(data).toMatchObject({
    board_id: 'board_new',
    current_project_id: 'proj_house',
    current_real_project_id: `personal_${mina.userId}`,
    server_revision: 0,
  });
  // Compared as points in time, because the database may write the same moment in another format.
  expect(Date.parse(data.server_created_at)).toBe(Date.parse('2026-01-02T03:04:05.678Z'));
  const canvases = await mina.client
    .from('board_canvases')
    .select('id, name, nodes_json')
    .eq('board_id', 'board_new')
    .is('deleted_at', null);
  expect(canvases.data).toEqual([{ id: 'cv1_board_new', name: 'board_new', nodes_json: [node('n1')] }]);
  expect(await readBoard('board_new')).toMatchObject({
    references_synced_revision: null,
    catalog_thumbnail_asset_id: picture,
    home_library: false,
  });
  // 23505 is the Postgres code for a violated unique constraint.
  expect((await createBoard('board_new')).error?.code).toBe('23505');
  expect((await createBoard('board_old', { canvas_id: null })).error?.message).toBe('app_update_required');
  // Covers an empty id, forbidden characters, an id of 201 characters ('board_' plus 195) and
  // names that every JavaScript object inherits, which could be mistaken for existing entries in a
  // lookup.
  for (const id of ['', 'board_:x', 'board_ x', `board_${'x'.repeat(195)}`, 'isPrototypeOf', '__proto__']) {
    expect((await createBoard(id)).error?.message, `the id "${id}"`).toBe('board_id_invalid');
  }
  expect((await createBoard('board_theirs', {}, other)).error?.message, 'a folder of somebody else').toBe(
    'project_not_found',
  );
  // 42501 is the Postgres code for a missing privilege. Even the owner may not update the table
  // directly.
  const directly = await mina.client.from('boards').update({ name: 'x' }).eq('id', 'board_new');
  expect(directly.error?.code, 'rows change through procedures alone').toBe('42501');
});

test('saves only on top of the current revision, and keeps the content after a rejected save', async () => {
  await createBoard('board_save');
  expect(await save('board_save', 0, { nodes_json: [node('first')] })).toEqual(['saved', 1]);
  // All these saves start while the array is built and run side by side. That works because each
  // of them must be rejected, so none moves the revision away from 1 for the others.
  const cases: [string, Promise<unknown>, unknown][] = [
    ['older revision', save('board_save', 0), ['stale', 1]],
    ['no revision', save('board_save', null as never), ['stale', 1]],
    ['another folder', save('board_save', 1, {}, { p_project_id: 'proj_default' }), ['scope_mismatch', 1]],
    ['unknown row', save('board_none', 0), ['not_found', null]],
    ['unknown canvas', save('board_save', 1, { canvas_id: 'cv_12345678' }), 'board_canvas_not_found'],
    ['unknown key', save('board_save', 1, { revision: 9 }), 'board_save_payload_invalid'],
    ['without a canvas', save('board_save', 1, { canvas_id: '' }), 'app_update_required'],
    ['another account', save('board_save', 1, {}, { p_user_id: other.userId }), 'account_mismatch'],
    ['a version of the trash that never was', save('board_save', 1, { expectedLifecycleVersion: 2 }), ['stale', 1]],
  ];
  for (const [name, answer, expected] of cases) expect(await answer, name).toEqual(expected);
  // With this row present, a save that names the current revision 1 is refused as well.
  await cloud.backEnd.database.sql("insert into board_share_settings values ('board_save', 'solo', 1)");
  expect(await save('board_save', 1)).toBe('board_collaboration_snapshot_body_write_blocked');
  // The rejected saves carried the node n2, so finding 'first' proves that none of them wrote its
  // content.
  const body = await mina.client.from('board_canvases').select('nodes_json').eq('id', 'cv1_board_save').single();
  expect(body.data?.nodes_json).toEqual([node('first')]);
});

test('accepts exactly one of several simultaneous saves', async () => {
  await createBoard('board_race');
  // All three build on revision 0. The first to get through raises it to 1, which makes the other
  // two stale. Which one wins is open, hence the sorting.
  const outcomes = await Promise.all(['a', 'b', 'c'].map((id) => save('board_race', 0, { nodes_json: [node(id)] })));
  expect(outcomes.map((outcome) => outcome[0]).sort()).toEqual(['saved', 'stale', 'stale']);
});

// The revision goes from 0 to 1 with the name, to 2 with the thumbnail, to 3 with the opening time
// and to 4 with the move. Each call has to name the value that the previous one left.
test('checks the revision when the name, star or folder changes, and keeps the reference state', async () => {
  await createBoard('board_meta');
  // Marks the references as settled, so the test can tell changes that keep this state from
  // changes that reset it.
  await cloud.backEnd.database.sql("select internal.settle_board_references('board_meta')");
  const change = async (expected: number, patch: object) =>
    (
      await mina.client.rpc('update_board_metadata_cas', {
        p_user_id: mina.userId,
        p_board_id: 'board_meta',
        p_project_id: 'proj_house',
        p_expected_revision: expected,
        p_patch: patch,
      })
    ).data;
  // A new name touches no picture, so the settled state moves along to revision 1 instead of being
  // lost.
  expect(await change(0, { name: 'Named', starred: true })).toMatchObject({
    status: 'saved',
    server_revision: 1,
    references_synced_revision: 1,
  });
  expect(await change(0, { name: 'Late' })).toMatchObject({ status: 'stale', server_revision: 1 });
  // A new thumbnail can refer to another picture, so the references count as unsettled again.
  expect(await change(1, { thumbnail_asset_id: picture })).toMatchObject({
    status: 'saved',
    references_synced_revision: null,
  });
  const editedAt = async () =>
    (await mina.client.from('boards').select('updated_at').eq('id', 'board_meta').single()).data;
  const edited = await editedAt();
  // Opening a project raises its revision but leaves updated_at alone, so it does not look edited.
  await change(2, { last_opened_at: new Date().toISOString() });
  expect(await editedAt()).toEqual(edited);
  const move = async (expected: number, target: string, from = 'proj_house') =>
    (
      await mina.client.rpc('move_board_cas', {
        p_user_id: mina.userId,
        p_board_id: 'board_meta',
        p_from_project_id: from,
        p_target_project_id: target,
        p_expected_revision: expected,
      })
    ).data;
  // The refused move leaves the revision at 3, so the next call can use the same number.
  expect(await move(3, 'proj_nowhere')).toMatchObject({ status: 'target_not_found' });
  expect(await move(3, 'proj_default')).toMatchObject({
    status: 'saved',
    server_revision: 4,
    current_project_id: 'proj_default',
    current_board_folder_id: 'proj_default',
    current_real_project_id: `personal_${mina.userId}`,
    references_synced_revision: null,
  });
  // This call has both an old revision and the wrong source folder, since the project is in
  // proj_default by now. The answer names the folder, so that check takes precedence.
  expect(await move(3, 'proj_default')).toMatchObject({ status: 'scope_mismatch', current_project_id: 'proj_default' });
  expect(await readBoard('board_meta')).toMatchObject({ name: 'Named', starred: true, thumbnail_asset_id: picture });
});

test('moves the projects of a deleted folder, including those in the trash', async () => {
  await createFolder(mina, 'proj_gone', 'Gone');
  for (const id of ['board_g1', 'board_g2'])
    await mina.client.rpc('create_private_board_snapshot', {
      p_user_id: mina.userId,
      p_project_id: 'proj_gone',
      p_row: boardRow(id),
    });
  // The second call sends the same mutation id again and is reported as already deleted. The
  // counts in the first answer are what remains in the folder: two projects minus one.
  const remove = { p_user_id: mina.userId, p_board_id: 'board_g2', p_mutation_id: 'm1' };
  expect((await mina.client.rpc('delete_board', remove)).data).toEqual([
    { deleted_board_id: 'board_g2', project_id: 'proj_gone', board_count: 1, node_count: 1, already_deleted: false },
  ]);
  expect((await mina.client.rpc('delete_board', remove)).data).toMatchObject([{ already_deleted: true }]);
  expect((await other.client.rpc('delete_board', { ...remove, p_user_id: other.userId })).error?.message).toBe(
    'board_not_found',
  );
  const drop = (id: string, target: string) =>
    mina.client.rpc('delete_project_move_boards', {
      p_project_id: id,
      p_target_project_id: target,
      p_user_id: mina.userId,
    });
  // The default folder cannot be deleted, even with a valid target.
  expect((await drop('proj_default', 'proj_gone')).error?.message).toBe('project_delete_refused');
  // Counted here because an earlier test moved board_meta into the default folder. Projects in the
  // trash are left out, as in the target count below.
  const before = (await mina.client.from('boards').select('id').eq('project_id', 'proj_default').is('deleted_at', null))
    .data!.length;
  const { updated_at: editedAt } = await readBoard('board_g1');
  // Two projects move, but only board_g1 adds to the target count because board_g2 is in the
  // trash. With one project there before, the result is 2. The node count is the same number
  // because each of these projects has one node.
  expect((await drop('proj_gone', 'proj_default')).data).toEqual([
    {
      deleted_project_id: 'proj_gone',
      moved_board_count: 2,
      target_board_count: before + 1,
      target_node_count: before + 1,
    },
  ]);
  expect((await drop('proj_gone', 'proj_default')).error?.message).toBe('source_project_not_found');
  expect(await readBoard('board_g2')).toMatchObject({ project_id: 'proj_default', board_folder_id: 'proj_default' });
  // Moving along with a deleted folder must not make a project look recently edited.
  expect((await readBoard('board_g1')).updated_at, 'not an edit').toBe(editedAt);
});

test('keeps a project in the trash until it is purged or expires', async () => {
  for (const id of ['board_t1', 'board_t2']) await createBoard(id);
  const { database } = cloud.backEnd;
  // Runs a function of the internal schema as the given account. The statement becomes part of the
  // SQL text, so values that vary belong in the parameters.
  const call = async (statement: string, values: unknown[], account = mina) =>
    (
      await database.asUser(account.userId, ({ sql }) =>
        sql<{ answer: unknown }>(`select ${statement} as answer`, values),
      )
    )[0]!.answer;
  // Moves a project into the trash or out of it. The version counts these changes apart from the
  // content revision: trashing gives 1, restoring 2 and trashing again 3.
  const trashed = (id: string, version: number, into: boolean, account = mina) =>
    call('internal.set_board_trashed($1, $2, $3)', [id, version, into], account);
  expect(await trashed('board_t1', 0, true)).toMatchObject({
    boardId: 'board_t1',
    projectId: 'proj_house',
    lifecycleVersion: 1,
    alreadyTrashed: false,
    purgeAfter: expect.any(String),
  });
  // The version 0 is out of date by now, yet the repeated request is accepted because the project
  // is already where it should be.
  expect(await trashed('board_t1', 0, true), 'repeated').toMatchObject({ lifecycleVersion: 1, alreadyTrashed: true });
  // Restoring with a version that does not match is refused, so the project is still in the trash
  // for the checks below.
  expect(await trashed('board_t1', 5, false)).toMatchObject({ error: 'board_trash_stale' });
  expect(await trashed('board_t1', 1, false, other)).toEqual({ error: 'board_trash_not_found' });
  // The content revision 0 is correct, but a project in the trash accepts no saves.
  expect(await save('board_t1', 0)).toEqual(['tombstoned', 0]);
  // The second entry, board_g2, was put into the trash by the test before this one.
  expect(await call('internal.board_trash()', [])).toMatchObject([{ boardId: 'board_t1' }, { boardId: 'board_g2' }]);
  expect(await trashed('board_t1', 1, false)).toMatchObject({ lifecycleVersion: 2, alreadyRestored: false });
  // After a restore, a matching content revision is not enough. A save must also name the
  // lifecycle version 2, which shows that the program knows about the time in the trash.
  expect(await save('board_t1', 0), 'a program that knows no trash').toEqual(['stale', 0]);
  expect(await save('board_t1', 0, { expectedLifecycleVersion: 2 })).toEqual(['saved', 1]);

  await trashed('board_t1', 2, true);
  // The second project was never put into the trash. It is reported as skipped and does not stop
  // the first from being purged.
  const items = [
    { boardId: 'board_t1', expectedLifecycleVersion: 3 },
    { boardId: 'board_t2', expectedLifecycleVersion: 1 },
  ];
  expect(await call('internal.purge_boards($1)', [items])).toEqual({
    purgedBoardIds: ['board_t1'],
    skipped: [{ boardId: 'board_t2', reason: 'not_trashed' }],
  });
  await trashed('board_t2', 0, true);
  // Moves the deadline to the present instead of waiting for it; the purge runs in a later
  // statement, when the deadline has been reached.
  await database.sql("update boards set purge_after = now() where id = 'board_t2'");
  await database.sql('select internal.purge_expired_boards()');
  expect(await readBoard('board_t2')).toBeNull();
});

test('creates, renames, reorders and deletes boards of a project, and returns the new list each time', async () => {
  await createBoard('board_c');
  const call = async (name: string, values: object, account = mina) => {
    const { data, error } = await account.client.rpc(`rpc_board_canvas_${name}`, { p_board_id: 'board_c', ...values });
    // Failures arrive in two forms. An error of the procedure becomes its message, while a refusal
    // is ordinary data with success false and still contains the current list. The list is reduced
    // to names to make the order easy to compare.
    return error?.message ?? { ...data, canvases: data.canvases.map((canvas: { name: string }) => canvas.name) };
  };
  const second = { p_canvas_id: 'cv_second000', p_name: 'Second' };
  expect(await call('create', second)).toMatchObject({
    success: true,
    boardId: 'board_c',
    revision: 0,
    canvasId: 'cv_second000',
    canvases: ['board_c', 'Second'],
  });
  // The same id sent twice creates one board and not two.
  expect(await call('create', second), 'repeated').toMatchObject({ success: true, canvases: ['board_c', 'Second'] });
  expect(await call('create', second, other)).toBe('board_not_found');
  // Spaces around the name are removed.
  expect(await call('rename', { p_canvas_id: 'cv1_board_c', p_name: ' First ' })).toMatchObject({
    canvases: ['First', 'Second'],
  });
  expect(await call('reorder', { p_canvas_ids: ['cv_second000', 'cv1_board_c'] })).toMatchObject({
    success: true,
    canvases: ['Second', 'First'],
  });
  // After the reordering the empty board Second comes first, so the list has no picture to show,
  // although the other board still contains one.
  expect(await readBoard('board_c'), 'lists show the first board').toMatchObject({ catalog_thumbnail_asset_id: null });
  // The new order must name all boards. Leaving one out is refused, since the caller has probably
  // not seen the current list.
  expect(await call('reorder', { p_canvas_ids: ['cv_second000'] })).toMatchObject({
    success: false,
    error: 'board_canvas_order_stale',
  });
  // Boards without a picture are absent from this answer, so Second has no entry.
  expect((await mina.client.rpc('read_board_canvas_thumbnails', { p_board_id: 'board_c' })).data).toEqual([
    { canvas_id: 'cv1_board_c', asset_id: picture },
  ]);
  expect(await call('trash', { p_canvas_id: 'cv_second000', p_expected_revision: 4 })).toMatchObject({
    error: 'board_canvas_stale',
    revision: 0,
  });
  // The revision is still 0 here, so creating, renaming and reordering did not raise it. Deleting
  // a board does.
  expect(await call('trash', { p_canvas_id: 'cv_second000', p_expected_revision: 0 })).toMatchObject({
    success: true,
    revision: 1,
    canvases: ['First'],
  });
  // The repeated deletion succeeds and leaves the revision at 1.
  expect(await call('trash', { p_canvas_id: 'cv_second000', p_expected_revision: 1 }), 'repeated').toMatchObject({
    success: true,
    revision: 1,
  });
  // A project keeps at least one board.
  expect(await call('trash', { p_canvas_id: 'cv1_board_c', p_expected_revision: 1 })).toMatchObject({
    error: 'board_canvas_last',
  });
  // One board is left from above, so counting from 2 to 20 adds 19 and reaches the limit of 20.
  // The deleted board does not count towards it.
  for (let count = 2; count <= 20; count++)
    await call('create', { p_canvas_id: `cv_number${String(count).padStart(4, '0')}`, p_name: `${count}` });
  expect(await call('create', { p_canvas_id: 'cv_number9999', p_name: 'x' })).toMatchObject({
    success: false,
    error: 'board_canvas_limit',
    limit: 20,
  });
});

test('restores a deleted board with its pictures for 30 days, but not for people who were invited later', async () => {
  const { database } = cloud.backEnd;
  await createBoard('board_r');
  const board = { p_board_id: 'board_r' };
  const lobby = { ...board, p_canvas_id: 'cv_lobby0000' };
  // Returns the error message, the refusal code or the ids of the boards, whichever applies, so
  // that several outcomes fit into one comparison.
  const call = async (name: string, values: object, { client }: Account = mina) => {
    const { data, error } = await client.rpc(`rpc_board_canvas_${name}`, values);
    return error?.message ?? data.error ?? data.canvases.map((canvas: { id: string }) => canvas.id);
  };
  const deleted = async ({ client }: Account = mina) =>
    (await client.rpc('read_deleted_board_canvases', board)).data.map((row: { name: string }) => row.name);
  // Settles the references before reading them, so the result reflects the current boards and not
  // an earlier state.
  const references = async () => {
    await database.sql("select internal.settle_board_references('board_r')");
    const rows = await database.sql<{ node_id: string }>(
      "select node_id from api.asset_references where board_id = 'board_r' and ref_type = 'board_node' order by node_id",
    );
    return rows.map(({ node_id }) => node_id);
  };

  await call('create', { ...lobby, p_name: 'Lobby' });
  // Gives the second board a picture of its own, whose node 'sofa' can be followed through the
  // deletion.
  await database.sql('update board_canvases set nodes_json = $1 where id = $2', [[node('sofa')], lobby.p_canvas_id]);
  await call('trash', { ...lobby, p_expected_revision: 0 });
  // The membership begins after the deletion, so the second account must neither see nor restore
  // the deleted board.
  await database.sql(
    "insert into board_memberships (board_id, member_user_id, source_invite_id) values ('board_r', $1, gen_random_uuid())",
    [other.userId],
  );
  // The calls inside the array are awaited one after the other, so each sees the effect of the one
  // before.
  expect([await deleted(), await deleted(other), await call('restore', lobby, other)]).toEqual([
    ['Lobby'],
    [],
    'board_canvas_not_found',
  ]);
  // The picture of the deleted board still counts as used, so a restored board can show it again.
  expect(await references()).toEqual(['n1', 'sofa']);
  const both = ['cv1_board_r', 'cv_lobby0000'];
  // Restoring twice gives the same list both times and adds no second copy.
  expect([await call('restore', lobby), await call('restore', lobby), await deleted()]).toEqual([both, both, []]);

  await database.sql("insert into board_share_settings (board_id, sharing_mode) values ('board_r', 'shared')");
  // This time the second account is already a member when the board is deleted, so it sees the
  // board and may restore it.
  await call('trash', { ...lobby, p_expected_revision: 1 }, other);
  expect([await deleted(), await deleted(other), await call('restore', lobby, other)]).toEqual([
    ['Lobby'],
    ['Lobby'],
    both,
  ]);
  await call('trash', { ...lobby, p_expected_revision: 1 });
  // Sets the deletion 31 days back, one day past the limit. The board then disappears from the
  // list and can no longer be restored.
  await database.sql("update board_canvases set deleted_at = now() - interval '31 days' where id = 'cv_lobby0000'");
  expect([await deleted(), await call('restore', lobby)]).toEqual([[], 'board_canvas_not_found']);
});

test('saves text with characters that Postgres rejects', async () => {
  // The text has half of a surrogate pair, a real null character and the six typed characters of
  // an escape. The first two are removed; the last is harmless text and must stay.
  const [dirty, clean] = ['half \ud83d, null \0, \\u0000', 'half , null , \\u0000'];
  const body = { nodes_json: [{ ...node('n1'), data: { label: dirty } }] };
  expect((await createBoard('board_odd', { ...body, name: dirty })).error).toBeNull();
  expect(await save('board_odd', 0, body)).toEqual(['saved', 1]);
  expect(await readBoard('board_odd')).toMatchObject({ name: clean });
  const canvas = await mina.client.from('board_canvases').select('nodes_json').eq('board_id', 'board_odd').single();
  expect(canvas.data?.nodes_json).toMatchObject([{ data: { label: clean } }]);

  // Pages take another path into the database than boards, so the same text is checked there in
  // both the title and the content.
  const page = { p_page_id: 'page_12345678', p_board_id: 'board_odd', p_title: dirty, p_content: [{ text: dirty }] };
  const holder = { p_holder_session_id: crypto.randomUUID() };
  const created = await mina.client.rpc('rpc_page_create_with_lease', { ...page, ...holder });
  expect(created.data.page).toMatchObject({ title: clean, content: [{ text: clean }] });
});

test('copies a project although its slides contain a number that Postgres cannot read', async () => {
  await createBoard('board_number', { nodes_json: [] });
  const document = {
    p_document_id: 'drawing_number',
    p_board_id: 'board_number',
    p_holder_session_id: crypto.randomUUID(),
  };
  // The title contains a number-like text that must survive unchanged. The word NUMBER marks the
  // place where the real number goes.
  const content = { p_manifest: { title: 'Slides, 1e99999', pages: [], zoom: 'NUMBER' }, p_pages: [] };
  // Sent with fetch because JavaScript reads 1e999999 as Infinity, which JSON.stringify writes as
  // null. The number can therefore only be put into the finished text, where it replaces the word
  // together with its quotes.
  const created = await fetch(`${cloud.address}/rest/v1/rpc/rpc_markup_document_create`, {
    method: 'POST',
    headers: { authorization: `Bearer ${mina.accessToken}`, 'content-type': 'application/json' },
    body: JSON.stringify({ ...document, ...content }).replace('"NUMBER"', '1e999999'),
  });
  expect(await created.json()).toMatchObject({ success: true });
  const copy = { p_source_board_id: 'board_number', p_new_board_id: 'board_number_copy', p_title: 'Copy' };
  expect((await mina.client.rpc('rpc_project_duplicate', copy)).data).toMatchObject({ counts: { slides: 1 } });
  const list = await mina.client.rpc('rpc_markup_documents_list', { p_board_id: 'board_number_copy' });
  expect(list.data.documents).toMatchObject([{ title: 'Slides, 1e99999' }]);
});

test('shortens names and titles that would slow down the lists of everybody on the project', async () => {
  const long = 'x'.repeat(5000);
  await createBoard('board_long', { name: long, thumbnail_asset_id: long, last_mutation_id: long });
  const board = { p_user_id: mina.userId, p_board_id: 'board_long', p_project_id: 'proj_house' };
  await mina.client.rpc('update_board_metadata_cas', { ...board, p_expected_revision: 0, p_patch: { name: long } });
  // The folder keeps its long name for the remaining tests, which refer to it by id.
  await mina.client.from('projects').update({ name: long }).eq('id', 'proj_house');
  const page = { p_page_id: 'page_long-title', p_board_id: 'board_long', p_title: long, p_content: [] };
  await mina.client.rpc('rpc_page_create_with_lease', { ...page, p_holder_session_id: crypto.randomUUID() });
  // concat skips null values, so an empty result means that neither of the overlong ids was kept.
  // Names and titles are cut, whereas ids are dropped because a shortened id would refer to
  // something else.
  const [lengths] = await cloud.backEnd.database.sql(
    `select length(b.name) as board, length(f.name) as folder, length(p.title) as page,
       concat(b.thumbnail_asset_id, b.last_mutation_id) as ids
     from boards b join projects f on f.id = b.project_id join pages p on p.board_id = b.id where b.id = 'board_long'`,
  );
  expect(lengths).toEqual({ board: 200, folder: 200, page: 300, ids: '' });
});

test('copies the content, accepts repeated requests, and rejects copies while pictures are missing', async () => {
  // Both nodes wait for a picture, but the second has already failed. Neither reaches the copy,
  // yet the ghost count is 1, so the failed one is not counted as waiting.
  const placeholder = { id: 'waiting', type: 'mediaNode', data: { isGhost: true, jobId: 'job' } };
  const failed = { ...placeholder, id: 'failed', data: { ...placeholder.data, failure: 'provider_failed' } };
  await createBoard('board_src', { nodes_json: [node('n1'), placeholder, failed] });
  await mina.client.rpc('rpc_board_canvas_create', {
    p_board_id: 'board_src',
    p_canvas_id: 'cv_srcsecond',
    p_name: 'Second',
  });
  const duplicate = async (id = 'board_copy') =>
    (
      await mina.client.rpc('rpc_project_duplicate', {
        p_source_board_id: 'board_src',
        p_new_board_id: id,
        p_title: ' Copy ',
      })
    ).data;
  // Records the same picture for a given owner. The owner also serves as the object key, which
  // keeps the two rows apart.
  const store = (owner: string) =>
    cloud.backEnd.database.sql(
      `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes) values ($1, $2, $3, 'png', 'image/png', 1)`,
      [picture, owner, owner],
    );
  // The picture belongs to somebody who has no part in this project, so it must not block the
  // copy.
  await store(other.userId);
  expect(await duplicate('board_first'), 'a stranger happens to have the same picture').toMatchObject({
    success: true,
  });
  // Now the same account becomes a member and puts the picture on the board. That makes it a
  // foreign picture, and the copy is refused until the first account has the picture too.
  await cloud.backEnd.database.sql(
    `with member as (insert into board_memberships (board_id, member_user_id, source_invite_id) values ('board_src', $1, $1))
     select internal.put_pictures_on_board('board_src', $1, $2)`,
    [other.userId, [picture]],
  );
  expect(await duplicate()).toEqual({ success: false, error: 'project_copy_foreign_assets' });
  await store(mina.userId);
  expect(await duplicate()).toMatchObject({
    success: true,
    boardId: 'board_copy',
    title: 'Copy',
    replay: false,
    canvases: [{ id: 'cv1_board_copy' }, { name: 'Second' }],
    skipped: { ghost: 1 },
  });
  // The repeated request reports a replay with the same counts instead of creating another
  // project.
  expect(await duplicate()).toMatchObject({ success: true, replay: true, skipped: { ghost: 1 } });
  // A copy starts again at revision 0 with its references already settled.
  expect(await readBoard('board_copy')).toMatchObject({
    revision: 0,
    references_synced_revision: 0,
    project_id: 'proj_house',
  });
  // Removes the memberships of all projects, so the board copies below run without other members
  // on the source.
  await cloud.backEnd.database.sql('delete from board_memberships');
  const copyCanvas = async (id: string) =>
    (
      await mina.client.rpc('rpc_board_canvas_copy', {
        p_source_board_id: 'board_src',
        p_source_canvas_id: 'cv1_board_src',
        p_target_board_id: 'board_copy',
        p_new_canvas_id: id,
        p_name: 'board_src',
        p_copy_suffix: ' 사본',
      })
    ).data;
  const copied = await copyCanvas('cv_copied000');
  expect(copied).toMatchObject({ success: true, canvasId: 'cv_copied000', replay: false, skipped: { ghost: 1 } });
  // The new board is placed at the end of the target, and its name carries the suffix from the
  // request.
  expect(copied.canvases.at(-1)).toMatchObject({ id: 'cv_copied000', name: 'board_src 사본' });
  expect(await copyCanvas('cv_copied000')).toMatchObject({ replay: true, skipped: { ghost: 1 } });
  const body = await mina.client.from('board_canvases').select('nodes_json').eq('id', 'cv_copied000').single();
  expect(body.data?.nodes_json).toEqual([node('n1')]);
});

test('gives the items of a copied board new ids, so that comments stay with the original', async () => {
  // Builds ids from a word and a UUID, the form that copying replaces.
  const idOf = (word: string) => `${word}_${crypto.randomUUID()}`;
  const [frame, text, note, placeholderId] = [idOf('frame'), idOf('text'), idOf('text'), idOf('media')];
  const photo = buildPhotoCard(
    { itemId: crypto.randomUUID(), assetId: 'a'.repeat(64), mimeType: 'image/png' },
    { x: 0, y: 0 },
    '20261228',
  );
  // Covers the places where an id can occur: a parent, a field in the data, the ends of an edge
  // and a photo card. The note contains its own UUID as plain text, since slice(5) removes
  // 'text_', and this text must not change. The id n1 has no UUID.
  await createBoard('board_said', {
    nodes_json: [
      { id: frame },
      { id: text, parentId: frame, data: { placeholderId } },
      { id: note, data: { text: note.slice(5) } },
      { id: 'n1' },
      photo,
    ],
    edges_json: [{ id: idOf('edge'), source: text, target: note }],
  });
  // The copy stays in the same project, where equal ids would make it impossible to tell which of
  // the two boards a comment belongs to.
  const copy = {
    p_source_board_id: 'board_said',
    p_source_canvas_id: 'cv1_board_said',
    p_target_board_id: 'board_said',
    p_new_canvas_id: 'cv_copy_said',
    p_name: 'Copy',
  };
  expect((await mina.client.rpc('rpc_board_canvas_copy', copy)).data).toMatchObject({ success: true });
  const { data } = await mina.client.from('board_canvases').select().eq('id', 'cv_copy_said').single();
  const [newFrame, newText, newNote, short, newPhoto] = data.nodes_json;
  // Three old and three new ids make six different values, so none was reused.
  expect(new Set([frame, text, note, newFrame.id, newText.id, newNote.id]).size).toBe(6);
  // No node on the board has this id, but the reference is replaced all the same.
  const otherPlaceholder = { placeholderId: expect.not.stringMatching(placeholderId) };
  // The word before the UUID is kept, and the parent points to the copied frame rather than to the
  // original.
  expect(newText).toEqual({ id: expect.stringMatching(/^text_/), parentId: newFrame.id, data: otherPlaceholder });
  expect(newNote.data).toEqual({ text: note.slice(5) });
  expect(short).toEqual({ id: 'n1' });
  expect(newPhoto.id).not.toBe(photo.id);
  expect(photoItemIdFromCard(newPhoto), 'is still recognized as a photo').toBeTruthy();
  // The edge has to connect the copied nodes, otherwise it would lead to nodes on the other board.
  expect(data.edges_json).toMatchObject([{ source: newText.id, target: newNote.id }]);
});

test('hides everything from other accounts, and returns share states in the requested order', async () => {
  await createBoard('board_own');
  // Rows of another account are filtered out, so the queries return empty lists and not errors.
  const seen = await Promise.all(
    ['projects', 'board_folders', 'projects_v2', 'boards', 'board_canvases'].map((table) =>
      other.client.from(table).select('id'),
    ),
  );
  expect(seen.map(({ data }) => data)).toEqual([[], [], [], [], []]);
  // The unknown id comes first to show that the answer follows the order of the request and keeps
  // a place for ids that were not found.
  const states = (account: Account) =>
    account.client.rpc('list_owned_board_share_states', { p_board_ids: ['board_none', 'board_own'] });
  expect((await states(mina)).data).toEqual([
    { board_id: 'board_none', status: 'not_found', sharing_mode: null, sharing_state_version: null },
    { board_id: 'board_own', status: 'ready', sharing_mode: 'private', sharing_state_version: 0 },
  ]);
  // For a stranger, an existing project looks the same as one that does not exist.
  expect((await states(other)).data).toMatchObject([{ status: 'not_found' }, { status: 'not_found' }]);
});

test('notifies other windows of the account about changes of the list, but not about every save', async () => {
  const heard = vi.fn();
  // The channel is private, so the access token has to be set before subscribing.
  await mina.client.realtime.setAuth(mina.accessToken);
  const channel = mina.client
    .channel(`board-invites:${mina.userId}`, { config: { private: true } })
    .on('broadcast', { event: 'changed' }, ({ payload }) => heard(payload));
  // Waits until the subscription is active, because a notice sent earlier would be missed.
  await new Promise<void>((resolve) => channel.subscribe((status) => status === 'SUBSCRIBED' && resolve()));
  // Sends a notice of its own through the same channel and waits for it. Notices sent before it
  // should have arrived by then, so the test can count them without a fixed delay. Each call uses
  // another kind, so it cannot match an earlier marker.
  const mark = async (kind: string) => {
    await cloud.backEnd.database.sql("select realtime.send($1, 'changed', $2)", [
      { kind },
      `board-invites:${mina.userId}`,
    ]);
    await vi.waitFor(() => expect(heard).toHaveBeenCalledWith({ kind }));
  };
  await createBoard('board_heard');
  await mark('created');
  expect(heard).toHaveBeenCalledWith({ kind: 'personal_board_catalog_changed' });
  heard.mockClear();
  // This save changes only content and must cause no notice; the next one also changes the name.
  await save('board_heard', 0);
  await save('board_heard', 1, { name: 'Renamed' });
  await mark('renamed');
  // One of the two calls is the marker, which leaves a single notice for both saves.
  expect(heard, 'one notice for the new name').toHaveBeenCalledTimes(2);

  await createFolder(mina, 'proj_full', 'Full');
  for (const id of ['board_1', 'board_2', 'board_3'])
    await mina.client.rpc('create_private_board_snapshot', {
      p_user_id: mina.userId,
      p_project_id: 'proj_full',
      p_row: boardRow(id),
    });
  // Lets the notices about the three new projects arrive before the counter is cleared, otherwise
  // they would be counted with the deletion.
  await mark('before');
  heard.mockClear();
  const folders = { p_project_id: 'proj_full', p_target_project_id: 'proj_default', p_user_id: mina.userId };
  expect((await mina.client.rpc('delete_project_move_boards', folders)).data).toMatchObject([{ moved_board_count: 3 }]);
  await mark('after');
  // Three projects move, but apart from the marker there is one notice, not one for each project.
  expect(heard, 'one notice for a whole folder').toHaveBeenCalledTimes(2);
  await mina.client.removeAllChannels();
});

test('deletes all data of an account with the account', async () => {
  const leaving = await cloud.signUp('leaving@example.com');
  await createFolder(leaving, 'proj_leaving', 'Leaving');
  await leaving.client.rpc('create_private_board_snapshot', {
    p_user_id: leaving.userId,
    p_project_id: 'proj_leaving',
    p_row: boardRow('board_leaving'),
  });
  // Deletes nothing but the user row. The boards have to disappear as a consequence.
  await cloud.backEnd.database.sql('delete from auth.users where id = $1', [leaving.userId]);
  expect(await cloud.backEnd.database.sql("select 1 from board_canvases where board_id = 'board_leaving'")).toEqual([]);
});

test("returns the nodes that contain an id, but none from another account's board", async () => {
  // The quote in the id is escaped in JSON, as job\"1, so a plain text search for the unescaped id
  // would miss it.
  const result = { id: 'result', type: 'mediaNode', data: { jobId: 'job"1' } };
  await createBoard('board_results', { nodes_json: [node('n1'), result, node('n2')] });
  const read = ({ client }: Account, id: string) =>
    client.rpc('read_board_nodes_naming', { p_board_id: 'board_results', p_id: id });
  expect((await read(mina, 'job"1')).data).toEqual({ nodes: [result] });
  // The id must match a whole value; 'job' is just the beginning of one.
  expect((await read(mina, 'job')).data).toEqual({ nodes: [] });
  // A project of another account gives an empty list, the same answer as an id that does not
  // occur.
  expect((await read(other, 'job"1')).data).toEqual({ nodes: [] });
});
