import { randomBytes, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BOARD, startWithBoard, type TestAccount } from './testBoard.ts';
import type { TestBackEnd } from './testing.ts';

const PICTURE = 'c'.repeat(64);
const GUESTS_PICTURE = 'd'.repeat(64);

let cloud: TestBackEnd;
let owner: TestAccount;
let guest: TestAccount;
let stranger: TestAccount;

beforeAll(async () => {
  ({ cloud, owner, guest, stranger } = await startWithBoard());
});
afterAll(() => cloud.stop());

async function ask({ client }: TestAccount, procedure: string, parameters: object) {
  const { data, error } = await client.rpc(procedure, parameters);
  if (error) throw error;
  return data;
}

/** Simulates a window of an account. It remembers its latest lease. */
function windowOf(account: TestAccount, pageId: string, token = '') {
  const holder = { p_page_id: pageId, p_holder_session_id: randomUUID() };
  const held = () => ({ ...holder, p_lease_token: token });
  return {
    async create(content: readonly object[] = []) {
      const page = { p_board_id: BOARD, p_title: 'Notes', p_content: content };
      const answer = await ask(account, 'rpc_page_create_with_lease', { ...holder, ...page });
      token = answer.lease?.leaseToken;
      return answer;
    },
    async acquire() {
      const answer = await ask(account, 'rpc_page_edit_acquire', holder);
      token = answer.leaseToken ?? token;
      return answer;
    },
    renew: () => ask(account, 'rpc_page_edit_renew', held()),
    release: () => ask(account, 'rpc_page_edit_release', held()),
    change: (operation: string, value: unknown = null, revision: number | null = null) =>
      ask(account, 'rpc_page_mutate_locked', {
        ...held(),
        p_operation: operation,
        p_value: value,
        p_expected_revision: revision,
      }),
  };
}

const newPageId = () => `page_${randomUUID()}`;
const runOut = (pageId: string) =>
  cloud.backEnd.database.sql("update api.edit_leases set expires_at = now() - interval '1 s' where item_id = $1", [
    pageId,
  ]);

test('unlocks a page when the person who is editing it loses access', async () => {
  const id = newPageId();
  await windowOf(owner, id).create();
  await runOut(id);
  expect(await windowOf(guest, id).acquire()).toMatchObject({ granted: true });
  const setStatus = (status: string) =>
    cloud.backEnd.database.sql('update board_memberships set status = $1 where member_user_id = $2', [
      status,
      guest.userId,
    ]);
  await setStatus('revoked');
  try {
    expect(await ask(owner, 'rpc_page_edit_status', { p_page_id: id })).toMatchObject({ locked: false });
    expect(await windowOf(owner, id).acquire()).toMatchObject({ granted: true });
  } finally {
    await setStatus('active');
  }
});

test('lets one window at a time write a page, until its lease expires and another window takes over', async () => {
  const id = newPageId();
  const first = windowOf(owner, id);
  const second = windowOf(guest, id);
  await first.create();
  expect(await second.acquire()).toMatchObject({ granted: false, locked: true, heldByCurrentUser: false });
  expect(await ask(guest, 'rpc_page_edit_status', { p_page_id: id })).toMatchObject({
    locked: true,
    holderEmail: 'owner@example.com',
  });
  expect(await second.change('title', 'Mine')).toMatchObject({ success: false, error: 'page_edit_lease_lost' });
  await runOut(id);
  expect(await second.acquire()).toMatchObject({ granted: true, generation: 2 });
  expect(await first.renew()).toMatchObject({ success: false, error: 'page_edit_lease_lost' });
  expect(await first.change('content', [], 0)).toMatchObject({ error: 'page_edit_lease_lost' });
  expect(await first.release()).toMatchObject({ released: false });
  expect(await second.release()).toMatchObject({ released: true });
  expect(await first.acquire()).toMatchObject({ granted: true });
  // A list that renames the page acquires the lease again in the same window. Pending saves must still be accepted.
  const save = first.change('content', [{ type: 'paragraph' }], 0);
  await first.acquire();
  expect(await save).toMatchObject({ success: true, page: { revision: 1, content: [{ type: 'paragraph' }] } });
  expect(await first.change('content', [], 0)).toMatchObject({ error: 'page_revision_conflict' });
});

test('creates a page once if the request is repeated after a lost response', async () => {
  const id = newPageId();
  const window = windowOf(owner, id);
  await window.create();
  expect(await window.create()).toMatchObject({ success: true, page: { id, revision: 0 }, lease: { granted: true } });
  expect(await window.create([{ type: 'paragraph' }])).toMatchObject({ error: 'page_already_exists' });
});

