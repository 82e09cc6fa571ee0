/*
 * Tests review threads on a shared board through the client library, as its owner, a guest who
 * reviews and a stranger. One back end and one board serve the whole run, so threads that a test
 * leaves behind are still there in the next ones. The first test relies on this order, because it
 * expects its own thread to be the only one. Later tests therefore look up their threads by id.
 * Most calls go through small helpers that fill in valid parameters, and SQL on the database sets
 * up what the tests don't create through procedures.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { BOARD, startWithBoard, type TestAccount } from './testBoard.ts';
import type { TestBackEnd } from './testing.ts';

/**
 * An asset id that belongs to nobody until the picture test inserts a row for it.
 */
const PICTURE = 'b'.repeat(64);

let cloud: TestBackEnd;
let owner: TestAccount;
let guest: TestAccount;
let stranger: TestAccount;

beforeAll(async () => {
  ({ cloud, owner, guest, stranger } = await startWithBoard());
});
afterAll(() => cloud.stop());

/**
 * Returns the first row of the result, or the error message under refused, so that a test can
 * compare both outcomes in the same way. A refusal is an error of the call, whereas outcomes such
 * as stale arrive as a status in a normal row.
 */
async function ask({ client }: TestAccount, procedure: string, parameters: object = {}) {
  const { data, error } = await client.rpc(procedure, { p_board_id: BOARD, ...parameters });
  return error ? { refused: error.message } : data[0];
}

/**
 * The default ids are created anew for each call, and passing undefined selects them too. Pass
 * fixed ids to send the same request twice. Values in more are spread last, so they replace the
 * default anchor on the board.
 */
function begin(
  account: TestAccount,
  ids = { p_thread_id: randomUUID(), p_comment_id: randomUUID() },
  more: object = {},
) {
  const anchor = { p_anchor_kind: 'board', p_anchor_x: 4, p_anchor_y: -2.5, p_anchor_node_id: null };
  return ask(account, 'create_board_review_thread', { ...ids, ...anchor, p_body: 'Oak?', ...more });
}

/**
 * The version is the one the caller believes the thread to have. A new comment id is made unless
 * more contains one, which is how a test repeats a request.
 */
function answer(account: TestAccount, threadId: string, version: number, more: object = {}) {
  const comment = { p_comment_id: randomUUID(), p_parent_comment_id: null, p_body: 'Walnut.' };
  const parameters = { p_thread_id: threadId, p_expected_state_version: version, ...comment, ...more };
  return ask(account, 'add_board_review_comment', parameters);
}

// The version goes from 1 to 2 with the reply, to 3 when the thread is resolved and to 4 when it
// is reopened. Refused and repeated requests leave it as it is.
test('comments on, resolves and reopens a thread only with its latest version', async () => {
  const ids = { p_thread_id: randomUUID(), p_comment_id: randomUUID() };
  const thread = await begin(guest, ids);
  expect(thread).toMatchObject({
    status: 'created',
    thread_id: ids.p_thread_id,
    thread_status: 'open',
    state_version: 1,
  });
  // Repeating a request with the same ids returns the first answer instead of creating a second
  // thread. From another account, the same ids are refused.
  expect(await begin(guest, ids), 'sent again').toEqual(thread);
  expect(await begin(owner, ids)).toEqual({ refused: 'board_review_request_reused' });

  const reply = { p_parent_comment_id: ids.p_comment_id, p_comment_id: randomUUID() };
  expect(await answer(owner, thread.thread_id, 1, reply)).toMatchObject({ status: 'created', state_version: 2 });
  // Version 1 is outdated by now, but the comment id is already known, so the repetition gets the
  // original answer and not stale.
  expect(await answer(owner, thread.thread_id, 1, reply), 'sent again').toMatchObject({
    status: 'created',
    state_version: 2,
  });
  // This comment has a new id, so the outdated version counts. The answer contains the current
  // version 2, with which a client could try again.
  expect(await answer(guest, thread.thread_id, 1)).toMatchObject({
    status: 'stale',
    state_version: 2,
    comment_id: null,
  });
  // The parent is itself a reply, which can't be answered.
  const toReply = { p_parent_comment_id: reply.p_comment_id };
  expect(await answer(guest, thread.thread_id, 2, toReply), 'one level deep').toMatchObject({
    status: 'parent_not_found',
  });

  const resolve = (p_resolved: boolean, p_expected_state_version: number) =>
    ask(owner, 'set_board_review_thread_resolution', {
      p_thread_id: thread.thread_id,
      p_resolved,
      p_expected_state_version,
    });
  expect(await resolve(true, 2)).toMatchObject({ status: 'resolved', state_version: 3, resolved_by: owner.userId });
  // The version is current but the thread is already resolved, so nothing changes and the version
  // stays at 3.
  expect(await resolve(true, 3)).toMatchObject({ status: 'unchanged', state_version: 3 });
  // Even with the current version, a resolved thread takes no comments until it is reopened.
  expect(await answer(guest, thread.thread_id, 3)).toMatchObject({ status: 'thread_resolved', state_version: 3 });
  expect(await resolve(false, 3)).toMatchObject({ status: 'reopened', state_version: 4, resolved_at: null });

  const { threads, ...access } = await ask(guest, 'get_board_review_snapshot');
  // toEqual also fails on additional fields, so the guest's access is checked completely.
  expect(access).toEqual({
    status: 'ok',
    board_id: BOARD,
    access_role: 'reviewer',
    can_write: true,
    can_moderate: false,
  });
  // The array must match in length, which shows that the rejected and repeated comments were not
  // stored.
  expect(threads).toMatchObject([
    { id: ids.p_thread_id, anchorX: 4, anchorNodeId: null, comments: [{ body: 'Oak?' }, { body: 'Walnut.' }] },
  ]);
  const { data: counts } = await owner.client.rpc('read_board_review_open_counts', { p_board_ids: [BOARD] });
  expect(counts).toMatchObject([{ board_id: BOARD, scope: 'shared', open_count: 1, read_only: false }]);
});

