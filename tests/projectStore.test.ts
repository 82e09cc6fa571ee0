/** The project store through its channels, with the local cloud, row security and a database file. */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { CloudControl } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import { getDb, initDb } from '../src/main/db/index.ts';
import { connect } from '../src/main/db/localDatabase.ts';
import { register } from '../src/main/services/project/projectService.ts';
import { createFakeChannels } from '../src/main/services/window/fakeWindow.ts';
import { authSessionProvider } from '../src/main/supabase/auth/authSessionProvider.ts';
import { PATHS } from '../src/main/utils/appPaths.ts';
import type { Calls } from '../src/shared/channels/index.ts';
import { startWithHeldRequest } from './support/heldRequest.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

/**
 * The tests of this file share one temporary folder: the cloud gets its `cloud` subfolder and the
 * program its `data` subfolder, so one recursive removal at the end covers both.
 */
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'project-store-'));
const fake = createFakeChannels();
let cloud: CloudControl;
/**
 * `call` reads this at the moment of each call. The last test assigns another account's id to it,
 * and from then on calls expect that account.
 */
let userId: string;

// The order matters: the cloud must run before the program is pointed at it, and the sign-in must
// set `userId` before the first `call` sends it. Both projects stay for the whole file. Later
// tests use them as source and target of moves, and one test counts exactly these two in the local
// table.
beforeAll(async () => {
  // The console is muted for the whole file. Take this loop out while you look into a failing
  // test, or what the store logs stays hidden.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  cloud = await startCloud({ folder: path.join(folder, 'cloud') });
  connectToCloud(cloud, path.join(folder, 'data'));
  await initDb();
  getDb().init();
  register(fake.channels);
  userId = (await signInAs(cloud, 'mina@example.com')).user.id;
  await call('project:create-catalog', { projectId: 'proj_default', name: '__default__' });
  await call('project:create-catalog', { projectId: 'proj_house', name: 'House' });
});
// Runs even if a test fails halfway, so a refused path or a switched feature cannot spoil the next
// test. Boards are not removed here, which is why the tests create boards under ids of their own.
afterEach(async () => {
  vi.unstubAllEnvs();
  await cloud.clearFaults();
});
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

/** Calls the channel as the page does, with the account that the page expects. */
function call<Name extends keyof Calls>(channel: Name, input: object | string = {}): Promise<Calls[Name]['answer']> {
  // A string goes through unchanged, without an expected account. An object gets the current
  // `userId`, and because `input` is spread last, a test may override it.
  const argument = typeof input === 'string' ? input : { expectedUserId: userId, ...input };
  return fake.call(channel, argument, undefined) as Promise<Calls[Name]['answer']>;
}

const node = (id: string) => ({ id, type: 'noteNode', position: { x: 0, y: 0 }, data: {} });

/**
 * The id also serves as the name. Later expectations rely on that: `board_cas` is still named
 * `board_cas` after a rejected rename, and the first canvas of `board_set` is called `board_set`.
 */
function createBoard(id: string, projectId = 'proj_house', nodes = [node('n1')]) {
  return call('board:create', { projectId, board: { id, name: id, nodes } });
}

/** Queries the database as the next start would read it. */
function afterRestart(sql: string) {
  // Opens the file by its path instead of asking `getDb()`, so a change that the running store
  // holds but has not written to the file fails the expectation.
  return connect(PATHS.DB_PATH()).query(sql);
}

async function listedBoards() {
  const projects = await call('project:get-all');
  // A failed read answers with an object instead of a list. Throwing here keeps such a failure
  // from passing as an account without boards.
  if (!Array.isArray(projects)) throw new Error(projects.error);
  return projects.flatMap(({ boards }) => boards);
}

