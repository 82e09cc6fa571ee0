/*
 * Calls the server's procedures for sheets as an owner, a guest with access and a stranger, and
 * checks their answers and what the database holds afterwards. `windowOf` stands for an open
 * window: creating or acquiring a sheet gives it a lease token, which it sends with each change
 * and with the release. A save also names the revision it builds on, so both the lease and the
 * revision can refuse it. The tests share one back end, so they use new sheet ids, and clear the
 * table where the number of sheets matters.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BOARD, startWithBoard, type TestAccount } from './testBoard.ts';
import type { TestBackEnd } from './testing.ts';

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
  // Only errors of the call itself throw. A refusal by the procedure arrives as data with an
  // `error` field, which the tests compare.
  if (error) throw error;
  return data;
}

/**
 * The keys `b` and `a` are deliberately out of order, so a store that sorts keys, as `jsonb` does,
 * would change the text. The same `text` gives an equal workbook, which lets a test repeat a
 * request exactly.
 */
const workbook = (text: string) => ({
  sheetOrder: ['s'],
  sheets: { s: { name: text, cellData: { 0: {} } } },
  b: 1,
  a: 2,
});
const newSheetId = () => `sheet_${randomUUID()}`;

/** Simulates a window of an account. It remembers its latest lease. */
function windowOf(account: TestAccount, sheetId: string, token = '') {
  // Each window has its own session id, so two windows of one account count as different holders.
  const holder = { p_sheet_id: sheetId, p_holder_session_id: randomUUID() };
  // A function, because the token changes with `create` and `acquire`. An object built once would
  // keep sending the first token.
  const held = () => ({ ...holder, p_lease_token: token });
  return {
    async create(snapshot: unknown = workbook('one')) {
      const sheet = { p_board_id: BOARD, p_title: 'Costs', p_snapshot: snapshot };
      const answer = await ask(account, 'rpc_sheet_create_with_lease', { ...holder, ...sheet });
      token = answer.lease?.leaseToken;
      return answer;
    },
    async acquire() {
      const answer = await ask(account, 'rpc_sheet_edit_acquire', holder);
      // A refused request brings no token. The window then keeps what it had, which is an empty
      // string if it never held a lease.
      token = answer.leaseToken ?? token;
      return answer;
    },
    release: () => ask(account, 'rpc_sheet_edit_release', held()),
    change: (operation: string, value: unknown = null, revision: number | null = null) =>
      ask(account, 'rpc_sheet_mutate_locked', {
        ...held(),
        p_operation: operation,
        p_value: value,
        p_expected_revision: revision,
      }),
  };
}

test('lets one window at a time edit a sheet, and saves only on top of the expected revision', async () => {
  const id = newSheetId();
  const [first, second] = [windowOf(owner, id), windowOf(guest, id)];
  expect(await first.create()).toMatchObject({ sheet: { id, boardId: BOARD, title: 'Costs', revision: 0 } });
  // A repeated request after a lost response.
  expect(await first.create()).toMatchObject({ success: true });
  // The same account and id, but a new window with other contents: this isn't a repetition, so the
  // existing sheet must stay as it is.
  expect(await windowOf(owner, id).create(workbook('other'))).toMatchObject({ error: 'sheet_already_exists' });
  expect(await second.acquire()).toMatchObject({ granted: false, locked: true, error: 'sheet_edit_locked' });
  expect(await ask(guest, 'rpc_sheet_edit_status', { p_sheet_id: id })).toMatchObject({
    holderEmail: 'owner@example.com',
  });
  // The guest has access to the board, but no lease. Access alone doesn't allow changes.
  expect(await second.change('title', 'Mine')).toMatchObject({ error: 'sheet_edit_lease_lost' });
  // The first save expects revision 0 and makes it 1. The next one still expects 0, so it is
  // refused even though the window holds the lease, and the answer names the current revision.
  expect(await first.change('snapshot', workbook('two'), 0)).toMatchObject({ sheet: { revision: 1 } });
  expect(await first.change('snapshot', workbook('three'), 0)).toMatchObject({
    error: 'sheet_revision_conflict',
    revision: 1,
  });
  await first.release();
  expect(await second.acquire()).toMatchObject({ granted: true });
  const { sheet } = await ask(guest, 'rpc_sheet_get', { p_sheet_id: id });
  // Programs recognize their own save by its text, so the order of the keys must not change.
  expect(JSON.stringify(sheet.snapshot)).toBe(JSON.stringify(workbook('two')));
});

