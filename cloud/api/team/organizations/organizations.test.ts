/*
 * Sends the team commands over HTTP to one test cloud and checks the answers as well as the rows,
 * emails and stored objects behind them. Small helpers build each situation with real commands:
 * people sign up, a team is created, others are invited and accept. Direct SQL is used for what no
 * command here can produce, such as an expired invitation. The server and its database are shared
 * by all tests, so each test makes its own people and teams. Refusals arrive with status 200 and
 * an error code in the body, which is why most checks compare bodies.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { TeamMembership } from '../../../../src/shared/channels/teamOrganization.ts';
import { ACCOUNT_SELF_DELETE_CONFIRMATION } from '../../../../src/shared/constants/accountSelfDelete.ts';
import { family as accountDeletion, deleteAccounts } from '../../accountDeletion/index.ts';
import { family as boardLinks } from '../../boardLinks/index.ts';
import { startTestCloud, type TestUser } from '../../testCloud.ts';
import { family as vrSources } from '../../vrSources/index.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
/**
 * Gives each account its own address, because the database is shared by the whole run.
 */
let people = 0;

beforeAll(async () => {
  // The three further families serve the deletion of accounts, the public links to boards and the
  // tours that later tests use.
  server = await startTestCloud(family, accountDeletion, boardLinks, vrSources);
});
afterAll(() => server.stop());

const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql<Record<string, unknown>>(text, values);

/**
 * Marks the address as confirmed straight away, because the commands find people through
 * internal.confirmed_email. An invitation by account id would otherwise be refused.
 */
async function signUp(): Promise<TestUser> {
  people += 1;
  const user = await server.signUp(`person${people}@example.com`);
  await sql('update auth.users set email_confirmed_at = now() where id = $1', [user.id]);
  return user;
}

/**
 * Expects 200 even where a test wants a refusal. The type of the answer is only a claim: a refusal
 * has no membership, and a command on folders gives a receipt instead.
 */
async function ask(user: TestUser, path: string, body: object, method = 'POST') {
  const answer = await user.send(method, path, body);
  expect(answer.status).toBe(200);
  return answer.body as Record<string, unknown> & { receipt: Record<string, unknown>; membership: TeamMembership };
}

const changePeople = (user: TestUser, command: string, body: object) =>
  ask(user, `/api/team/organizations/membership/${command}`, body);
const folders = (user: TestUser, body: object, method = 'POST') =>
  ask(user, '/api/team/organizations/folders', body, method);

/**
 * The owner is a new account, so the first team in the answer is the one just created, and its
 * project has only the default folder so far. The project ids are kept together so that tests can
 * spread them into commands.
 */
async function createTeam(name = 'Studio') {
  const owner = await signUp();
  const answer = await ask(owner, '/api/team/organizations', { requestId: randomUUID(), name });
  const organizationId = String(answer.organizationId);
  const [team] = answer.membership.organizations;
  const [folder] = await sql('select id from board_folders where project_id = $1', [team?.projectId]);
  const project = { organizationId, projectId: team?.projectId };
  return { owner, organizationId, project, generalFolder: String(folder?.id) };
}

/**
 * Goes through a real invitation, so joining has the same side effects as in the program,
 * including its email.
 */
async function join(owner: TestUser, organizationId: string, role = 'editor'): Promise<TestUser> {
  const member = await signUp();
  await changePeople(owner, 'invite', { organizationId, email: member.email, role });
  await changePeople(member, 'accept', { organizationId });
  return member;
}

async function createBoard({ owner, project, generalFolder }: Awaited<ReturnType<typeof createTeam>>, name = 'Lobby') {
  const command = { action: 'create-board', requestId: randomUUID(), ...project, folderId: generalFolder, name };
  return String((await folders(owner, command)).receipt.boardId);
}

