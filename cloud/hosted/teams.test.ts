import { afterAll, beforeAll, expect, test } from 'vitest';
import { startForTest, type TestBackEnd } from './testing.ts';

type Account = Awaited<ReturnType<TestBackEnd['signUp']>>;

let cloud: TestBackEnd;
let member: Account;
let guest: Account;
let stranger: Account;

const picture = 'b'.repeat(64);
const nodes = JSON.stringify([{ id: 'n1', type: 'mediaNode', data: { assetId: picture } }]);
const plan = {
  calendarEvents: [
    { id: 'e1', title: 'Visit', allDay: true, start: '2026-03-05', end: '2026-03-06', color: 'red' },
    {
      id: 'e2',
      title: 'Night call',
      allDay: false,
      start: '2026-03-03T20:00:00.000Z',
      end: '2026-03-03T21:00:00.000Z',
    },
    { id: 'e3', title: 'Long ago', allDay: true, start: '2025-01-01', end: '' },
    { id: 'e4', title: 'Unreadable', start: '2026-03-05T10:00:00+99:00' },
    { id: 'e5', title: 'Open end', allDay: true, start: '2026-03-07', end: 'later' },
  ],
  ganttTasks: [
    {
      id: 't1',
      text: 'Build',
      start: '2026-02-01T00:00:00Z',
      end: '2026-04-01T00:00:00Z',
      type: 'task',
      progress: 120,
    },
  ],
};

beforeAll(async () => {
  cloud = await startForTest();
  member = await cloud.signUp('member@example.com');
  guest = await cloud.signUp('guest@example.com');
  stranger = await cloud.signUp('stranger@example.com');
  const { sql } = cloud.backEnd.database;
  await sql("insert into organizations (id, name) values ('org_1', 'Studio')");
  await sql("insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'editor')", [
    member.userId,
  ]);
  await sql("insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'Work')");
  await sql(`insert into board_folders (id, project_id, name, is_default) values
    ('teamfolder_1', 'teamproj_1', 'Main', true), ('teamfolder_2', 'teamproj_1', 'Empty', false)`);
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name, node_count, revision, planning_json)
     values ('teamboard_1', 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Lobby', 1, 3, $1)`,
    [plan],
  );
  await sql(
    "insert into board_canvases (id, board_id, name, position, nodes_json) values ('cv1_teamboard_1', 'teamboard_1', 'Lobby', 0, $1)",
    [nodes],
  );
  await sql("insert into board_external_editors (board_id, user_id) values ('teamboard_1', $1)", [guest.userId]);
});
afterAll(() => cloud.stop());

const memberRow = ['organization_id', 'organization_name', 'project_id', 'project_name', 'folder_id', 'folder_name'];
const catalogRow = [
  'board_id',
  'board_name',
  'board_node_count',
  'board_revision',
  'board_created_at',
  'board_updated_at',
  'collaboration_document_id',
  'collaboration_state_revision',
  'access_role',
  'access_mode',
  'read_only',
];
const detailRow = [
  ...catalogRow,
  'board_starred',
  'references_synced_revision',
  'collaboration_document_schema_version',
  'collaboration_snapshot_schema_version',
  'collaboration_materialized_state_revision',
  'collaboration_source',
  'snapshot',
];
const columnsOf = (row: object) => Object.keys(row).sort();

test('returns exactly the columns that programs accept, and only to people with access', async () => {
  const catalog = (await member.client.rpc('list_internal_team_board_metadata')).data;
  expect(catalog).toMatchObject([
    { board_id: 'teamboard_1', folder_is_default: true },
    { folder_id: 'teamfolder_2', board_id: null, board_node_count: null },
  ]);
  expect(columnsOf(catalog[0])).toEqual([...memberRow, ...catalogRow, 'folder_is_default', 'scope_type'].sort());
  const invited = (await guest.client.rpc('list_external_team_board_catalog')).data;
  expect(columnsOf(invited[0])).toEqual([...catalogRow, 'access_id', 'access_state_version', 'authority_kind'].sort());
  const ask = { p_board_id: 'teamboard_1' };
  const answers = await Promise.all([
    member.client.rpc('read_internal_team_board_detail', ask),
    member.client.rpc('read_internal_team_board_canvas_detail', { ...ask, p_canvas_id: null }),
    guest.client.rpc('read_external_team_board_detail', ask),
    guest.client.rpc('read_external_team_board_canvas_detail', { ...ask, p_canvas_id: 'cv_nowhere00' }),
  ]);
  const canvas = ['canvas_id', 'canvases'];
  const external = ['access_id', 'access_state_version', 'authority_kind'];
  expect(answers.map(({ data }) => columnsOf(data[0]))).toEqual([
    [...detailRow, ...memberRow, 'scope_type'].sort(),
    [...detailRow, ...memberRow, 'scope_type', ...canvas].sort(),
    [...detailRow, ...external].sort(),
    [...detailRow, ...external, ...canvas].sort(),
  ]);
  expect((await stranger.client.rpc('list_internal_team_board_metadata')).data).toEqual([]);
  expect((await stranger.client.rpc('read_internal_team_board_detail', ask)).data).toEqual([]);
  expect((await guest.client.rpc('read_internal_team_board_detail', ask)).data).toEqual([]);
});