// The prefix belongs to another kind of item, so the id is treated as taken even though it is
// random and new.
test.each(['page', 'drawing', 'office'])('creates no sheet with an id that starts with "%s_"', async (kind) => {
  const answer = await windowOf(guest, `${kind}_${randomUUID()}`).create();
  expect(answer).toEqual({ success: false, error: 'sheet_already_exists' });
});

test('rejects snapshots that take more than 2 MiB as text in the database', async () => {
  const id = newSheetId();
  const mine = windowOf(owner, id);
  await mine.create();
  // Counts the text as PostgreSQL prints it, with a space after the colon: the frame takes 9
  // bytes. For the limit plus one, 2,097,153 bytes, this leaves 2,097,144 letters.
  const ofBytes = (bytes: number) => ({ t: 'x'.repeat(bytes - '{"t": ""}'.length) });
  const limit = 2 * 1024 * 1024;
  expect(await mine.change('snapshot', ofBytes(limit + 1), 0)).toMatchObject({
    error: 'sheet_too_large',
    bytes: limit + 1,
  });
  // Still expects revision 0, because the refused save didn't count. Exactly 2 MiB are allowed.
  expect(await mine.change('snapshot', ofBytes(limit), 0)).toMatchObject({ sheet: { snapshotBytes: limit } });
});