test('creates a team once per request, and allows two teams with the same name', async () => {
  const owner = await signUp();
  // The spaces around the name test that it is stored trimmed, as 'Studio'.
  const command = { requestId: randomUUID(), name: ' Studio ' };
  const first = await ask(owner, '/api/team/organizations', command);
  expect((await ask(owner, '/api/team/organizations', command)).organizationId).toBe(first.organizationId);
  // Only the request id differs from the first command, so what makes a second team is the id and
  // not the name.
  const second = await ask(owner, '/api/team/organizations', { ...command, requestId: randomUUID() });
  expect(second.membership.organizations.map(({ name, role }) => [name, role])).toEqual([
    ['Studio', 'owner'],
    ['Studio', 'owner'],
  ]);
  // Two ways to misuse a request id: the same person with another name, and another person with
  // the same name. The second runs into the existing organization, whose id is derived from the
  // request id.
  for (const [user, name] of [
    [owner, 'Other'],
    [await signUp(), command.name],
  ] as const) {
    expect(await ask(user, '/api/team/organizations', { ...command, name })).toMatchObject({
      success: false,
      error: 'team_request_reused',
    });
  }
  // With such a name, programs would reject their whole list of boards.
  expect(await ask(owner, '/api/team/organizations', { requestId: randomUUID(), name: '🏠'.repeat(61) })).toMatchObject(
    { error: 'team_name_invalid' },
  );
});

test('invites people, changes their roles, lets them leave, and transfers the ownership', async () => {
  const { owner, organizationId } = await createTeam();
  const [mina, jun] = [await signUp(), await signUp()];
  expect(await changePeople(owner, 'search', { organizationId, query: mina.email })).toMatchObject({
    candidates: [{ userId: mina.id, email: mina.email, availability: 'available' }],
  });
  // Mina is invited by account id and Jun by address, which covers both kinds of invitee. The sent
  // invitations show an address for both.
  await changePeople(owner, 'invite', { organizationId, targetUserId: mina.id, role: 'admin' });
  const { membership } = await changePeople(owner, 'invite', { organizationId, email: jun.email, role: 'editor' });
  const [team] = membership.organizations;
  expect(team?.sentInvitations.map(({ email, role }) => [email, role])).toEqual([
    [mina.email, 'admin'],
    [jun.email, 'editor'],
  ]);
  // An invitation alone doesn't make Mina a member: her list of organizations stays empty until
  // she accepts.
  const inbox = (await mina.get('/api/team/organizations/membership')).body.membership as TeamMembership;
  expect(inbox).toMatchObject({ organizations: [], invitations: [{ organizationId, organizationName: 'Studio' }] });

  // Jun declines the invitation, and nobody can join without one.
  const declined = { organizationId, targetUserId: team?.sentInvitations[1]?.inviteId };
  // The id of the invitation takes the place of a user id here. Jun isn't a member, so this works
  // only because declining comes before the check of the role.
  expect(await changePeople(jun, 'revoke', declined)).toMatchObject({ success: true, membership: { invitations: [] } });
  expect(await changePeople(jun, 'accept', { organizationId })).toMatchObject({ error: 'team_invite_not_found' });
  expect((await changePeople(mina, 'accept', { organizationId })).membership.organizations).toMatchObject([
    { role: 'admin', members: [{ role: 'owner' }, { userId: mina.id, role: 'admin' }] },
  ]);

  // No offer with this id is stored yet, so accepting it is refused as not found below. The same
  // id is then used for the real offer.
  const transfer = { organizationId, requestId: randomUUID() };
  // Person, command, body and expected error. Jun isn't in the team and gets 'team_not_found'
  // instead of a missing permission, so the answer doesn't tell him that the team exists.
  const refusals: [TestUser, string, object, string][] = [
    [jun, 'name', { name: 'Mine' }, 'team_not_found'],
    [mina, 'role', { targetUserId: owner.id, role: 'editor' }, 'team_owner_fixed'],
    [mina, 'revoke', { targetUserId: owner.id }, 'team_owner_fixed'],
    [owner, 'revoke', { targetUserId: owner.id }, 'team_owner_fixed'],
    [owner, 'invite', { email: mina.email, role: 'editor' }, 'team_member_exists'],
    [owner, 'invite', { targetUserId: randomUUID(), role: 'editor' }, 'team_invitee_unavailable'],
    [mina, 'owner-transfer/request', { ...transfer, targetUserId: mina.id }, 'team_permission_denied'],
    [mina, 'owner-transfer/accept', transfer, 'team_transfer_not_found'],
  ];
  for (const [user, command, body, error] of refusals) {
    // Compares the whole answer, so a refusal must not contain the membership. The command is the
    // message that identifies the failing case.
    expect(await changePeople(user, command, { organizationId, ...body }), command).toEqual({ success: false, error });
  }

  await changePeople(owner, 'owner-transfer/request', { ...transfer, targetUserId: mina.id });
  // The owner has the highest role but still can't accept for Mina, because an offer belongs to
  // the person it was made to.
  expect(await changePeople(owner, 'owner-transfer/accept', transfer)).toMatchObject({
    error: 'team_permission_denied',
  });
  // The second round repeats a request that has already succeeded. It must give the same result
  // and not report the offer as missing.
  for (const _repeated of [1, 2]) {
    expect((await changePeople(mina, 'owner-transfer/accept', transfer)).membership.organizations).toMatchObject([
      { role: 'owner', ownerTransfer: null, members: [{ userId: mina.id }, { userId: owner.id, role: 'admin' }] },
    ]);
  }
  // The same command was refused above with 'team_owner_fixed'. As an admin, the former owner can
  // leave.
  expect(
    (await changePeople(owner, 'revoke', { organizationId, targetUserId: owner.id })).membership.organizations,
  ).toEqual([]);
});

