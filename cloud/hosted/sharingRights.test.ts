/** Tests access rights for clients that skip the program and its checks, and call the server directly. */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { BOARD, startWithBoard, type TestAccount } from './testBoard.ts';
import type { TestBackEnd } from './testing.ts';

/**
 * The tests below pass it as a thread, comment or request id and expect a named refusal, not a
 * database error.
 */
const NO_CLIENT_ID = '00000000-0000-0000-0000-000000000000';
/**
 * 86,400,000 ms are 24 hours. The time is computed once when the module loads, so invitations to
 * projects and to folders share the same expiry.
 */
const expiry = { p_expires_at: new Date(Date.now() + 86_400_000).toISOString() };
/**
 * Looks up `cloud` only when called, because `beforeAll` assigns it later. Reading it here
 * directly would throw while the module loads. Tests use this to create states that the client of
 * an account doesn't produce itself.
 */
const sql: TestBackEnd['backEnd']['database']['sql'] = (...query) => cloud.backEnd.database.sql(...query);

let cloud: TestBackEnd;
let owner: TestAccount;
let guest: TestAccount;
let stranger: TestAccount;

// The tests share one back end, one board and these accounts, and run in order. What a test leaves
// behind is therefore visible to the later ones, which is why many of them undo their changes or
// sign up new accounts.
beforeAll(async () => {
  ({ cloud, owner, guest, stranger } = await startWithBoard());
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  await sql(
    `insert into board_canvases (id, board_id, name, position, deleted_at)
       values ('cv_shown', $1, 'Plan', 0, null), ('cv_deleted', $1, 'Our margins', 1, now())`,
    [BOARD],
  );
});
afterAll(() => cloud.stop());

/** Returns the error message, the status or the rows. */
async function ask({ client }: TestAccount, procedure: string, parameters: object = {}) {
  // An error becomes its message instead of an exception, so refusals can be compared like
  // answers. Without an error, the `status` of the first row wins. Rows without that column, empty
  // lists and plain objects come back whole: `[]` has no first row, so the result is `[]`.
  const { data, error } = await client.rpc(procedure, parameters);
  return error?.message ?? data?.[0]?.status ?? data;
}

async function idsIn({ client }: TestAccount, table: string) {
  // Reads with the account's own client, so the result holds only what the server shows this
  // account. A failed query gives undefined, which doesn't equal `[]`, so an error can't pass for
  // "sees nothing".
  return (await client.from(table).select('id')).data?.map(({ id }) => id);
}

const ofBoard = { p_board_id: BOARD };
/**
 * The request id also becomes the id of the invitation: tests answer or revoke it with this value.
 * The default is evaluated on each call, so two invitations don't share an id unless a test passes
 * one.
 */
const invitation = (p_invitee_email: string, p_request_id: string = randomUUID()) => ({
  ...ofBoard,
  ...expiry,
  p_role: 'reviewer',
  p_invitee_email,
  p_request_id,
});
/**
 * `more` comes last, so a test can replace a single valid value. Each call has new ids, so a
 * second call asks for a second thread and doesn't repeat the first request.
 */
const thread = (more: object = {}) => ({
  ...ofBoard,
  p_thread_id: randomUUID(),
  p_comment_id: randomUUID(),
  p_body: 'Oak?',
  p_anchor_kind: 'node',
  p_anchor_x: null,
  p_anchor_y: null,
  p_anchor_node_id: 'n1',
  ...more,
});

/**
 * Ignores the answer of the server, so a refused invitation shows only when somebody tries to
 * accept it. The returned request id is what the invited person has to pass as `p_invite_id`.
 */
async function inviteToFolder(host: TestAccount, p_project_id: string, person: TestAccount) {
  const p_request_id = randomUUID();
  const invited = { p_project_id, p_invitee_user_id: person.userId, p_role: 'editor', p_request_id, ...expiry };
  await ask(host, 'create_project_invite', invited);
  return p_request_id;
}

/**
 * Checks the acceptance, so a test stops here if its setup fails. The returned id is needed again
 * to remove the person or to leave, as `p_expected_source_invite_id`.
 */