it('stores a created board on the server and on this computer, and never reuses its id', async () => {
  const created = await createBoard('board_new', 'proj_house', [node('n1'), node('n2'), node('n3')]);
  expect(created).toMatchObject({
    success: true,
    durable: true,
    realProjectId: `personal_${userId}`,
    revision: 0,
    stats: { boardCount: 1, nodeCount: 3 },
  });
  // `forceRemote` asks for the server's copy, so this shows that the content arrived there. The
  // first canvas gets the board's id with `cv1_` in front, and later tests build canvas ids by the
  // same pattern.
  const detail = await call('project:get-board-detail', { boardId: 'board_new', forceRemote: true });
  expect(detail).toMatchObject({ nodes: [{ id: 'n1' }, { id: 'n2' }, { id: 'n3' }], canvasId: 'cv1_board_new' });
  expect(await call('project:get-board-detail', 'board_new'), 'by its id alone').toMatchObject({ id: 'board_new' });
  expect(afterRestart("SELECT node_count, revision FROM boards WHERE id = 'board_new'")).toEqual([
    { node_count: 3, revision: 0 },
  ]);
  // Two creations that must fail: one repeats an id, the other names a project that does not
  // exist. The list below then holds `board_new` alone, so neither left a board behind. That exact
  // list also requires this test to run before the others that create boards.
  expect(await createBoard('board_new')).toMatchObject({ success: false, code: 'board_already_exists' });
  expect(await createBoard('board_lost', 'proj_elsewhere')).toMatchObject({ code: 'project_not_found' });
  expect((await listedBoards()).map(({ id }) => id)).toEqual(['board_new']);
});

it('updates names and revisions from a list while keeping cached content, and returns the cache when the server is down', async () => {
  await createBoard('board_seen');
  // Changes the row behind the store's back, as another computer would. The server is now at
  // revision 7, while the cache still holds revision 0 with its node `n1`.
  await cloud.sql("update boards set name = 'Renamed elsewhere', revision = 7 where id = 'board_seen'");
  await listedBoards();
  // The list may answer before the cache is written, so the file is polled. Name and revision must
  // follow the server, while `nodes_json` must still contain `n1`: a list carries no content and
  // must not erase what is cached.
  await vi.waitFor(
    () =>
      expect(afterRestart("SELECT name, revision, nodes_json FROM boards WHERE id = 'board_seen'")).toEqual([
        { name: 'Renamed elsewhere', revision: 7, nodes_json: expect.stringContaining('n1') },
      ]),
    { timeout: 240_000 },
  );

  await cloud.fault({ path: '/rest/v1/projects', effect: 'refuse' });
  // The cloud's request log also holds earlier calls, so the test compares counts: with 4 requests
  // before, there must be exactly 5 after.
  const before = (await cloud.requests({ path: '/rest/v1/projects' })).length;
  const copies = await listedBoards();
  // Retries would take seven seconds.
  expect(await cloud.requests({ path: '/rest/v1/projects' })).toHaveLength(before + 1);
  // Cached content of another revision must not look as if it could be saved.
  expect(copies.find(({ id }) => id === 'board_seen')).toMatchObject({ revision: 7, bodyLoaded: false });
  expect(copies.find(({ id }) => id === 'board_seen')).not.toHaveProperty('nodes');
  await cloud.clearFaults();
  // The same path now answers with an error instead of refusing the connection. With `forceRemote`
  // the cache is no substitute: the caller gets the failure together with the code that the server
  // sent.
  await cloud.fault({
    path: '/rest/v1/projects',
    effect: 'status',
    status: 500,
    body: { message: 'x', code: 'XX000' },
  });
  expect(await call('project:get-all', { forceRemote: true })).toEqual({
    success: false,
    source: 'remote-error',
    error: 'project_remote_read_failed',
    code: 'XX000',
  });
});

// None of these answers proves that the account is empty. If the store believed one, it would drop
// the cached projects, so each answer is tried on the list and on a deletion.
it.each([
  ['an empty page', { status: 200, body: '' }],
  ['an empty list without its count', { status: 200, body: [] }],
  ['nothing found', { status: 404, body: '' }],
])('does not treat %s as an account without projects', async (_name, answer) => {
  const before = (await listedBoards()).length;
  await cloud.fault({ path: '/rest/v1/projects', effect: 'status', ...answer });
  expect(await listedBoards()).toHaveLength(before);
  // The two are `proj_default` and `proj_house`. The number holds for each of the three cases
  // because every round deletes `proj_kept` again at its end, which also frees that id for the
  // next round.
  expect(getDb().query('SELECT id FROM projects')).toHaveLength(2);
  await cloud.clearFaults();
  // An unclear answer to the deletion must not count as success either. Once the fault is gone,
  // the same call succeeds, so the failed attempt left the project in a state that can still be
  // deleted.
  await cloud.fault({ path: '/rest/v1/rpc/delete_project_move_boards', effect: 'status', ...answer });
  await call('project:create-catalog', { projectId: 'proj_kept', name: 'Kept' });
  expect(await call('project:delete', { projectId: 'proj_kept' })).toMatchObject({ success: false });
  await cloud.clearFaults();
  expect(await call('project:delete', { projectId: 'proj_kept' })).toMatchObject({ success: true });
});