test('sends one email about an offer of the ownership, and keeps a newer offer when an older one is declined', async () => {
  const { owner, organizationId } = await createTeam();
  const [mina, jun] = [await join(owner, organizationId), await join(owner, organizationId)];
  const [older, newer] = [randomUUID(), randomUUID()].map((requestId) => ({ organizationId, requestId }));
  // Watches the emails only after both members have joined and starts from no recorded calls, so
  // their invitations don't count.
  const sendMail = vi.spyOn(server.cloud, 'sendMail').mockClear();
  // The first two rounds repeat one request. The third has a new id but offers the team to the
  // same person, so it meets the offer that is still pending.
  for (const requestId of [older?.requestId, older?.requestId, randomUUID()]) {
    await changePeople(owner, 'owner-transfer/request', { organizationId, requestId, targetUserId: mina.id });
  }
  // Compares the full list of calls, so a second email would fail the test even if it went to Mina
  // too.
  expect(sendMail.mock.calls).toEqual([[expect.objectContaining({ to: mina.email })]]);
  // This offer replaces the one to Mina, which is cancelled by it.
  await changePeople(owner, 'owner-transfer/request', { ...newer, targetUserId: jun.id });
  // Mina declines an offer that has already been replaced. That succeeds, and Jun's acceptance
  // afterwards proves that his offer was left pending.
  expect(await changePeople(mina, 'owner-transfer/cancel', { ...older })).toMatchObject({ success: true });
  expect(await changePeople(jun, 'owner-transfer/accept', { ...newer })).toMatchObject({ success: true });
});

test('sends another email when an expired invitation is repeated, but not while it is valid', async () => {
  const { owner, organizationId } = await createTeam();
  const sendMail = vi.spyOn(server.cloud, 'sendMail');
  // Nobody has signed up with this address. An invitation by email needs no account.
  const invite = () => changePeople(owner, 'invite', { organizationId, email: 'late@example.com', role: 'editor' });
  await invite();
  await invite();
  expect(sendMail).toHaveBeenCalledTimes(1);
  // Only the expiry moves into the past, while the stored status stays 'pending'. The next
  // invitation therefore still renews the same row, but counts as new and sends an email.
  await sql(`update organization_invites set expires_at = now() - interval '1 day' where organization_id = $1`, [
    organizationId,
  ]);
  await invite();
  expect(sendMail).toHaveBeenCalledTimes(2);
});