async function joinFolder(host: TestAccount, p_project_id: string, person: TestAccount) {
  const p_request_id = await inviteToFolder(host, p_project_id, person);
  expect(await ask(person, 'respond_project_invite', { p_invite_id: p_request_id, p_accept: true })).toBe('accepted');
  return p_request_id;
}

// The procedure answers with an object from project id to time, so `ask` returns it unchanged. The
// stranger gets an empty object, not an error.
test('returns the last edit of documents only to people of the project', async () => {
  const values = "'page_edited-1', $1, 'Offer', '[]', 0, '2027-01-02'";
  await sql(`insert into pages (id, board_id, title, content, sort_order, updated_at) values (${values})`, [BOARD]);
  const times = await Promise.all([owner, guest, stranger].map((person) => ask(person, 'read_document_edit_times')));
  const edited = { [BOARD]: expect.stringMatching(/^2027-01-02/) };
  expect(times).toEqual([edited, edited, {}]);
  await sql("delete from pages where id = 'page_edited-1'");
});

test('prevents members from managing access', async () => {
  // The guest names himself as the target, so even giving up his own access through the owner's
  // procedure is refused.
  const member = { ...ofBoard, p_target_user_id: guest.userId, p_expected_source_invite_id: randomUUID() };
  const answers = [
    await ask(guest, 'create_board_invite', invitation('stranger@example.com')),
    await ask(guest, 'set_board_sharing_mode', { ...ofBoard, p_mode: 'private', p_expected_state_version: 1 }),
    await ask(guest, 'revoke_board_access', { ...member, p_expected_state_version: 1 }),
  ];
  expect(answers).toEqual(Array(3).fill('board_not_found'));
  const row = { board_id: BOARD, member_user_id: stranger.userId, source_invite_id: randomUUID() };
  // Writing the row directly must fail too, since a client can reach the table without the
  // procedures above.
  expect((await guest.client.from('board_memberships').insert(row)).error).not.toBeNull();
});

test('finds strangers only by their whole name or address, and known people by any part', async () => {
  // Both names contain '준호', but only the guest already shares a project with the owner. The same
  // query can therefore show the difference between known people and strangers.
  const names = { [guest.userId]: '김준호', [stranger.userId]: '박준호' };
  for (const [id, name] of Object.entries(names)) {
    await sql('update profiles set display_name = $2 where id = $1', [id, name]);
  }
  const find = async (p_query: string) => {
    const found = await ask(owner, 'search_board_invite_candidates', { ...ofBoard, p_query, p_limit: 20 });
    return found.map(({ display_name }: { display_name: string }) => display_name);
  };
  expect(await find('준호')).toEqual(['김준호']);
  // Two of the three syllables of the stranger's name find nobody, while the full name in the next
  // search finds him.
  expect(await find('박준')).toEqual([]);
  expect(await find('박준호')).toEqual(['박준호']);
  // A domain would otherwise list every account with an address there. Only the guest appears,
  // with or without the @.
  expect(await find('example.com')).toEqual(['김준호']);
  expect(await find('@example.com')).toEqual(['김준호']);
  // For a stranger, the part of the address up to and including the @ is enough.
  expect(await find('stranger@')).toEqual(['박준호']);
});

test('lists only people who have an address, which an account loses while it is being deleted', async () => {
  const leaving = await cloud.signUp('leaving@example.com');
  await ask(owner, 'create_board_invite', invitation('leaving@example.com'));
  // Also contains people who haven't answered their invitation yet: the leaving person never
  // accepts the one to the board.
  const addresses = async () =>
    (await owner.client.rpc('list_board_collaboration_members', ofBoard)).data.map(
      ({ email_label }: { email_label: string | null }) => email_label,
    );
  // A folder of its own keeps the count of cards predictable: two people at first, and one after
  // the address is gone.
  await sql("insert into projects (id, user_id, name) values ('proj_leaving', $1, 'Leaving')", [owner.userId]);
  await joinFolder(owner, 'proj_leaving', leaving);
  const cards = async () =>
    (await owner.client.rpc('list_project_collaboration_profile_cards', { p_project_id: 'proj_leaving' })).data.length;
  expect([await addresses(), await cards()]).toEqual([expect.arrayContaining(['leaving@example.com']), 2]);
  // Imitates the state in the middle of a deletion, when the account still exists but has no
  // address.
  await sql('update auth.users set email = null where id = $1', [leaving.userId]);
  // The negated matcher accepts a list only if no label in it is null, so the person has to be
  // left out and not listed without an address.
  expect([await addresses(), await cards()]).toEqual([expect.not.arrayContaining([null]), 1]);
});