test("returns empty content until a team project has a shared document, then the document's latest copy", async () => {
  const read = async (name: string) =>
    (
      await member.client.rpc(name, {
        p_board_id: 'teamboard_1',
        ...(name.includes('canvas') ? { p_canvas_id: null } : {}),
      })
    ).data[0];
  const before = {
    collaboration_source: 'team-collaboration-bootstrap',
    collaboration_document_id: null,
    snapshot: { schemaVersion: 1, nodes: [] },
  };
  expect(await read('read_internal_team_board_detail')).toMatchObject({
    ...before,
    board_revision: 0,
    references_synced_revision: 0,
    board_node_count: 0,
  });
  expect(await read('read_internal_team_board_canvas_detail')).toMatchObject({
    ...before,
    board_revision: 3,
    references_synced_revision: 3,
    canvas_id: 'cv1_teamboard_1',
  });
  await cloud.backEnd.database.sql(
    `insert into board_collaboration_documents (name, board_id, document_id, state, state_revision, materialized_state_revision)
     values ('board:teamboard_1:canvas:cv1_teamboard_1', 'teamboard_1', 'board_collab_1', '', 7, 7)`,
  );
  expect(await read('read_internal_team_board_detail')).toMatchObject({
    collaboration_source: 'team-collaboration-document',
    collaboration_state_revision: 7,
    collaboration_materialized_state_revision: 7,
    collaboration_document_schema_version: 1,
    board_revision: 3,
    board_node_count: 1,
    snapshot: { nodes: [{ id: 'n1' }], planning: plan },
  });
  expect(
    (await member.client.rpc('read_team_board_thumbnail_assets', { p_board_ids: ['teamboard_1', 'teamboard_2'] })).data,
  ).toEqual([{ board_id: 'teamboard_1', asset_id: picture }]);
});

test('lets members and external editors, but no strangers, change the boards of a team project', async () => {
  const create = ({ client }: Account, id: string) =>
    client.rpc('rpc_board_canvas_create', { p_board_id: 'teamboard_1', p_canvas_id: id, p_name: id });
  expect((await create(member, 'cv_bymember')).data).toMatchObject({ success: true, revision: 3 });
  expect((await create(guest, 'cv_byguest0')).data).toMatchObject({ success: true });
  expect((await create(stranger, 'cv_stranger')).error?.message).toBe('board_not_found');
  const rows = await Promise.all([member, guest, stranger].map(({ client }) => client.from('boards').select('id')));
  expect(rows.map(({ data }) => data?.length)).toEqual([1, 1, 0]);
  const naming = { p_board_id: 'teamboard_1', p_id: picture };
  const found = await Promise.all(
    [member, guest, stranger].map(({ client }) => client.rpc('read_board_nodes_naming', naming)),
  );
  expect(found.map(({ data }) => data.nodes.length)).toEqual([1, 1, 0]);
});

test('returns upcoming events and project figures for the home screen', async () => {
  const upcoming = await member.client.rpc('read_board_upcoming_planning', {
    p_board_ids: ['teamboard_1', 'board_none'],
    p_from: '2026-03-03',
    p_to: '2026-03-10',
  });
  expect(upcoming.data).toEqual([
    {
      board_id: 'teamboard_1',
      calendar_events: [
        {
          id: 'e2',
          title: 'Night call',
          start: '2026-03-03T20:00:00.000Z',
          end: '2026-03-03T21:00:00.000Z',
          status: null,
          color: null,
          allDay: false,
        },
        { id: 'e1', title: 'Visit', start: '2026-03-05', end: '2026-03-06', status: null, color: 'red', allDay: true },
        { id: 'e5', title: 'Open end', start: '2026-03-07', end: null, status: null, color: null, allDay: true },
      ],
      gantt_tasks: [
        {
          id: 't1',
          text: 'Build',
          start: '2026-02-01T00:00:00Z',
          end: '2026-04-01T00:00:00Z',
          status: null,
          color: null,
          type: 'task',
          progress: 100,
        },
      ],
      truncated: false,
      read_only: false,
    },
  ]);
  const summary = (client: Account['client'], from: string) =>
    client.rpc('read_board_list_summaries', { p_board_ids: ['teamboard_1'], p_from: from, p_utc_offset_minutes: 540 });
  // In Korea, this call takes place in the morning of the fourth.
  expect((await summary(member.client, '2026-03-04')).data).toEqual([
    {
      board_id: 'teamboard_1',
      calendar_count: 5,
      gantt_count: 1,
      page_count: 0,
      sheet_count: 0,
      slide_count: 0,
      canvas_count: 3,
      doc_count: 0,
      next_kind: 'event',
      next_start: '2026-03-04',
      next_title: 'Night call',
    },
  ]);
  // The task that starts on this day is done.
  expect((await summary(member.client, '2026-02-01')).data).toMatchObject([{ next_kind: 'event' }]);
  expect((await summary(member.client, '2027-01-01')).data).toMatchObject([
    { next_kind: null, next_start: null, next_title: null },
  ]);
  expect((await summary(stranger.client, '2026-03-04')).data).toEqual([]);
  const tooLong = await member.client.rpc('read_board_upcoming_planning', {
    p_board_ids: [],
    p_from: '2026-03-01',
    p_to: '2026-04-01',
  });
  expect(tooLong.error?.message).toBe('home_upcoming_input_invalid');
});