test('keeps a position on its board when boards are reordered, and finds the board of a node', async () => {
  const { sql } = cloud.backEnd.database;
  const board = (id: string, position: number, nodes: object[]) =>
    sql('insert into board_canvases (id, board_id, name, position, nodes_json) values ($1, $2, $1, $3, $4)', [
      id,
      BOARD,
      position,
      nodes,
    ]);
  // The negative position puts this canvas before those counted from 0. A thread without a canvas
  // id must still land on the canvas whose id starts with cv1_, not on whichever comes first.
  await board('cv_garden00', -1, [
    { id: 'tree', type: 'noteNode' },
    { id: 'result', type: 'mediaNode', data: { placeholderId: 'generating' } },
  ]);
  await board('cv_deleted0', 5, []);
  await sql("update board_canvases set deleted_at = now() where id = 'cv_deleted0'");
  const node = { p_anchor_kind: 'node', p_anchor_x: null, p_anchor_y: null };
  // Pairs the parameters of a thread with the canvas expected for it. The node result is also
  // found by its placeholderId, generating. A node that is on no canvas still gets a thread, but
  // with canvasId null.
  const rows = [
    [{}, `cv1_${BOARD}`],
    [{ p_anchor_canvas_id: 'cv_garden00' }, 'cv_garden00'],
    [{ ...node, p_anchor_node_id: 'tree' }, 'cv_garden00'],
    [{ ...node, p_anchor_node_id: 'generating' }, 'cv_garden00'],
    [{ ...node, p_anchor_node_id: 'gone' }, null],
  ] as const;
  for (const [place, canvasId] of rows) {
    const { thread_id } = await begin(guest, undefined, place);
    const { threads } = await ask(owner, 'get_board_review_snapshot');
    expect(threads.find(({ id }: { id: string }) => id === thread_id)).toMatchObject({ canvasId });
  }
  // A deleted canvas is refused in the same way as one that never existed.
  for (const p_anchor_canvas_id of ['cv_deleted0', 'cv_unknown0']) {
    expect(await begin(guest, undefined, { p_anchor_canvas_id })).toEqual({ refused: 'board_review_anchor_invalid' });
  }
});

test('if there are too many comments, keeps the first of every thread, the latest, and those of the open thread', async () => {
  const older = await begin(guest);
  await answer(owner, older.thread_id, 1);
  const { thread_id, comment_id } = await begin(guest);
  // Inserted directly to avoid 600 calls. The times lie 1 to 600 seconds ahead, so these replies
  // are newer than the comments of the older thread, and Reply 600 is the newest of them.
  await cloud.backEnd.database.sql(
    `insert into board_review_comments (id, thread_id, board_id, body, created_at)
     select gen_random_uuid(), $1, $2, 'Reply ' || i, now() + i * interval '1 second' from generate_series(1, 600) as i`,
    [thread_id, BOARD],
  );
  const read = async (id: string, parameters = {}) => {
    const { threads } = await ask(owner, 'get_board_review_snapshot', parameters);
    return threads.find((thread: { id: string }) => thread.id === id);
  };
  const { comments } = await read(thread_id);
  expect(comments[0]).toMatchObject({ id: comment_id });
  expect(comments.at(-1)).toMatchObject({ body: 'Reply 600' });
  // The older thread keeps its first comment, while commentCount still reports both. Naming the
  // thread in p_thread_id brings back the second one.
  expect(await read(older.thread_id)).toMatchObject({ commentCount: 2, comments: [{ id: older.comment_id }] });
  expect((await read(older.thread_id, { p_thread_id: older.thread_id })).comments).toHaveLength(2);
  // Takes the large thread away again, because the following tests use the same board.
  await ask(owner, 'delete_board_review_thread', { p_thread_id: thread_id, p_expected_state_version: 1 });
});