test('hides deleted boards from members', async () => {
  expect(await idsIn(guest, 'board_canvases')).toEqual(['cv_shown']);
  await sql('update boards set deleted_at = now()');
  // Collects the answers before the board is restored and checks them afterwards. If an
  // expectation failed while the board was deleted, the following tests would fail as well.
  const seen = [await idsIn(guest, 'boards'), await idsIn(guest, 'board_canvases'), await idsIn(owner, 'boards')];
  await sql('update boards set deleted_at = null');
  // The owner still reads the row of the deleted board, while the guest sees neither the board nor
  // its canvases.
  expect(seen).toEqual([[], [], [BOARD]]);
});

test('hides waiting documents and photos of deleted projects from members', async () => {
  const office = `office_${'0'.repeat(24)}`;
  await sql("select internal.leave_note($1, $2, 'Note', '[]')", [owner.userId, BOARD]);
  await sql("select internal.leave_sheet($1, $2, 'Sheet', '{}')", [owner.userId, BOARD]);
  await sql("insert into api.office_files (id, board_id, kind, title) values ($1, $2, 'docx', 'Offer')", [
    office,
    BOARD,
  ]);
  await sql('insert into api.waiting_office_files (file_id, made_for) values ($1, $2)', [office, owner.userId]);
  await sql(
    `insert into api.waiting_photos (id, board_id, canvas_id, asset_id, mime_type, photo_date)
       values (gen_random_uuid(), $1, 'cv_shown', 'photo', 'image/png', '20260101')`,
    [BOARD],
  );
  const session = { ...ofBoard, p_session_id: randomUUID() };
  // Asks for the four kinds of waiting items as the guest and returns their counts in the order
  // notes, sheets, files, photos. An answer without a list counts as 0, so a refusal and an empty
  // list look the same here.
  const waiting = async () => {
    const { notes } = await ask(guest, 'rpc_note_card_pending_placements', session);
    const { sheets } = await ask(guest, 'rpc_sheet_pending_placements_v2', session);
    const { files } = await ask(guest, 'rpc_office_file_pending_placements_v2', session);
    const { photos } = await ask(guest, 'rpc_mobile_photo_pending_placements', { ...session, p_canvas_id: 'cv_shown' });
    return [notes, sheets, files, photos].map((items) => items?.length ?? 0);
  };
  await sql('update boards set deleted_at = now()');
  const deleted = await waiting();
  await sql('update boards set deleted_at = null');
  // The second round proves that one item of each kind really was waiting. Without it, the zeros
  // could also mean that the setup had created nothing.
  expect([deleted, await waiting()]).toEqual([
    [0, 0, 0, 0],
    [1, 1, 1, 1],
  ]);
  // A later test expects the guest to see no pages at all, so none may stay behind.
  await sql('delete from pages');
});

test('refuses photos for a project in the trash, because the phone deletes its copy of sent photos', async () => {
  await sql('update boards set deleted_at = now()');
  // Called with the id of the owner, who has every right to the board, so the refusal can only
  // come from the deletion.
  const [sent] = await sql<{ answer: object }>("select internal.leave_photo($1, $2, 'cv_shown', '{}') as answer", [
    ...[owner.userId, BOARD],
  ]);
  await sql('update boards set deleted_at = null');
  expect(sent?.answer).toMatchObject({ success: false, error: 'board_not_found' });
});