test('shows pages to everybody who sees the board, and lets its editors change them', async () => {
  const id = newPageId();
  const mine = windowOf(guest, id);
  const block = { type: 'image', props: { url: `tarvexbrd-asset:${PICTURE}` } };
  expect(await mine.create([block])).toMatchObject({ page: { user_id: owner.userId, content: [block] } });
  const read = async (account: TestAccount) => (await account.client.from('pages').select('*').eq('id', id)).data;
  expect(await read(owner)).toMatchObject([{ title: 'Notes', content: [block] }]);
  expect(await read(stranger)).toEqual([]);
  expect(await windowOf(stranger, id).acquire()).toMatchObject({ success: false, error: 'page_not_found' });
  expect(await windowOf(stranger, newPageId()).create()).toMatchObject({ error: 'page_edit_forbidden' });
  await stranger.client.from('pages').update({ sort_order: 9 }).eq('id', id);
  expect(await read(owner)).not.toMatchObject([{ sort_order: 9 }]);

  const pictures = () =>
    cloud.backEnd.database.sql('select board_id from api.asset_references where asset_id = $1', [PICTURE]);
  expect(await pictures()).toEqual([{ board_id: BOARD }]);
  expect(await mine.change('soft_delete')).toMatchObject({ success: true });
  expect(await pictures()).toEqual([]);
  const listed = async (account: TestAccount) =>
    (await ask(account, 'rpc_board_item_trash_list', { p_board_ids: [BOARD] })).items;
  expect(await listed(owner)).toMatchObject([{ kind: 'page', id, title: 'Notes' }]);
  expect(await listed(stranger)).toEqual([]);
  const restore = (account: TestAccount) => ask(account, 'rpc_board_item_restore', { p_kind: 'page', p_item_id: id });
  expect(await restore(stranger)).toMatchObject({ success: false });
  expect(await restore(owner)).toMatchObject({ success: true });
  expect(await pictures()).toHaveLength(1);
});

test('creates pages after one that a member has moved to the largest position', async () => {
  const id = newPageId();
  await windowOf(guest, id).create();
  const { error } = await guest.client
    .from('pages')
    .update({ sort_order: 2 ** 31 - 1 })
    .eq('id', id);
  expect(error).toBeNull();
  expect(await windowOf(owner, newPageId()).create()).toMatchObject({ success: true });
});

test('saves a long text that looks like the address of a picture', async () => {
  const text = `tarvexbrd-asset:${randomBytes(6_000).toString('hex')}`;
  const page = windowOf(owner, newPageId());
  expect(await page.create([{ type: 'paragraph', content: [{ type: 'text', text }] }])).toMatchObject({
    success: true,
  });
});

test('copies the pages of a copied project and updates its cards', async () => {
  const id = newPageId();
  await windowOf(owner, id).create([{ type: 'paragraph' }]);
  const { sql } = cloud.backEnd.database;
  await sql(
    "insert into board_canvases (id, board_id, name, position, nodes_json) values ('cv_12345678', $1, 'Board', 0, $2)",
    [BOARD, [{ id: 'n', type: 'noteNode', data: { pageId: id } }]],
  );
  const copy = { p_source_board_id: BOARD, p_new_board_id: 'board_copy', p_title: 'Copy' };
  expect(await ask(owner, 'rpc_project_duplicate', copy)).toMatchObject({ success: true });
  const [card] = await sql<{ id: string }>(
    "select nodes_json -> 0 -> 'data' ->> 'pageId' as id from board_canvases where board_id = 'board_copy'",
  );
  expect(card?.id).not.toBe(id);
  const { data } = await owner.client.from('pages').select('board_id, content').eq('id', card?.id);
  expect(data).toEqual([{ board_id: 'board_copy', content: [{ type: 'paragraph' }] }]);
});