test('lists, deletes, restores and copies sheets for people with access', async () => {
  const { sql } = cloud.backEnd.database;
  await sql('delete from api.sheets');
  const ids = [newSheetId(), newSheetId(), newSheetId()];
  // One after the other, so that each sheet is newer than the one before and the order of the list
  // is known.
  for (const id of ids) await windowOf(owner, id).create();
  // A page continues after the time and id of the last sheet seen. With a limit of 2, the three
  // sheets come as the newest two and then the oldest one.
  const list = (account: TestAccount, before: { id?: string; updatedAt?: string } = {}) =>
    ask(account, 'rpc_sheet_list', {
      p_board_ids: [BOARD],
      p_before_updated_at: before.updatedAt ?? null,
      p_before_id: before.id ?? null,
      p_limit: 2,
    });
  const page = await list(guest);
  expect(page).toMatchObject({ more: true, sheets: [{ id: ids[2] }, { id: ids[1] }] });
  expect(await list(guest, page.sheets[1])).toMatchObject({ more: false, sheets: [{ id: ids[0] }] });
  expect(await list(stranger)).toMatchObject({ sheets: [] });

  const [id = ''] = ids;
  // Creating the sheets left the owner's windows with leases. Ending them lets the guest acquire
  // one without waiting.
  await sql("update api.edit_leases set expires_at = now() - interval '1 s'");
  const mine = windowOf(guest, id);
  await mine.acquire();
  expect(await mine.change('soft_delete')).toMatchObject({ sheet: { deleted: true } });
  expect(await ask(owner, 'rpc_sheet_states', { p_sheet_ids: ids.slice(0, 2) })).toMatchObject({
    states: expect.arrayContaining([
      { id, deleted: true },
      { id: ids[1], deleted: false },
    ]),
  });
  const targets = { p_board_id: BOARD, p_sheet_ids: ids, p_office_file_ids: [], p_page_ids: [], p_slide_ids: [] };
  expect(await ask(owner, 'rpc_board_card_targets_deleted', targets)).toMatchObject({ sheets: [id], pages: [] });
  expect((await ask(owner, 'rpc_board_item_trash_list', { p_board_ids: [BOARD] })).items).toMatchObject([
    { kind: 'sheet', id, title: 'Costs' },
  ]);
  // The stranger tries first, while the sheet is still in the trash, so the refusal can't be due
  // to a sheet that was already restored.
  expect(await ask(stranger, 'rpc_board_item_restore', { p_kind: 'sheet', p_item_id: id })).toMatchObject({
    success: false,
  });
  expect(await ask(owner, 'rpc_board_item_restore', { p_kind: 'sheet', p_item_id: id })).toMatchObject({
    success: true,
  });

  const copy = { p_kind: 'sheet', p_item_id: id, p_target_board_id: BOARD, p_title: 'Again' };
  // For a stranger the sheet doesn't seem to exist, even with the right id.
  expect(await ask(stranger, 'rpc_board_item_copy', copy)).toMatchObject({ error: 'sheet_not_found' });
  expect(await ask(guest, 'rpc_board_item_copy', copy)).toMatchObject({ success: true, title: 'Again' });

  await sql(
    "insert into board_canvases (id, board_id, name, position, nodes_json) values ('cv_12345678', $1, 'Board', 0, $2)",
    [BOARD, [{ id: 'n', type: 'sheetNode', data: { sheetId: id } }]],
  );
  const project = { p_source_board_id: BOARD, p_new_board_id: 'board_copy', p_title: 'Copy' };
  expect(await ask(owner, 'rpc_project_duplicate', project)).toMatchObject({ success: true });
  // Follows the copied card to its sheet and requires both to be in the new project. A card that
  // still pointed to the original sheet would give no row, as that sheet belongs to the old board.
  const [card] = await sql<{ title: string }>(
    `select s.title from board_canvases c join api.sheets s on s.id = c.nodes_json -> 0 -> 'data' ->> 'sheetId'
     where c.board_id = 'board_copy' and s.board_id = 'board_copy'`,
  );
  expect(card).toEqual({ title: 'Costs' });
});

test('keeps a sheet from outside until a program has placed its card', async () => {
  const { sql } = cloud.backEnd.database;
  const [left] = await sql<{ answer: { id: string } }>('select internal.leave_sheet($1, $2, $3, $4::json) as answer', [
    owner.userId,
    BOARD,
    'From outside',
    JSON.stringify(workbook('x')),
  ]);
  const { id } = left?.answer ?? {};
  const waiting = (account: TestAccount) =>
    ask(account, 'rpc_sheet_pending_placements_v2', { p_board_id: BOARD, p_session_id: randomUUID() });
  const listed = { sheets: [{ id, title: 'From outside' }] };
  // Before the board is shared, the owner gets the sheet both times, although each request has a
  // new session id.
  expect([await waiting(owner), await waiting(owner)]).toMatchObject([listed, listed]);
  expect(await waiting(stranger)).toMatchObject({ success: false });
  // Clears the claim that the requests above may have left, so that the next two start equal.
  await sql('update api.waiting_sheets set claimed_until = null');
  await sql("insert into board_share_settings (board_id, sharing_mode) values ($1, 'shared')", [BOARD]);
  // Both have the shared board open. Only one of their programs may add the card.
  expect([await waiting(guest), await waiting(owner)]).toMatchObject([listed, { sheets: [] }]);
  const placed = { p_board_id: BOARD, p_sheet_ids: [id], p_card_removed: false };
  // For a stranger nothing is marked, which shows as a count of 0 and not as an error.
  expect(await ask(stranger, 'rpc_sheet_mark_placed', placed)).toMatchObject({ placed: 0 });
  expect(await ask(owner, 'rpc_sheet_mark_placed', placed)).toMatchObject({ placed: 1 });
  expect(await waiting(owner)).toMatchObject({ sheets: [] });
});