test('hides pages from members that were deleted while they had no access', async () => {
  // The guest got access when the tests started. One page was deleted a day before that, the other
  // one just now, so they lie on both sides of the moment he joined.
  await sql(
    `insert into pages (id, board_id, user_id, title, content, sort_order, deleted_at)
     values ('page_old-margins', $1, $2, 'Our margins', '[]', 0, now() - interval '1 day'),
       ('page_deleted-now', $1, $2, 'Plan', '[]', 0, now())`,
    [BOARD, owner.userId],
  );
  const trashOf = async ({ client }: TestAccount) =>
    (await client.rpc('rpc_board_item_trash_list', { p_board_ids: [BOARD] })).data.items.map(
      ({ id }: { id: string }) => id,
    );
  // The latest deletion comes first. The owner's list has no limit by date of access.
  expect(await trashOf(owner)).toEqual(['page_deleted-now', 'page_old-margins']);
  expect(await trashOf(guest)).toEqual(['page_deleted-now']);
  // Starts a gap in the guest's access. The next page is deleted one minute from now and he
  // returns two minutes from now, so that deletion falls inside the gap.
  await sql(`update board_memberships set status = 'revoked' where member_user_id = $1`, [guest.userId]);
  // Steps within the same millisecond would get the same time.
  await sql(
    `insert into pages (id, board_id, user_id, title, content, sort_order, deleted_at)
     values ('page_while-away', $1, $2, 'Fees', '[]', 0, now() + interval '1 minute')`,
    [BOARD, owner.userId],
  );
  await sql(
    `update board_memberships set status = 'active', accepted_at = now() + interval '2 minutes'
     where member_user_id = $1`,
    [guest.userId],
  );
  // Comparing deletions with the latest `accepted_at` alone would fail here: it would also hide
  // 'page_deleted-now', which was deleted during his first period of access. The server has to
  // take the earlier period into account.
  expect(await trashOf(guest)).toEqual(['page_deleted-now']);
  // The table itself shows him no deleted pages, not even the one that his trash lists.
  expect(await idsIn(guest, 'pages')).toEqual([]);
  const restore = async (p_item_id: string) =>
    (await guest.client.rpc('rpc_board_item_restore', { p_kind: 'page', p_item_id })).data.success;
  // Restoring follows the same rule as the list: knowing the id of a hidden page isn't enough to
  // bring it back.
  expect([await restore('page_old-margins'), await restore('page_deleted-now')]).toEqual([false, true]);
});

test('lets viewers read the review, but not write', async () => {
  const viewer = await cloud.signUp('viewer@example.com');
  // Written straight to the table with `read_only` set to true, which makes this account a viewer.
  await sql('insert into board_external_editors (board_id, user_id, read_only) values ($1, $2, true)', [
    BOARD,
    viewer.userId,
  ]);
  expect(await ask(viewer, 'get_board_review_snapshot', ofBoard)).toBe('ok');
  expect(await ask(viewer, 'create_board_review_thread', thread())).toBe('review_read_only');
  const renaming = { ...ofBoard, p_canvas_id: 'cv_shown', p_name: 'Mine' };
  // The review names the reason for a refusal, since viewers may read it. Renaming a canvas
  // answers as if there were no such board.
  expect(await ask(viewer, 'rpc_board_canvas_rename', renaming)).toBe('board_not_found');
});

test('removes all access of a removed person, including older invitations', async () => {
  const removed = await cloud.signUp('removed@example.com');
  // Stays unanswered while the same person gets in through the folder, so that two separate ways
  // to the board exist when the owner removes them.
  const unanswered = invitation('removed@example.com');
  await ask(owner, 'create_board_invite', unanswered);
  // Access to the board comes from the folder here, so the revocation below names the invitation
  // to the folder as its source.
  const p_expected_source_invite_id = await joinFolder(owner, 'proj_1', removed);
  expect(await ask(removed, 'create_board_review_thread', thread())).toBe('created');
  const member = { p_target_user_id: removed.userId, p_expected_source_invite_id, p_expected_state_version: 1 };
  expect(await ask(owner, 'revoke_board_access', { ...ofBoard, ...member })).toBe('revoked');

  const acceptance = { p_invite_id: unanswered.p_request_id, p_accept: true };
  // Accepting the older invitation would otherwise undo the removal.
  expect(await ask(removed, 'respond_board_invite', acceptance)).toBe('revoked');
  // The person wrote a thread before the removal. Even this own thread and its comment must no
  // longer be readable.
  for (const table of ['boards', 'board_canvases', 'board_review_threads', 'board_review_comments']) {
    expect(await idsIn(removed, table), table).toEqual([]);
  }
  expect(await ask(removed, 'create_board_review_thread', thread())).toBe('board_not_found');
  expect(await ask(removed, 'list_board_collaboration_identity_projection', ofBoard)).toEqual([]);
});