test('lets only the author and the owner delete comments and threads', async () => {
  const { thread_id: p_thread_id, comment_id: p_comment_id } = await begin(owner);
  const comment = { p_thread_id, p_comment_id, p_expected_state_version: 1 };
  expect(await ask(guest, 'delete_board_review_comment', comment)).toMatchObject({ status: 'delete_forbidden' });
  // Uses version 1 like the guest's attempt, so a forbidden deletion must not raise the version.
  expect(await ask(owner, 'delete_board_review_comment', comment)).toMatchObject({
    status: 'deleted',
    state_version: 2,
  });
  const thread = { p_thread_id, p_expected_state_version: 2 };
  expect(await ask(guest, 'delete_board_review_thread', thread)).toMatchObject({ status: 'delete_forbidden' });
  // The only comment was deleted just before, yet the count is 1, so deleted comments are
  // included. The version remains 2.
  expect(await ask(owner, 'delete_board_review_thread', thread)).toMatchObject({
    status: 'deleted',
    state_version: 2,
    deleted_comment_count: 1,
  });
  expect(await ask(owner, 'delete_board_review_thread', thread)).toMatchObject({ status: 'thread_not_found' });
});

test('accepts only pictures of the author, and keeps them as long as the comment', async () => {
  const ids = { p_thread_id: randomUUID(), p_comment_id: randomUUID() };
  const anchor = { p_anchor_kind: 'node', p_anchor_x: null, p_anchor_y: null, p_anchor_node_id: 'n1' };
  const parameters = { ...ids, ...anchor, p_body: 'Like this', p_media_asset_ids: [PICTURE] };
  // Sends the same ids each time. After the refusal they must still be free, or the second attempt
  // could not succeed.
  const create = () => ask(guest, 'create_board_review_thread_with_media', parameters);
  expect(await create()).toEqual({ refused: 'board_review_media_missing' });
  const { sql } = cloud.backEnd.database;
  // Registers the picture with the guest as its owner, which is what the refused attempt lacked.
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, 'key', 'png', 'image/png', 3)`,
    [PICTURE, guest.userId],
  );
  expect(await create()).toMatchObject({ status: 'created' });
  // Lists the boards that refer to the picture. The reference appears with the comment and must
  // disappear when the comment is deleted.
  const uses = () => sql('select board_id from api.asset_references where asset_id = $1', [PICTURE]);
  expect(await uses()).toEqual([{ board_id: BOARD }]);
  const comment = { ...ids, p_expected_state_version: 1 };
  expect(await ask(guest, 'delete_board_review_comment', comment)).toMatchObject({ status: 'deleted' });
  expect(await uses()).toEqual([]);
});

test('prevents strangers from reading, writing and listening', async () => {
  // A stranger is told that the board was not found, not that access is forbidden.
  expect(await ask(stranger, 'get_board_review_snapshot')).toMatchObject({ status: 'board_not_found', threads: [] });
  expect(await begin(stranger)).toMatchObject({ status: 'board_not_found', thread_id: null });
  // Reading the table directly gives an empty list and no error, because the rows are filtered
  // out.
  expect((await stranger.client.from('board_review_comments').select('body')).data).toEqual([]);
  const roleOf = async ({ client }: TestAccount) =>
    (await client.rpc('current_board_live_access_role', { p_board_id: BOARD })).data;
  expect([await roleOf(owner), await roleOf(guest), await roleOf(stranger)]).toEqual(['owner', 'reviewer', null]);

  // The token must be set before subscribing, since a private channel is joined with the rights of
  // its account.
  await stranger.client.realtime.setAuth(stranger.accessToken);
  const channel = stranger.client.channel(`board-presence:${BOARD}`, { config: { private: true } });
  // The promise keeps the first status reported, so later ones can't change the result.
  const status = await new Promise((resolve) => channel.subscribe(resolve));
  expect(status).toBe('CHANNEL_ERROR');
  await stranger.client.removeAllChannels();
});

test('notifies others on the board of new comments and deleted threads', async () => {
  // Collects both kinds of notification: a new comment row is recorded as its board id, a
  // broadcast as its whole payload.
  const heard = vi.fn();
  await guest.client.realtime.setAuth(guest.accessToken);
  const channel = guest.client
    .channel(`board-review:${BOARD}`, { config: { private: true } })
    .on(
      'postgres_changes',
      { event: 'INSERT', schema: 'public', table: 'board_review_comments', filter: `board_id=eq.${BOARD}` },
      ({ new: row }) => heard(row.board_id),
    )
    .on('broadcast', { event: 'changed' }, ({ payload }) => heard(payload));
  // Waits until the channel has joined, because a comment created earlier might not be announced
  // to the guest.
  await new Promise<void>((resolve) => channel.subscribe((status) => status === 'SUBSCRIBED' && resolve()));
  const { thread_id: p_thread_id } = await begin(owner);
  // Notifications arrive some time after the procedure has returned, so the expectation is retried
  // until it holds.
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(BOARD));
  await ask(owner, 'delete_board_review_thread', { p_thread_id, p_expected_state_version: 1 });
  const gone = { kind: 'board_review_thread_deleted', boardId: BOARD };
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(gone));
  await guest.client.removeAllChannels();
});