it('changes and moves a board only if the page knows its latest revision', async () => {
  await createBoard('board_cas');
  // Each accepted change raises the revision by one. Starring with revision 0 gives 1, so the
  // rename that still expects 0 is refused and told that the server is at 1. The move expects 1
  // and gives 2.
  const change = { boardId: 'board_cas', projectId: 'proj_house', expectedRevision: 0 };
  expect(await call('project:update-board-metadata', { ...change, starred: true })).toMatchObject({ revision: 1 });
  expect(await call('project:update-board-metadata', { ...change, name: 'Late' })).toMatchObject({
    success: false,
    code: 'board_save_stale',
    serverRevision: 1,
  });
  const move = { boardId: 'board_cas', fromProjectId: 'proj_house', toProjectId: 'proj_default', expectedRevision: 1 };
  expect(await call('project:update-board-metadata', move)).toMatchObject({
    operation: 'move',
    revision: 2,
    affectedProjectIds: ['proj_house', 'proj_default'],
    currentProjectId: 'proj_default',
  });
  // The repeated move still expects revision 1 while the board is at 2. The refusal names the
  // project that holds the board now, so the page can correct its view.
  expect(await call('project:update-board-metadata', move)).toMatchObject({
    code: 'board_move_stale',
    currentProjectId: 'proj_default',
  });
  // The file must show the star and the move but not the name `Late`: a refused change may not
  // reach the local copy.
  expect(afterRestart("SELECT project_id, name, starred, revision FROM boards WHERE id = 'board_cas'")).toEqual([
    { project_id: 'proj_default', name: 'board_cas', starred: 1, revision: 2 },
  ]);
});

it('deletes a folder after moving its boards, and refuses a deletion that would lose them', async () => {
  await call('project:create-catalog', { projectId: 'proj_old', name: 'Old' });
  await createBoard('board_a', 'proj_old');
  await createBoard('board_b', 'proj_old');
  // A project cannot take in its own boards, and the default project cannot be deleted even if a
  // target is named. Both refusals come before the real deletion, which still finds two boards to
  // move.
  expect(await call('project:delete', { projectId: 'proj_old', targetProjectId: 'proj_old' })).toMatchObject({
    error: 'target-default-project-not-found',
  });
  expect(await call('project:delete', { projectId: 'proj_default', targetProjectId: 'proj_old' })).toMatchObject({
    error: 'default-project-delete-forbidden',
  });
  // Without a target the boards go to `proj_default`. Deleting the project once more finds it
  // neither on the server nor locally, and the answer says so instead of reporting an unknown
  // failure.
  expect(await call('project:delete', { projectId: 'proj_old' })).toMatchObject({
    success: true,
    movedBoards: 2,
    targetProjectId: 'proj_default',
    requiresRemoteReload: false,
  });
  expect(afterRestart("SELECT project_id FROM boards WHERE id IN ('board_a', 'board_b')")).toEqual([
    { project_id: 'proj_default' },
    { project_id: 'proj_default' },
  ]);
  expect(await call('project:delete', { projectId: 'proj_old' })).toMatchObject({
    source: 'sqlite-local-only',
    reason: 'project_absent_everywhere',
  });
});

it('moves a board to the trash and restores it, also in the local database', async () => {
  await createBoard('board_bin');
  const scope = { expectedAccountScope: { userId, generation: 99 } };
  const remove = () => call('project:delete-board', { boardId: 'board_bin' });
  // The server's answer gets lost, so the first attempt has to report a failure although the
  // request was sent. The second attempt must then succeed on the same board.
  await cloud.fault({ path: '/api/personal/boards/trash', method: 'POST', effect: 'drop-answer' });
  expect(await remove()).toMatchObject({ success: false, source: 'personal-trash' });
  await cloud.clearFaults();
  expect(await remove()).toMatchObject({ source: 'personal-trash', projectId: 'proj_house' });
  expect(afterRestart("SELECT deleted_at FROM boards WHERE id = 'board_bin'")).not.toEqual([{ deleted_at: null }]);
  // `board_new` is not in the trash and must be left out. The third id contains quotes and a
  // comma, so a filter that joins ids without escaping them would break or match the wrong boards.
  expect(await call('project:list-deleted-board-ids', { boardIds: ['board_bin', 'board_new', 'a","b'] })).toMatchObject(
    {
      boardIds: ['board_bin'],
      hiddenBoardIds: [],
    },
  );
  // The board is at version 1 although its deletion was requested twice. Restoring makes it 2. The
  // same step again is recognised as already done, but moving the board to the trash with version
  // 1 is refused as stale.
  const step = { ...scope, boardId: 'board_bin', expectedLifecycleVersion: 1 };
  expect(await call('personal-board-trash:restore', step)).toMatchObject({ receipt: { lifecycleVersion: 2 } });
  expect(await call('personal-board-trash:restore', step)).toMatchObject({ receipt: { alreadyRestored: true } });
  expect((await listedBoards()).map(({ id }) => id)).toContain('board_bin');
  expect(await call('personal-board-trash:trash', step)).toEqual({
    success: false,
    code: 'board_trash_stale',
    error: 'board_trash_stale',
  });

  // With this variable set, the same channel takes another route and reports `supabase` as its
  // source. Deleting twice is answered as already deleted, and an unknown id as absent everywhere.
  // `afterEach` removes the variable.
  vi.stubEnv('PERSONAL_BOARD_TRASH_UI_ENABLED', 'true');
  expect(await call('project:delete-board', { boardId: 'board_bin' })).toMatchObject({ source: 'supabase' });
  expect(await call('project:delete-board', { boardId: 'board_bin' })).toMatchObject({ alreadyDeleted: true });
  expect(await call('project:delete-board', { boardId: 'board_never' })).toMatchObject({
    reason: 'board_absent_everywhere',
  });
});