test('reports an invitation as sent although its email fails', async () => {
  const team = await createTeam();
  const { owner, organizationId } = team;
  const boardId = await createBoard(team);
  // Keeps the expected error, which is written when an email can't be sent, out of the test
  // output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const sendMail = vi.spyOn(server.cloud, 'sendMail').mockRejectedValue(new Error('The mail server is down.'));
  const email = 'guest@example.com';
  const toTeam = await changePeople(owner, 'invite', { organizationId, email, role: 'editor' });
  // Invitations to a single project take another route, and must treat a failed email in the same
  // way.
  const toBoard = await ask(owner, '/api/team/external-editors/invite', {
    requestId: randomUUID(),
    boardId,
    email,
  });
  // Comes before the check, so that a failing check doesn't leave the shared cloud with a mail
  // server that is down.
  sendMail.mockResolvedValue();
  expect([toTeam.success, toBoard.success]).toEqual([true, true]);
});

test('changes folders and projects once per request, and reports conflicts with newer changes', async () => {
  const team = await createTeam();
  const { owner, organizationId, project, generalFolder } = team;
  const editor = await join(owner, organizationId);
  const boardId = await createBoard(team);
  // Without an action, the command creates a folder.
  const created = { requestId: randomUUID(), ...project, name: 'Hotels' };
  const first = await folders(editor, created);
  // The repeated request returns the stored receipt, and only replay tells the two answers apart.
  expect(await folders(editor, created)).toEqual({ success: true, receipt: { ...first.receipt, replay: true } });
  const { folderId } = first.receipt;

  // Edits of the board raise its revision, but don't prevent renaming it.
  await sql('update boards set revision = 40 where id = $1', [boardId]);
  // The program still knows revision 3, while edits have raised the board to 40. The first rename
  // is accepted all the same and makes it 41.
  const ofBoard = { ...project, boardId, expectedRevision: 3 };
  const rename = { action: 'rename-board', ...ofBoard, folderId: generalFolder };
  const renamed = await folders(editor, { ...rename, requestId: randomUUID(), name: 'Foyer' }, 'PATCH');
  expect(renamed.receipt).toMatchObject({ name: 'Foyer', revision: 41 });
  const stale = { success: false, error: 'team_board_stale', revision: 41, folderId: generalFolder };
  // Sends revision 3 again, but now the board has been renamed since. The refusal contains the
  // current revision and folder, so the program can catch up without another request.
  expect(await folders(owner, { ...rename, requestId: randomUUID(), name: 'Hall' }, 'PATCH')).toEqual(stale);

  // The later expectedRevision replaces the 3 from ofBoard. With the current 41 the move is
  // accepted and gives 42.
  const move = { action: 'move-board', ...ofBoard, expectedRevision: 41, sourceFolderId: generalFolder };
  const moved = await folders(editor, { ...move, requestId: randomUUID(), targetFolderId: folderId }, 'PATCH');
  expect(moved.receipt).toMatchObject({ folderId, revision: 42 });

  const deletion = { requestId: randomUUID(), ...project, folderId };
  // Editors can create folders but not delete them. The refusal doesn't use up the request id,
  // which the owner sends again right after.
  expect(await folders(editor, deletion, 'DELETE')).toMatchObject({ error: 'team_permission_denied' });
  expect((await folders(owner, deletion, 'DELETE')).receipt).toMatchObject({
    targetFolderId: generalFolder,
    movedBoardIds: [boardId],
  });
  // The id belongs to the deletion above, so with another folder it is refused before it matters
  // that this folder is the default one.
  expect(await folders(owner, { ...deletion, folderId: generalFolder }, 'DELETE')).toMatchObject({
    error: 'team_request_reused',
  });
  const general = { ...deletion, requestId: randomUUID(), folderId: generalFolder };
  expect(await folders(owner, general, 'DELETE')).toMatchObject({ error: 'team_folder_default' });

  await changePeople(owner, 'revoke', { organizationId, targetUserId: editor.id });
  // This exact request succeeded earlier. Somebody who has been removed must not get the stored
  // receipt, so membership counts before repetition.
  expect(await folders(editor, created)).toEqual({ success: false, error: 'team_not_found' });
});