test('keeps out a removed person who was also invited to the folder', async () => {
  const removed = await cloud.signUp('folder-guest@example.com');
  const toProject = invitation('folder-guest@example.com');
  await ask(owner, 'create_board_invite', toProject);
  // Still pending when the owner removes the person from the board, unlike in the test before,
  // where the folder had been joined.
  const toFolder = await inviteToFolder(owner, 'proj_1', removed);
  const accept = (procedure: string, p_invite_id: string) => ask(removed, procedure, { p_invite_id, p_accept: true });
  expect(await accept('respond_board_invite', toProject.p_request_id)).toBe('accepted');
  const member = { p_expected_source_invite_id: toProject.p_request_id, p_expected_state_version: 1 };
  await ask(owner, 'revoke_board_access', { ...ofBoard, ...member, p_target_user_id: removed.userId });
  // Removing somebody from a project also closes a pending invitation to the folder that contains
  // it.
  expect(await accept('respond_project_invite', toFolder)).toBe('revoked');
  // An invitation to a folder that the project was moved to stays open.
  await sql("update project_invites set status = 'pending' where id = $1", [toFolder]);
  expect(await accept('respond_project_invite', toFolder)).toBe('accepted');
  // The person is now in the folder, but still not in the project. The removal must therefore be
  // remembered apart from the status of the invitations.
  expect(await idsIn(removed, 'boards')).toEqual([]);
});

/**
 * Writes the mode without an expected version, so the steps below can switch it whatever happened
 * to the board before.
 */
const setMode = (mode: string) => sql('select internal.write_sharing_mode($1, $2)', [BOARD, mode]);

/** Everything that gives the people of a folder access to its projects. */
const ADMISSIONS: Record<string, () => Promise<unknown>> = {
  'sharing is turned off and on': async () => {
    // Earlier tests have used the same board, so its current version is read and not assumed to be
    // 1.
    const state = async () => (await owner.client.rpc('get_owned_board_share_state', ofBoard)).data[0];
    const { sharing_state_version } = await state();
    const off = { ...ofBoard, p_mode: 'private', p_expected_state_version: sharing_state_version };
    expect(await ask(owner, 'set_board_sharing_mode', off)).toBe('private');
    await setMode('shared');
  },
  'the project was kept without sharing': async () => {
    await setMode('solo');
    await setMode('shared');
  },
  'the project is moved to another folder and back': async () => {
    await sql(
      `insert into board_folders (id, project_id, name) values ('proj_else', $1, 'Else') on conflict do nothing`,
      [`personal_${owner.userId}`],
    );
    // The order matters: the board must end up in 'proj_1', the folder that the people in the test
    // have joined. Otherwise the friend would have no access either, and the test would prove
    // nothing.
    for (const folder of ['proj_else', 'proj_1']) await sql('update boards set project_id = $1', [folder]);
  },
};

test.each(Object.entries(ADMISSIONS))('readmits nobody who left or was removed when %s', async (_step, admit) => {
  // The test runs once per step on the same back end, so the addresses need a random part to be
  // new each time.
  const [removed, left, friend] = await Promise.all(
    ['removed', 'left', 'friend'].map((name) => cloud.signUp(`${name}-${randomUUID()}@example.com`)),
  );
  if (!removed || !left || !friend) throw new Error('Nobody has signed up.');
  // The accounts themselves are the keys, so `membership` can find the invitation through which a
  // person came in.
  const invites = new Map<TestAccount, string>();
  for (const person of [removed, left, friend]) invites.set(person, await joinFolder(owner, 'proj_1', person));
  const membership = (person: TestAccount) => ({
    ...ofBoard,
    p_expected_source_invite_id: invites.get(person),
    p_expected_state_version: 1,
  });
  const revocation = { ...membership(removed), p_target_user_id: removed.userId };
  expect(await ask(owner, 'revoke_board_access', revocation)).toBe('revoked');
  expect(await ask(left, 'leave_board_access', membership(left))).toBe('left');

  await admit();
  const boards = async () => Promise.all([removed, left, friend].map((person) => idsIn(person, 'boards')));
  // The friend shows that the step did admit the people of the folder. Only with this does the
  // missing board of the other two mean that they were kept out.
  expect(await boards()).toEqual([[], [], [BOARD]]);
  // A new invitation to the folder includes the project.
  await sql('update project_memberships set status = $1 where member_user_id = $2', ['revoked', removed.userId]);
  await joinFolder(owner, 'proj_1', removed);
  // Only the person who was invited again returns. The one who left remains outside, although
  // still in the folder.
  expect(await boards()).toEqual([[BOARD], [], [BOARD]]);
});