test('gives no access to a team through an own workspace or folder', async () => {
  const { client, userId } = stranger;
  const workspace = { id: `personal_${userId}`, user_id: userId, scope_type: 'personal', name: 'Mine' };
  const joined = await client.from('projects_v2').insert({ ...workspace, org_id: 'org_1' });
  expect(joined.error?.message).toContain('row-level security');

  const named = { p_expected_user_id: userId, p_project_id: 'proj_own', p_name: 'Own' };
  await client.rpc('create_project_catalog_entry', named);
  await client.from('projects').insert({ id: 'teamfolder_2', user_id: userId, name: 'Taken' });
  // A personal project in the team's folder would make the team's whole list invalid.
  const board = { id: 'board_own', canvas_id: 'cv1_board_own' };
  await client.rpc('create_private_board_snapshot', { p_user_id: userId, p_project_id: 'proj_own', p_row: board });
  const moved = await client.rpc('move_board_cas', {
    p_user_id: userId,
    p_board_id: 'board_own',
    p_from_project_id: 'proj_own',
    p_target_project_id: 'teamfolder_2',
    p_expected_revision: 0,
  });
  expect(moved.data).toMatchObject({ status: 'target_not_found' });
  await client.rpc('delete_project_move_boards', {
    p_project_id: 'teamfolder_2',
    p_target_project_id: 'proj_own',
    p_user_id: userId,
  });
  const folders = await cloud.backEnd.database.sql("select name from board_folders where id = 'teamfolder_2'");
  expect(folders).toEqual([{ name: 'Empty' }]);
});

test('lets everybody who can edit a team board delete its items, except those that wait for an AI result of others', async () => {
  const { sql } = cloud.backEnd.database;
  const waiting = { id: 'waiting', type: 'mediaNode', data: { isGhost: true, jobId: 'job_1' } };
  await sql("update board_canvases set nodes_json = $1 where id = 'cv1_teamboard_1'", [
    JSON.stringify([...JSON.parse(nodes), waiting]),
  ]);
  await sql(
    `insert into jobs (id, user_id, type, status, board_id, request_summary, created_at, updated_at)
     values ('job_1', $1, 'text-to-image', 'queued', 'teamboard_1', '{}', now(), now())`,
    [member.userId],
  );
  const mayDelete = (...ids: string[]) =>
    Promise.all(
      [member, guest, stranger].map(async ({ client }) => {
        const ask = { p_board_id: 'teamboard_1', p_node_ids: ids };
        return (await client.rpc('team_board_nodes_delete_allowed', ask)).data;
      }),
    );
  expect(await mayDelete('n1')).toEqual([true, true, false]);
  expect(await mayDelete('n1', 'waiting')).toEqual([true, false, false]);
  await sql("update jobs set terminal_at = now() where id = 'job_1'");
  expect(await mayDelete('n1', 'waiting')).toEqual([true, true, false]);
});

test('stores a separate star for each person on a team board', async () => {
  const star = async ({ client }: Account, p_starred: boolean) =>
    client.rpc('set_team_board_star', { p_board_id: 'teamboard_1', p_starred });
  const starred = async ({ client }: Account) => (await client.rpc('list_team_board_stars')).data;
  expect([(await star(member, true)).data, (await star(member, true)).data]).toEqual([true, true]);
  expect([await starred(member), await starred(guest)]).toEqual([[{ board_id: 'teamboard_1' }], []]);
  const opened = await Promise.all([
    member.client.rpc('read_internal_team_board_canvas_detail', { p_board_id: 'teamboard_1', p_canvas_id: null }),
    guest.client.rpc('read_external_team_board_canvas_detail', { p_board_id: 'teamboard_1', p_canvas_id: null }),
  ]);
  expect(opened.map(({ data }) => data[0].board_starred)).toEqual([true, false]);
  expect((await star(stranger, true)).error).toMatchObject({ message: 'team_board_not_found' });
  await star(member, false);
  expect(await starred(member)).toEqual([]);
});