test('copies the content of boards, but only within the same team', async () => {
  const team = await createTeam();
  const boardId = await createBoard(team);
  // The node contains the id of its board. The copies are checked for it below, because a copied
  // node must point to its new board.
  const nodes = [{ id: 'sofa', type: 'noteNode', position: { x: 0, y: 0 }, data: { boardId } }];
  await sql('update board_canvases set nodes_json = $2 where board_id = $1', [boardId, JSON.stringify(nodes)]);
  await sql(
    `insert into api.drawing_documents (id, board_id, created_by, manifest)
     values ('drawing_a', $1, $2, '{"id": "drawing_a", "title": "Plan", "pages": []}')`,
    [boardId, team.owner.id],
  );
  const requestId = randomUUID();
  const copy = { action: 'copy-project', requestId, sourceBoardId: boardId, name: 'Second' };
  const { receipt } = await folders(team.owner, copy);
  // The new name becomes the title of the project, while the board inside keeps its own name,
  // 'Lobby'.
  expect(receipt).toMatchObject({
    boardId: `teamboard_${requestId}`,
    title: 'Second',
    canvases: [{ name: 'Lobby' }],
    replay: false,
  });
  expect((await folders(team.owner, copy)).receipt).toMatchObject({ replay: true });
  // The drawing has to be copied along with the project, and the copy belongs to the person who
  // made it.
  const slides = await sql('select created_by from api.drawing_documents where board_id = $1', [receipt.boardId]);
  expect(slides).toEqual([{ created_by: team.owner.id }]);

  const newCanvasId = 'cv_copied0001';
  // This command has no request id. The new canvas id, chosen by the caller, takes that part, so
  // sending it twice makes one copy.
  const ofBoard = { action: 'copy-board', sourceBoardId: boardId, canvasId: `cv1_${boardId}`, newCanvasId };
  // The target already has a board named 'Lobby', so the suffix is appended and the copy is called
  // 'Lobby 사본'.
  const target = { targetBoardId: String(receipt.boardId), name: 'Lobby', copySuffix: ' 사본' };
  const copied = (await folders(team.owner, { ...ofBoard, ...target })).receipt;
  expect(copied).toMatchObject({ canvasId: newCanvasId, replay: false, canvases: [{}, { name: 'Lobby 사본' }] });
  expect((await folders(team.owner, { ...ofBoard, ...target })).receipt).toMatchObject({ replay: true });
  // Reads the board id out of each node on both boards of the copied project. One node on each
  // gives two rows, and both must name the new project and not the source.
  const bodies = await sql(
    `select n.node #>> '{data,boardId}' as board from board_canvases, json_array_elements(nodes_json) as n(node) where board_id = $1`,
    [receipt.boardId],
  );
  expect(bodies).toEqual([{ board: receipt.boardId }, { board: receipt.boardId }]);

  const other = await createTeam();
  // The other owner isn't a member here, and gets the same error as for a board that doesn't
  // exist.
  expect(await folders(other.owner, { ...copy, requestId: randomUUID() })).toMatchObject({ error: 'board_not_found' });
  await changePeople(team.owner, 'invite', {
    organizationId: team.organizationId,
    email: other.owner.email,
    role: 'editor',
  });
  await changePeople(other.owner, 'accept', { organizationId: team.organizationId });
  // Now this person belongs to both teams and may use both boards. The refusal therefore comes
  // from the border between the teams and not from a missing right.
  const abroad = { ...ofBoard, ...target, newCanvasId: 'cv_copied0002', targetBoardId: await createBoard(other) };
  expect(await folders(other.owner, abroad)).toMatchObject({ error: 'board_not_found' });
});