it('stores the canvases of a project, and copies one or all of them', async () => {
  await createBoard('board_set');
  const board = { boardId: 'board_set' };
  const second = await call('project:create-board-canvas', { ...board, name: ' Ideas ' });
  // Narrows the answer to a successful one for the type checker. If the call fails, the message
  // contains the whole answer.
  if (!second.success || !('canvasId' in second)) throw new Error(JSON.stringify(second));
  const canvasId = second.canvasId!;
  expect(second.canvases.map(({ name }) => name)).toEqual(['board_set', 'Ideas']);
  // Puts the new canvas first. This order reappears below: the copied board lists `Ideas` before
  // `board_set`.
  const order = { ...board, canvasIds: [canvasId, 'cv1_board_set'] };
  expect(await call('project:reorder-board-canvases', order)).toMatchObject({ canvases: [{ id: canvasId }, {}] });
  // `cv1_board_new` exists but belongs to another board. Naming it together with `board_set` must
  // be refused, or one board could change the canvases of another.
  expect(await call('project:rename-board-canvas', { ...board, canvasId: 'cv1_board_new', name: 'x' })).toMatchObject({
    error: 'board_canvas_input_invalid',
  });

  // The caller chooses the id of the copy, which makes a repeated request recognisable. The second
  // call reports the same board and counts with `replay: true` instead of making another copy.
  const copy = { sourceBoardId: 'board_set', title: 'Again', newBoardId: 'board_copy' };
  const duplicated = { boardId: 'board_copy', title: 'Again', counts: { canvases: 2 }, skipped: { ghost: 0 } };
  expect(await call('project:duplicate', copy)).toMatchObject({ ...duplicated, replay: false });
  expect(await call('project:duplicate', copy)).toMatchObject({ ...duplicated, replay: true });
  // The target already has a canvas named `Ideas`, so the new one gets the suffix and becomes
  // `Ideas 사본`, at the end of the list.
  const canvasCopy = {
    sourceBoardId: 'board_set',
    canvasId,
    targetBoardId: 'board_copy',
    name: 'Ideas',
    copySuffix: ' 사본',
  };
  const copied = await call('project:copy-board-canvas', canvasCopy);
  expect(copied.success && copied.canvases.map(({ name }) => name)).toEqual(['Ideas', 'board_set', 'Ideas 사본']);

  // Adding, reordering and copying canvases have left the board at revision 0, so the first
  // removal is accepted and gives 1. The second still expects 0 and is refused, which also keeps
  // the last canvas in place.
  const trash = { ...board, canvasId, expectedRevision: 0 };
  expect(await call('project:trash-board-canvas', trash)).toMatchObject({ revision: 1, canvases: [{}] });
  expect(await call('project:trash-board-canvas', { ...trash, canvasId: 'cv1_board_set' })).toMatchObject({
    error: 'board_canvas_stale',
    revision: 1,
  });
});