test('copies the pages, sheets and slides of a board to its new project', async () => {
  const { sql } = cloud.backEnd.database;
  const project = { p_source_board_id: BOARD, p_new_board_id: 'board_target', p_title: 'Target' };
  await ask(owner, 'rpc_project_duplicate', project);
  const [pageId, sheetId, documentId] = [newPageId(), `sheet_${randomUUID()}`, 'drawing_plan'];
  await windowOf(owner, pageId).create();
  await sql(`select internal.insert_sheet($1, $2, 'Costs', '{}')`, [sheetId, BOARD]);
  await sql(`insert into api.drawing_documents (id, board_id, manifest) values ($1, $2, '{"title": "Plan"}')`, [
    documentId,
    BOARD,
  ]);
  await sql(
    "insert into board_canvases (id, board_id, name, position, nodes_json) values ('cv_withitems', $1, 'Board', 1, $2)",
    [BOARD, JSON.stringify([{ data: { pageId } }, { data: { sheetId } }, { data: { documentId } }])],
  );
  const source = { p_source_board_id: BOARD, p_source_canvas_id: 'cv_withitems' };
  const target = { p_target_board_id: 'board_target', p_new_canvas_id: 'cv_copied000', p_name: 'Board' };
  expect(await ask(owner, 'rpc_board_canvas_copy', { ...source, ...target })).toMatchObject({ success: true });

  // The copies must not depend on the other project, which may be deleted.
  const [copy] = await sql<{ nodes_json: { data: object }[] }>(
    "select nodes_json from board_canvases where id = 'cv_copied000'",
  );
  const ids = copy?.nodes_json.flatMap(({ data }) => Object.values(data));
  const projects = await sql(
    `select board_id from (select id, board_id from pages union all select id, board_id from api.sheets
       union all select id, board_id from api.drawing_documents) as items where id = any($1)`,
    [ids],
  );
  expect(projects).toEqual(Array(3).fill({ board_id: 'board_target' }));
});

test('copies a page with its pictures, but only for editors of both projects', async () => {
  const { sql } = cloud.backEnd.database;
  const place = 'user_id, project_id, board_folder_id, real_project_id, name';
  await sql(`insert into boards (id, ${place}) select 'board_other', ${place} from boards where id = $1`, [BOARD]);
  const [plain, pictured] = [newPageId(), newPageId()];
  const plainWindow = windowOf(owner, plain);
  await plainWindow.create([{ type: 'paragraph' }]);
  await windowOf(guest, pictured).create([{ type: 'image', props: { url: `tarvexbrd-asset:${GUESTS_PICTURE}` } }]);
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, $3, 'png', 'image/png', 3)`,
    [GUESTS_PICTURE, guest.userId, `users/${guest.userId}/picture.png`],
  );
  const copy = (account: TestAccount, id: string, target: string, title: string | null = null) =>
    ask(account, 'rpc_board_item_copy', { p_kind: 'page', p_item_id: id, p_target_board_id: target, p_title: title });

  const repeated = { p_kind: 'page', p_item_id: plain, p_target_board_id: 'board_other', p_title: null, p_key: 'k' };
  const { id } = await ask(owner, 'rpc_board_item_copy', repeated);
  expect(await ask(owner, 'rpc_board_item_copy', repeated)).toMatchObject({ success: true, id });
  expect(await copy(owner, plain, 'board_other')).not.toMatchObject({ id });
  const { data } = await owner.client.from('pages').select('board_id, title, content').eq('id', id);
  expect(data).toEqual([{ board_id: 'board_other', title: 'Notes', content: [{ type: 'paragraph' }] }]);
  await plainWindow.change('title', 'Edited');
  expect(await ask(owner, 'rpc_board_item_copy', repeated)).toMatchObject({ success: true, title: 'Edited' });
  expect(await copy(guest, pictured, BOARD, 'Again')).toMatchObject({ success: true, boardId: BOARD, title: 'Again' });
  expect(await copy(guest, plain, 'board_other')).toMatchObject({ error: 'page_edit_forbidden' });
  expect(await copy(stranger, plain, BOARD)).toMatchObject({ error: 'page_not_found' });
  expect(await copy(owner, pictured, 'board_other')).toMatchObject({ success: true });
  const stored = await sql('select from api.asset_objects where owner_user_id = $1', [owner.userId]);
  expect(stored, 'the copy keeps its picture when the guest deletes the account').toHaveLength(1);
});

test('keeps a note from outside until a program has placed its card', async () => {
  const id = newPageId();
  await windowOf(owner, id).create();
  await cloud.backEnd.database.sql('insert into api.waiting_notes (page_id) values ($1)', [id]);
  const waiting = async (account: TestAccount) =>
    await ask(account, 'rpc_note_card_pending_placements', { p_board_id: BOARD, p_session_id: randomUUID() });
  expect(await waiting(owner)).toMatchObject({ notes: [{ id, title: 'Notes' }] });
  expect(await waiting(stranger)).toMatchObject({ success: false });
  const placed = { p_board_id: BOARD, p_page_ids: [id], p_card_removed: false };
  expect(await ask(stranger, 'rpc_note_card_mark_placed', placed)).toMatchObject({ placed: 0 });
  expect(await ask(owner, 'rpc_note_card_mark_placed', placed)).toMatchObject({ placed: 1 });
  expect(await waiting(owner)).toMatchObject({ notes: [] });
});