test('gives an external editor one project, until the access is revoked or the editor becomes a member', async () => {
  const team = await createTeam();
  const { owner, organizationId } = team;
  const editor = await join(owner, organizationId);
  const [boardId, guest] = [await createBoard(team), await signUp()];
  // Adds a new request id to each call, so no call is taken for a repetition of an earlier one.
  const external = (user: TestUser, command: string, body: object) =>
    ask(user, `/api/team/external-editors/${command}`, { requestId: randomUUID(), ...body });
  // Lists the boards for which the guest has any right. It looks at all boards in the database, so
  // one that shouldn't be there would show up.
  const rights = async () =>
    (await sql('select b.id from boards b, internal.team_rights(b.id, $1)', [guest.id])).map(({ id }) => id);

  const invitation = { boardId, email: guest.email };
  expect(await external(editor, 'invite', invitation)).toMatchObject({ error: 'team_permission_denied' });
  const { accessId } = await external(owner, 'invite', invitation);
  expect((await guest.get('/api/team/external-editors/inbox')).body.invitations).toMatchObject([
    { accessId, boardId, organizationName: 'Studio' },
  ]);
  // The editor is a member of the team, but the invitation is addressed to the guest.
  expect(await external(editor, 'respond', { accessId, accept: true })).toMatchObject({
    error: 'team_invite_not_found',
  });
  expect(await external(guest, 'respond', { accessId, accept: true })).toMatchObject({ status: 'accepted', boardId });
  // A second project in the same team shows that the access covers one project and not the whole
  // team.
  const secret = await createBoard(team, 'Secret');
  expect(await rights()).toEqual([boardId]);
  const list = `/api/team/external-editors/board-access?boardId=${boardId}`;
  expect((await editor.get(list)).body).toMatchObject({
    canManage: false,
    access: [{ accessId, status: 'active', userId: guest.id }],
  });
  // The guest can use the board but can't see who else has access to it.
  expect((await guest.get(list)).body).toMatchObject({ success: false, error: 'team_board_not_found' });
  // An open invitation to the team must not survive the end of the access. Revoking the access
  // ends it as well, so accepting it fails.
  await changePeople(owner, 'invite', { organizationId, email: guest.email, role: 'editor' });
  await external(owner, 'revoke', { accessId });
  expect(await changePeople(guest, 'accept', { organizationId })).toMatchObject({ error: 'team_invite_not_found' });
  expect(await rights()).toEqual([]);

  const again = await external(owner, 'invite', invitation);
  await external(guest, 'respond', { accessId: again.accessId, accept: true });
  // This invitation is left unanswered. Joining the team has to remove it from the inbox, while
  // the accepted access to the other project ends.
  await external(owner, 'invite', { boardId: secret, email: guest.email });
  await changePeople(owner, 'invite', { organizationId, email: guest.email, role: 'editor' });
  await changePeople(guest, 'accept', { organizationId });
  expect(await sql('select from board_external_editors where user_id = $1', [guest.id])).toEqual([]);
  expect((await guest.get('/api/team/external-editors/inbox')).body.invitations).toEqual([]);
  // Both projects are now open to the guest through the membership, although no row for external
  // access is left.
  expect(await rights()).toHaveLength(2);
});

// The second value lists commands that run before the removal. In the second case the person is
// only an editor when removed, so the role at that moment can't decide whether earlier invitations
// are cancelled.
test.each([
  ['an admin who is removed', []],
  ['a former admin who is removed as an editor', [['role', { role: 'editor' }]]],
] as const)('cancels the pending invitations of %s', async (_case, before) => {
  const team = await createTeam();
  const { owner, organizationId } = team;
  const boardId = await createBoard(team);
  const admin = await join(owner, organizationId, 'admin');
  const second = await signUp();
  const external = (user: TestUser, name: string, body: object) =>
    ask(user, `/api/team/external-editors/${name}`, { requestId: randomUUID(), ...body });
  await changePeople(admin, 'invite', { organizationId, email: second.email, role: 'admin' });
  const { accessId } = await external(admin, 'invite', { boardId, email: second.email });
  // Ends with the removal in both cases: the first runs only 'revoke', the second 'role' and then
  // 'revoke'.
  for (const [command, change] of [...before, ['revoke', {}]] as const) {
    await changePeople(owner, command, { organizationId, targetUserId: admin.id, ...change });
  }
  const refused = { success: false, error: 'team_invite_not_found' };
  expect(await changePeople(second, 'accept', { organizationId })).toMatchObject(refused);
  expect(await external(second, 'respond', { accessId, accept: true })).toMatchObject(refused);
});