it('returns planned events for the home screen, and leaves out numbers that the server does not have', async () => {
  const planning = { calendarEvents: [{ id: 'e', title: 'Site visit', start: '2026-03-05' }], ganttTasks: [] };
  await call('board:create', {
    projectId: 'proj_house',
    board: { id: 'board_plan', name: 'Plan', nodes: [], planning },
  });
  // The list contains a duplicate, an id with a leading space and a number. They must neither fail
  // the call nor list a board twice: the planning answer below has a single entry for
  // `board_plan`.
  const boards = { boardIds: ['board_plan', 'board_new', 'board_plan', ' x', 3] };
  expect(await call('project:list-summaries', { ...boards, from: '2026-03-01' })).toMatchObject({
    status: 'ok',
    boards: expect.arrayContaining([
      expect.objectContaining({
        boardId: 'board_plan',
        calendar: 1,
        boards: 1,
        next: { kind: 'event', title: 'Site visit', start: '2026-03-05' },
      }),
    ]),
  });
  // From 1 to 31 March is accepted, and one day more is refused. An event without an end is
  // returned with `end: null` instead of a made-up date.
  const days = { ...boards, from: '2026-03-01', to: '2026-03-31' };
  expect(await call('home:upcoming-planning', days)).toMatchObject({
    boards: [{ boardId: 'board_plan', calendarEvents: [{ title: 'Site visit', end: null }] }],
  });
  expect(await call('home:upcoming-planning', { ...days, to: '2026-04-01' })).toMatchObject({
    error: 'home_upcoming_input_invalid',
  });
  // No entry at all is expected for these boards, since a count of 0 would claim something that
  // the server has not said.
  expect(await call('home:review-open-counts', boards)).toEqual({ success: true, status: 'ok', boards: [] });
});

it('lists and opens the boards of a team without caching them', async () => {
  vi.stubEnv('TEAM_PLAN_ENABLED', '1');
  vi.stubEnv('TEAM_PLAN_EXTERNAL_EDITOR_ENABLED', '1');
  // The account is an editor in `org_1` but no member of `org_2`. It reaches `teamboard_2` solely
  // through the row in `board_external_editors`, so the two boards test two separate ways of
  // access.
  await cloud.sql("insert into organizations (id, name) values ('org_1', 'Studio'), ('org_2', 'Elsewhere')");
  await cloud.sql("insert into organization_members values ('org_1', $1, 'editor')", [userId]);
  await cloud.sql(
    "insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'x'), ('teamproj_2', 'org_2', 'team', 'x')",
  );
  await cloud.sql(
    "insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'Ours'), ('teamfolder_2', 'teamproj_2', 'Theirs')",
  );
  await cloud.sql(`insert into boards (id, project_id, board_folder_id, real_project_id, name) values
    ('teamboard_1', 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Lobby'),
    ('teamboard_2', 'teamfolder_2', 'teamfolder_2', 'teamproj_2', 'Guest')`);
  // The team boards were inserted without a `user_id`, so this condition picks them and skips the
  // personal boards, which already have canvases. The ids follow the `cv1_` pattern.
  await cloud.sql(
    "insert into board_canvases (id, board_id, name, position) select 'cv1_' || id, id, name, 0 from boards where user_id is null",
  );
  await cloud.sql("insert into board_external_editors (board_id, user_id) values ('teamboard_2', $1)", [userId]);

  // Team entries come after the personal projects, hence the last two. `teamfolder_2` itself must
  // not appear: its board is listed under a collecting entry, because the account may see that
  // board but not the folder.
  const projects = await call('project:get-all', { allowTeam: true });
  expect(Array.isArray(projects) && projects.slice(-2)).toMatchObject([
    { id: 'teamfolder_1', readOnly: true, accessRole: 'editor', boards: [{ id: 'teamboard_1', name: 'Lobby' }] },
    { id: '__team_external_boards__', readOnly: false, boards: [{ id: 'teamboard_2', accessRole: 'external_editor' }] },
  ]);
  const open = { allowTeam: true, allowShared: true };
  expect(await call('project:get-board-detail', { ...open, boardId: 'teamboard_1' })).toMatchObject({
    canvasId: 'cv1_teamboard_1',
    bodyLoaded: true,
    nodes: [],
    collaborationSource: 'team-collaboration-bootstrap',
  });
  expect(await call('project:get-board-detail', { ...open, boardId: 'teamboard_2' })).toMatchObject({ name: 'Guest' });
  expect(await call('project:get-board-detail', { ...open, boardId: 'board_nobody' })).toBeNull();
  // Both team boards have been listed and opened by now, and still no row of theirs may be in the
  // local database.
  expect(getDb().query("SELECT id FROM boards WHERE id LIKE 'team%'")).toEqual([]);
});