test('names the people who have joined the folder of a shared project since it was deleted, or may still join', async () => {
  const [before, after, invited] = [
    await cloud.signUp('earlier@example.com'),
    await cloud.signUp('later@example.com'),
    await cloud.signUp('pending@example.com'),
  ];
  await joinFolder(owner, 'proj_1', before);
  // `clock_timestamp()` gives the time at which it runs, whereas `now()` gives the start of the
  // transaction. The deletion has to lie between the two people joining.
  await sql('update boards set deleted_at = clock_timestamp() where id = $1', [BOARD]);
  await joinFolder(owner, 'proj_1', after);
  await inviteToFolder(owner, 'proj_1', invited);
  // `board_trash` takes no account as a parameter, so the query has to run as the owner.
  const trash = await cloud.backEnd.database.asUser(owner.userId, (database) =>
    database.sql('select internal.board_trash() as boards'),
  );
  await sql('update boards set deleted_at = null where id = $1', [BOARD]);
  expect(trash).toMatchObject([
    { boards: [{ boardId: BOARD, newPeople: ['later@example.com', 'pending@example.com'] }] },
  ]);
});

test("gives no access to another account's folder through a folder with the same id", async () => {
  // Like a team's folder, it has no row in `projects`.
  await sql(`insert into board_folders (id, project_id, name) values ('proj_team', $1, 'Team')`, [
    `personal_${owner.userId}`,
  ]);
  // The board isn't moved back, so it stays outside 'proj_1' for the rest of the tests.
  await sql(`update boards set project_id = 'proj_team'`);
  // The stranger may have a folder with this id, or the friend couldn't join it below. What
  // matters is that it remains separate from the team's folder: neither the friend's membership
  // nor the new name may reach that one.
  await stranger.client.from('projects').insert({ id: 'proj_team', user_id: stranger.userId, name: 'Mine' });
  await stranger.client.from('projects').update({ name: 'Taken' }).eq('id', 'proj_team');
  const friend = await cloud.signUp('friend@example.com');
  await joinFolder(stranger, 'proj_team', friend);
  expect(await idsIn(friend, 'boards')).toEqual([]);
  expect(await sql(`select name from board_folders where id = 'proj_team'`)).toEqual([{ name: 'Team' }]);
});

// Programs reject a whole list if one row is invalid.
test.each([
  [{ p_thread_id: NO_CLIENT_ID }, 'board_review_thread_input_invalid'],
  [{ p_comment_id: NO_CLIENT_ID }, 'board_review_comment_input_invalid'],
  [{ p_body: 'Oak?\ufeff' }, 'board_review_thread_input_invalid'],
  [{ p_anchor_node_id: 'n1 ' }, 'board_review_anchor_invalid'],
])('rejects review comments that would break the list for others: %j', async (more, refusal) => {
  expect(await ask(guest, 'create_board_review_thread', thread(more))).toBe(refusal);
});

test("rejects invalid values that would break another person's invitations", async () => {
  const spoiled = invitation('stranger@example.com', NO_CLIENT_ID);
  expect(await ask(owner, 'create_board_invite', spoiled)).toBe('board_invite_request_id_required');
  // Changes the profile directly, past any check in a program. The name starts with a tab and is
  // longer than the inbox allows.
  await owner.client
    .from('profiles')
    .update({ display_name: `\t${'🌿'.repeat(100)}` })
    .eq('id', owner.userId);
  // The name of the board becomes a single tab, which the inbox must treat like no name.
  await sql(`update boards set name = E'\\t'`);
  await ask(owner, 'create_board_invite', invitation('stranger@example.com'));
  // The tab is gone and the name is cut to 60 characters, counted as whole emoji: in JavaScript
  // this string has a length of 120. The list has one entry, so the refused invitation left no
  // row.
  expect(await ask(stranger, 'list_board_share_inbox')).toMatchObject([
    { board_name: 'Untitled', owner_display_name: '🌿'.repeat(60) },
  ]);
});