test('lets people whom a former admin has invited join as editors', async () => {
  const { owner, organizationId } = await createTeam();
  const admin = await join(owner, organizationId, 'admin');
  const second = await signUp();
  await changePeople(admin, 'invite', { organizationId, email: second.email, role: 'admin' });
  await changePeople(owner, 'role', { organizationId, targetUserId: admin.id, role: 'editor' });
  // The invitation was made for an admin, but its sender can no longer appoint admins. It stays
  // valid with the lower role, unlike after a removal, which cancels it.
  expect(await changePeople(second, 'accept', { organizationId })).toMatchObject({
    membership: { organizations: [{ role: 'editor' }] },
  });
});

test('ends the edit links of former admins, who can restore earlier items when invited to a project again', async () => {
  const team = await createTeam();
  const { owner, organizationId } = team;
  const boardId = await createBoard(team);
  // Two ways to stop being an admin: one is removed from the team, the other's account is deleted.
  const [admin, leaving] = [await join(owner, organizationId, 'admin'), await join(owner, organizationId, 'admin')];
  for (const [user, kind] of [
    [admin, 'edit'],
    [admin, 'view'],
    [owner, 'edit'],
    [leaving, 'edit'],
  ] as const) {
    await ask(user, '/api/public-board-links/create', { boardId, canvasId: `cv1_${boardId}`, kind });
  }
  // The test database counts milliseconds, so events directly after each other could have the same time.
  const deletePage = (id: string, secondsLater = 0) =>
    sql(
      `insert into pages (id, board_id, title, content, sort_order, deleted_at)
       values ($1, $2, 'P', '[]', 0, now() + make_interval(secs => $3))`,
      [id, boardId, secondsLater],
    );
  await deletePage('page_by-the-admin');
  await changePeople(owner, 'revoke', { organizationId, targetUserId: admin.id });
  await sql('delete from auth.users where id = $1', [leaving.id]);
  // Of four links two remain. The edit links of both former admins end, while the owner's edit
  // link and the removed admin's view link stay.
  const links = await sql('select kind, created_by from api.board_links where revoked_at is null order by kind');
  expect(links).toEqual([
    { kind: 'edit', created_by: owner.id },
    { kind: 'view', created_by: admin.id },
  ]);

  // Fixes the order of events: removal now, this deletion one second later, and the new access
  // after two seconds. The page was therefore deleted while the person had no access.
  await deletePage('page_while-away', 1);
  await sql(
    "insert into board_external_editors (board_id, user_id, created_at) values ($1, $2, now() + interval '2 seconds')",
    [boardId, admin.id],
  );
  // Runs as the former admin, because the list depends on who asks.
  const [trash] = await server.cloud.database.asUser(admin.id, (database) =>
    database.sql<{ ids: string[] }>(
      `select array(select item ->> 'id' from jsonb_array_elements(rpc_board_item_trash_list(array[$1]) -> 'items') as item) as ids`,
      [boardId],
    ),
  );
  // Only the page deleted during the earlier membership is listed. The new access doesn't reveal
  // what was deleted in between.
  expect(trash?.ids).toEqual(['page_by-the-admin']);
});

test('lets the team edit a tour at once after removing the member who had it open', async () => {
  const { owner, organizationId } = await createTeam();
  const member = await join(owner, organizationId);
  const projectId = 'vr_project_1';
  const tour = async (user: TestUser, action: string, body: object) =>
    (await ask(user, '/api/vr/team/source', { action, organizationId, projectId, ...body })).receipt;
  await tour(owner, 'create', { project: { id: projectId } });
  await tour(member, 'acquire', { sessionId: randomUUID() });
  const sessionId = randomUUID();
  // The member's session holds the tour, and even the owner can't take it over.
  expect(await tour(owner, 'acquire', { sessionId })).toMatchObject({ acquired: false });
  await changePeople(owner, 'revoke', { organizationId, targetUserId: member.id });
  // The same request succeeds without moving the clock, so the removal itself has freed the tour
  // and not a timeout.
  expect(await tour(owner, 'acquire', { sessionId })).toMatchObject({ acquired: true });
});