it('works locally while the session is unusable, and reports that', async () => {
  await createBoard('board_off');
  // Marking the session is not enough, because the next call would renew it. Refusing the sign-in
  // path as well keeps it unusable until the faults are cleared.
  authSessionProvider.markSessionUnavailable();
  await cloud.fault({ path: '/auth/v1/', effect: 'refuse' });
  const change = { boardId: 'board_off', projectId: 'proj_house', expectedRevision: 0, name: 'Offline' };
  // The rename is kept locally and a normal read returns it. A read with `forceRemote` returns
  // null rather than passing local data off as the server's, and a new board is refused instead of
  // being created on this computer alone.
  expect(await call('project:update-board-metadata', change)).toMatchObject({ source: 'sqlite-fallback' });
  expect(await call('project:get-board-detail', { boardId: 'board_off' })).toMatchObject({ name: 'Offline' });
  expect(await call('project:get-board-detail', { boardId: 'board_off', forceRemote: true })).toBeNull();
  expect(await createBoard('board_never')).toMatchObject({ source: 'remote-unavailable', recoverable: false });
  await cloud.clearFaults();
  // The next call renews the session, and the data of the server is used again.
  expect((await listedBoards()).find(({ id }) => id === 'board_off')).toMatchObject({ name: 'board_off' });
});

// Must stay the last test: it empties the local projects and leaves `userId` at the second
// account.
it('returns no data of one account to the next, unless its owner has shared it', async () => {
  await createBoard('board_mine');
  // Signing in the second account provides a session to switch to later. The first account is then
  // made current again, so the three calls below start under its name.
  const own = authSessionProvider.getCurrentSession()!;
  const other = await signInAs(cloud, 'other@example.com');
  authSessionProvider.beginSessionIncarnation(own);
  const change = { boardId: 'board_mine', projectId: 'proj_house', expectedRevision: 0, name: 'Mine' };
  // The helper returns the pending answer inside an object. If it returned the bare promise,
  // `await` would wait for an answer that cannot come while the request is held.
  const start = <Answer>(path: string, ask: () => Promise<Answer>) => startWithHeldRequest(cloud, { path }, ask);
  const answers = [
    await start('/rest/v1/rpc/update_board', () => call('project:update-board-metadata', change)),
    await start('/rest/v1/projects', () => call('project:get-all')),
    await start('/rest/v1/boards', () => call('project:get-board-detail', { boardId: 'board_mine' })),
  ].map(({ answer }) => answer);
  // The account changes while all three requests are on their way. The local projects are emptied
  // before the faults are cleared, so a row found afterwards can only come from a late answer.
  authSessionProvider.beginSessionIncarnation(other);
  getDb().run('DELETE FROM projects');
  await cloud.clearFaults();
  // The update did reach the server for its owner, so it reports success but skips the cache. The
  // list and the board are withheld, because the account that asked for them is no longer signed
  // in.
  expect(await Promise.all(answers)).toMatchObject([
    { success: true, cacheSkippedAccountChanged: true },
    { error: 'project_auth_unavailable' },
    null,
  ]);
  expect(getDb().query('SELECT id FROM projects')).toEqual([]);

  // `userId` still names the first account while the second is signed in. A page that has not
  // noticed the change must be refused, for writing as well as reading.
  expect(await call('project:delete-board', { boardId: 'board_mine' })).toMatchObject({
    error: 'project_write_account_changed',
  });
  expect(await call('project:get-all', { sharedOnly: true })).toMatchObject({ error: 'project_read_account_changed' });
  userId = other.user.id;
  expect(await call('project:get-all')).toEqual([]);
  expect(await call('project:get-board-detail', { boardId: 'board_mine' })).toBeNull();

  // `allowShared` merely permits looking for a shared board. The answer stays null until the
  // membership row below exists.
  const shared = { boardId: 'board_mine', allowShared: true };
  expect(await call('project:get-board-detail', shared)).toBeNull();
  await cloud.sql('insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $2)', [
    'board_mine',
    userId,
  ]);
  expect(await call('project:get-all', { includeShared: true })).toMatchObject([
    { id: '__shared_with_me__', boards: [{ id: 'board_mine', readOnly: true, ownerProjectId: 'proj_house' }] },
  ]);
  expect(await call('project:get-board-detail', shared)).toMatchObject({
    nodes: [{ id: 'n1' }],
    shareRole: 'reviewer',
  });
  // The shared board has been listed and opened, but the content of another account must not
  // remain in the local database.
  expect(getDb().query('SELECT id FROM boards')).toEqual([]);
});