test("leaves out schedule entries with dates that would break other people's home screen", async () => {
  // The first three are valid forms of a start. Of the others, 'leap' has a second 60, which
  // JavaScript's `Date` rejects, and 'late' lies half an hour before the year 10000 in UTC.
  const starts = {
    day: '2026-12-29',
    time: '2026-12-29T10:00:00.000Z',
    local: '2026-12-29T10:00',
    zone: '2026-12-29T10:00 Asia/Seoul',
    leap: '2026-12-29T10:00:60',
    late: '9999-12-31T23:30:00Z',
  };
  const calendarEvents = Object.entries(starts).map(([id, start]) => ({ id, title: id, start }));
  // Replaces the whole plan of the board, as the next two tests do, so none of them has to clean
  // up.
  await sql('update boards set planning_json = $1', [{ calendarEvents }]);
  const p_board_ids = [BOARD];
  const dates = { p_board_ids, p_from: '2026-12-29', p_to: '2026-12-30' };
  const [board] = await ask(owner, 'read_board_upcoming_planning', dates);
  expect(board.calendar_events.map(({ id }: { id: string }) => id)).toEqual(['day', 'local', 'time']);
  // The range above excludes 'late' anyway, so this query looks for it from 2027 on. 540 minutes
  // are nine hours, which turn 9999-12-31 23:30 into 08:30 on the first day of the year 10000.
  // Such a start must be left out, hence null.
  const later = { p_board_ids, p_from: '2027-01-01', p_utc_offset_minutes: 540 };
  expect(await ask(owner, 'read_board_list_summaries', later)).toMatchObject([{ next_start: null }]);
});

test('lists the tasks of a group as upcoming, but not the group, which nobody marks as done', async () => {
  // Nothing marks 'kitchen' as a group except that 'tiles' names it as its parent. A parent of 0
  // and a missing parent both mean that a task stands on its own.
  const ganttTasks = [
    { id: 'kitchen', parent: 0, start: '2026-12-29' },
    { id: 'tiles', parent: 'kitchen', start: '2026-12-29' },
    { id: 'handover', start: '2026-12-30' },
  ];
  await sql('update boards set planning_json = $1', [{ ganttTasks }]);
  const dates = { p_board_ids: [BOARD], p_from: '2026-12-29', p_to: '2026-12-30' };
  const [board] = await ask(owner, 'read_board_upcoming_planning', dates);
  expect(board.gantt_tasks.map(({ id }: { id: string }) => id)).toEqual(['tiles', 'handover']);
});

test('returns the end of a task according to its duration, if an undo has restored an older end', async () => {
  // Five days from 26 December end on the 31st, although the stored end is the 28th. One day ends
  // on the 27th, although the stored end is the 31st.
  const ganttTasks = [
    { id: 'longer', start: '2026-12-26', end: '2026-12-28', duration: 5 },
    { id: 'shorter', start: '2026-12-26', end: '2026-12-31', duration: 1 },
  ];
  await sql('update boards set planning_json = $1', [{ ganttTasks }]);
  const dates = { p_board_ids: [BOARD], p_from: '2026-12-30', p_to: '2026-12-31' };
  const [board] = await ask(owner, 'read_board_upcoming_planning', dates);
  // The duration decides both the selection and the returned end. By their stored ends, only
  // 'shorter' would reach into the range from the 30th on.
  expect(board.gantt_tasks).toMatchObject([{ id: 'longer', end: '2026-12-31' }]);
});