test("lists the usage on the team's boards in pages of 50 entries", async () => {
  const team = await createTeam();
  const editor = await join(team.owner, team.organizationId);
  const boardId = await createBoard(team);
  // One statement creates all 52 jobs, so they have the same creation time. Paging has to get past
  // entries that can't be told apart by time.
  await sql(
    `insert into jobs (id, user_id, type, status, board_id, organization_id, request_summary, created_at, updated_at)
     select 'job' || i, $1, 'team_img_edit', 'queued', $2, $3, '{}', now(), now() from generate_series(1, 52) as i`,
    [editor.id, boardId, team.organizationId],
  );
  // The failed job doesn't count as usage. Of 52 jobs 51 remain, which makes one page of 50 and
  // one of a single entry.
  await sql("update jobs set status = case id when 'job52' then 'failed' else 'completed' end");
  const read = async (user: TestUser, query = '') => {
    const { membership } = (await user.get(`/api/team/organizations/membership${query}`)).body;
    return (membership as TeamMembership).organizations[0]?.usage;
  };
  const first = await read(team.owner);
  expect(first).toMatchObject({ hasMore: true, entries: { length: 50, 0: { userId: editor.id, boardName: 'Lobby' } } });
  // The last entry of the first page marks where the second one starts.
  const before = `?usageOrganizationId=${team.organizationId}&usageBeforeId=${first?.entries.at(-1)?.id}`;
  expect(await read(team.owner, before)).toMatchObject({ hasMore: false, entries: { length: 1 } });
  // The jobs are the editor's own, yet only the owner gets to see the usage.
  expect(await read(editor)).toEqual({ hasMore: false, entries: [] });
});

test('requires owners to transfer their team before deleting their account, unless they are its only member', async () => {
  const { owner, organizationId } = await createTeam();
  const heir = await join(owner, organizationId);
  // Doesn't use ask, because a refusal has status 409 here and the request needs a key in its
  // header.
  const remove = (user: TestUser) =>
    user.post(
      '/api/account/self-delete',
      { confirmation: ACCOUNT_SELF_DELETE_CONFIRMATION },
      { 'idempotency-key': randomUUID() },
    );
  expect(await remove(owner)).toMatchObject({
    status: 409,
    body: { error: 'account_self_delete_team_owner', teamName: 'Studio' },
  });
  const transfer = { organizationId, requestId: randomUUID() };
  await changePeople(owner, 'owner-transfer/request', { ...transfer, targetUserId: heir.id });
  await changePeople(heir, 'owner-transfer/accept', transfer);
  const countTeams = async () => (await sql('select from organizations where id = $1', [organizationId])).length;
  const { objects, buckets } = server.cloud;
  const picture = `organizations/${organizationId}/picture.png`;
  // The other id starts with the whole id of this team. Deleting by a prefix without the closing
  // slash would remove this picture too.
  const pictureOfOtherTeam = `organizations/${organizationId}2/picture.png`;
  for (const key of [picture, pictureOfOtherTeam]) {
    await objects.write(buckets.assets, key, Buffer.from('picture'), 'image/png');
  }
  // The former owner leaves first, and the team stays because the heir owns it. The heir is then
  // its only member and may go without a transfer, which removes the team.
  for (const [leaving, left] of [
    [owner, 1],
    [heir, 0],
  ] as const) {
    expect((await remove(leaving)).body).toMatchObject({ status: 'accepted' });
    // The request is only accepted at first. The clock moves on two minutes before the accounts
    // are deleted.
    server.clock.time += 2 * 60_000;
    await deleteAccounts(server.cloud);
    expect(await countTeams()).toBe(left);
    // The picture has to last exactly as long as the team: still there after the first round and
    // gone after the second.
    expect((await objects.head(buckets.assets, picture)) !== null).toBe(left === 1);
    expect(await objects.head(buckets.assets, pictureOfOtherTeam)).not.toBeNull();
  }
});