test('notifies the owner when somebody declines an invitation, or joins or leaves a folder', async () => {
  const invited = await cloud.signUp('answers@example.com');
  await sql("insert into projects (id, user_id, name) values ('proj_answers', $1, 'Answers')", [owner.userId]);
  const heard = vi.fn();
  // The channel is private, so the connection needs the token of the account before it subscribes.
  await owner.client.realtime.setAuth(owner.accessToken);
  const channel = owner.client
    .channel(`board-invites:${owner.userId}`, { config: { private: true } })
    .on('broadcast', { event: 'changed' }, ({ payload }) => heard(payload));
  // A broadcast sent before the subscription is ready would be lost. With any other status the
  // promise stays open, and the test ends by its time limit.
  await new Promise<void>((resolve) => channel.subscribe((status) => status === 'SUBSCRIBED' && resolve()));
  // This `ofBoard` hides the constant of the same name only inside this test. `invitation` still
  // spreads the outer one with the id of the board.
  const [ofBoard, ofFolder] = [randomUUID(), randomUUID()];
  await ask(owner, 'create_board_invite', invitation('answers@example.com', ofBoard));
  const folder = { p_project_id: 'proj_answers', p_invitee_user_id: invited.userId, p_role: 'editor', ...expiry };
  await ask(owner, 'create_project_invite', { ...folder, p_request_id: ofFolder });
  const leave = { p_project_id: 'proj_answers', p_expected_source_invite_id: ofFolder, p_expected_state_version: 1 };
  // The order matters: the folder can be left only after its invitation was accepted, and `leave`
  // names that invitation as its source.
  for (const [procedure, answer, status] of [
    ['respond_board_invite', { p_invite_id: ofBoard, p_accept: false }, 'declined'],
    ['respond_project_invite', { p_invite_id: ofFolder, p_accept: true }, 'accepted'],
    ['leave_project_access', leave, 'left'],
  ] as const) {
    // Forgets the calls so far, so that the message of an earlier step can't satisfy the check for
    // this one.
    heard.mockClear();
    expect(await ask(invited, procedure, answer)).toBe(status);
    // The broadcast arrives some time after the answer of the procedure, so the check is repeated
    // until it passes or time runs out.
    await vi.waitFor(() => expect(heard, status).toHaveBeenCalledWith({ kind: 'personal_board_catalog_changed' }));
  }
  await owner.client.removeAllChannels();
});

test('notifies invited people when a deletion or restoration changes which invitations they see', async () => {
  // Gets three open invitations, to the board, to a folder and to an organization. Each change
  // below adds or removes one of them in the inbox.
  const invited = await cloud.signUp('invited@example.com');
  await ask(owner, 'create_board_invite', invitation('invited@example.com'));
  await sql("insert into projects (id, user_id, name) values ('proj_brief', $1, 'Brief')", [owner.userId]);
  const folder = { p_project_id: 'proj_brief', p_invitee_user_id: invited.userId, p_role: 'editor' };
  await ask(owner, 'create_project_invite', { ...folder, ...expiry, p_request_id: randomUUID() });
  await sql("insert into organizations (id, name) values ('org_brief', 'Brief')");
  // Holds only an address and no account id, so the server must find the account by its address to
  // notify it.
  await sql(
    `insert into organization_invites (organization_id, email, role) values ('org_brief', 'invited@example.com', 'editor')`,
  );
  const heard = vi.fn();
  await invited.client.realtime.setAuth(invited.accessToken);
  const channel = invited.client
    .channel(`board-invites:${invited.userId}`, { config: { private: true } })
    .on('broadcast', { event: 'changed' }, ({ payload }) => heard(payload));
  await new Promise<void>((resolve) => channel.subscribe((status) => status === 'SUBSCRIBED' && resolve()));
  // The text of each statement also serves as the message of a failed check, which shows the
  // change that nobody heard of.
  for (const change of [
    `update boards set deleted_at = now() where id = '${BOARD}'`,
    `update boards set deleted_at = null where id = '${BOARD}'`,
    "delete from projects where id = 'proj_brief'",
    "delete from organizations where id = 'org_brief'",
  ]) {
    heard.mockClear();
    await sql(change);
    await vi.waitFor(() => expect(heard, change).toHaveBeenCalledWith({ kind: 'board_invite_inbox_changed' }));
  }
  await invited.client.removeAllChannels();
});
