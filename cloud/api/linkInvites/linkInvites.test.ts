/*
 * Tests invite links from creation to their end, for a board and for teams, by calling the routes
 * as an owner, an invited person and a stranger. The server, these three accounts and the board
 * are shared, and the tests depend on their order: the invitee joins the board in the first one,
 * and the last case of the table makes the board private, so tests after it use teams. SQL
 * produces states that would otherwise need other routes or waiting, such as an expired link or an
 * answered invitation.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { TeamMembership } from '../../../src/shared/channels/teamOrganization.ts';
import { ACCOUNT_SELF_DELETE_CONFIRMATION as confirmation } from '../../../src/shared/constants/accountSelfDelete.ts';
import { family as accountDeletion } from '../accountDeletion/index.ts';
import { family as teams } from '../team/organizations/index.ts';
import { addProject, startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;
let invitee: TestUser;
let stranger: TestUser;

const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql<Record<string, unknown>>(text, values);
const ask = (user: TestUser, operation: string, body: object) => user.post(`/api/link-invites/${operation}`, body);

beforeAll(async () => {
  // The team and account deletion routes are needed too, because changes made there must also end
  // links.
  server = await startTestCloud(family, teams, accountDeletion);
  [owner, invitee, stranger] = (await Promise.all(
    ['owner@example.com', 'invitee@example.com', 'stranger@example.com'].map((email) => server.signUp(email)),
  )) as [TestUser, TestUser, TestUser];
  // Accepting a link compares its address with the confirmed address of the account. Without this,
  // even the invitee would be refused as another account.
  await sql('update auth.users set email_confirmed_at = now()');
  await addProject(server.cloud.database, { id: 'board_1', ownerId: owner.id, name: 'Lobby' });
  // Joining requires the sharing mode "shared". With another mode, accepting a link ends in
  // `link_invite_sharing_disabled`.
  await sql(`select internal.write_sharing_mode('board_1', 'shared')`);
});
afterAll(() => server.stop());

const lobby = { targetKind: 'board', boardId: 'board_1' };

/**
 * The token must be taken from the link in this answer, since the database keeps just its hash.
 * Calling this again for the same address revokes the previous link if it is still pending.
 */
async function inviteToLobby(email = invitee.email) {
  const { status, body } = await ask(owner, 'create', { ...lobby, email });
  expect(status).toBe(200);
  return { token: String(body.link).split('#')[1] ?? '', invite: body.invite as { inviteId: string } };
}

test('lets only the invited account join through a link, and only once', async () => {
  const { token } = await inviteToLobby();
  // This attempt comes first to show that a refused account doesn't use up the link: the invitee
  // still finds it pending below.
  expect((await ask(stranger, 'accept', { token })).body.error).toBe('link_invite_other_account');
  expect((await ask(stranger, 'inspect', { token })).body.invite).toMatchObject({ isForThisAccount: false });
  expect((await ask(invitee, 'inspect', { token })).body.invite).toMatchObject({
    name: 'Lobby',
    status: 'pending',
    isForThisAccount: true,
  });
  // The first request joins the board. The second finds an accepted link and an account with
  // access, so it returns the same target without changing anything.
  for (const _ of ['first', 'repeated']) {
    expect((await ask(invitee, 'accept', { token })).body).toEqual({ success: true, target: lobby });
  }
  const members = await sql(`select member_user_id, status from board_memberships where board_id = 'board_1'`);
  expect(members).toEqual([{ member_user_id: invitee.id, status: 'active' }]);
  expect((await ask(owner, 'create', { ...lobby, email: invitee.email })).body.error).toBe('link_invite_member_exists');
  // Turns the whole row into text, so the token is searched for in all columns at once.
  const [stored] = await sql('select row_to_json(i)::text as row from api.link_invites i');
  expect(stored?.row, 'the token itself is not stored').not.toContain(token);
});

test('returns the link even if its email fails', async () => {
  // Silences the one error that is logged when the email fails.
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const sendMail = vi.spyOn(server.cloud, 'sendMail').mockRejectedValueOnce(new Error('The mail server is down.'));
  const { status, body } = await ask(owner, 'create', { ...lobby, email: 'new@example.com' });
  // Restored before the check, so that a failed expectation doesn't leave the replacement in place
  // for later tests.
  sendMail.mockRestore();
  expect([status, body.isMailed, body.link]).toEqual([200, false, expect.stringContaining('/invite#')]);
});

test('requires a new invitation after a person was removed, even for a new account', async () => {
  // Used twice with the same address: for the person who is removed, and for their new account.
  const signUpConfirmed = async () => {
    const person = await server.signUp('removed@example.com');
    await sql('update auth.users set email_confirmed_at = now()');
    return person;
  };
  const removed = await signUpConfirmed();
  // This person joined through the folder, and answered neither the link nor the invitation in the inbox.
  const { token: old } = await inviteToLobby(removed.email);
  await sql(
    `insert into board_invites (id, board_id, invitee_user_id, role, expires_at)
     values ($1, 'board_1', $2, 'reviewer', now() + interval '1 day')`,
    [randomUUID(), removed.id],
  );
  // The source is a random id, so this membership points to neither the link nor the invitation in
  // the inbox.
  await sql(`insert into board_memberships (board_id, member_user_id, source_invite_id) values ('board_1', $1, $2)`, [
    ...[removed.id, randomUUID()],
  ]);
  await sql(`update board_memberships set status = 'revoked' where member_user_id = $1`, [removed.id]);
  // No route was called, so the database itself must end the waiting invitation when the
  // membership is revoked.
  expect(await sql('select status from board_invites where invitee_user_id = $1', [removed.id])).toEqual([
    { status: 'revoked' },
  ]);
  await sql('delete from auth.users where id = $1', [removed.id]);
  const person = await signUpConfirmed();
  // The new account has the invited address, so the address check lets it pass. The link has to be
  // refused because of its state.
  expect((await ask(person, 'accept', { token: old })).body.error).toBe('link_invite_revoked');
  expect((await ask(owner, 'list', lobby)).body.invites).not.toContainEqual(
    expect.objectContaining({ email: person.email }),
  );
  const { token } = await inviteToLobby(person.email);
  expect((await ask(person, 'accept', { token })).status).toBe(200);
  await sql(`update board_memberships set status = 'revoked' where member_user_id = $1`, [person.id]);
  // An accepted link counts as a harmless repetition only while the account still has access.
  // After the removal it doesn't, so the state "accepted" becomes the error code.
  expect((await ask(person, 'accept', { token })).body.error).toBe('link_invite_accepted');
});

test('ends the links of a member who deletes their account', async () => {
  const member = await server.signUp('leaving@example.com');
  const { token } = await inviteToLobby(member.email);
  // The member joins without using the link, which therefore is still pending when the account is
  // deleted.
  await sql(`insert into board_memberships (board_id, member_user_id, source_invite_id) values ('board_1', $1, $2)`, [
    ...[member.id, randomUUID()],
  ]);
  const deleted = await member.post('/api/account/self-delete', { confirmation }, { 'idempotency-key': randomUUID() });
  expect(deleted.status).toBe(200);
  // A new account with the same address must not inherit the old link.
  const newAccount = await server.signUp(member.email);
  await sql('update auth.users set email_confirmed_at = now()');
  expect((await ask(newAccount, 'accept', { token })).body.error).toBe('link_invite_revoked');
});

test('removes the invitation from the inbox after joining through a link', async () => {
  const person = await server.signUp('twice@example.com');
  await sql('update auth.users set email_confirmed_at = now()');
  await sql(
    `insert into board_invites (id, board_id, invitee_user_id, role, expires_at)
     values ($1, 'board_1', $2, 'reviewer', now() + interval '1 day')`,
    [randomUUID(), person.id],
  );
  const { token } = await inviteToLobby(person.email);
  await ask(person, 'accept', { token });
  // Joining through the link must also answer the separate invitation in the inbox, or it would
  // keep waiting for a person who is already a member.
  const waiting = await sql('select status from board_invites where invitee_user_id = $1', [person.id]);
  expect(waiting).toEqual([{ status: 'accepted' }]);
});

// Each case gives a name, the step that ends the link, and the expected error code. The private
// board must stay last, because nothing shares it again and the other cases would then get the
// wrong code.
test.each<[string, (invite: { inviteId: string }) => Promise<unknown>, string]>([
  ['revoked', ({ inviteId }) => ask(owner, 'revoke', { inviteId }), 'link_invite_revoked'],
  ['replaced by a newer link', () => inviteToLobby('stranger@example.com'), 'link_invite_revoked'],
  ['expired', () => sql(`update api.link_invites set expires_at = now()`), 'link_invite_expired'],
  [
    'to a board that is not shared any more',
    () => sql(`select internal.write_sharing_mode('board_1', 'private')`),
    'link_invite_sharing_disabled',
  ],
])('nobody joins through a link that is %s', async (_, end, code) => {
  const { token, invite } = await inviteToLobby(stranger.email);
  // Runs after the link was created and before it is used. Just the first case needs the
  // invitation, to revoke it by its id.
  await end(invite);
  expect(await ask(stranger, 'accept', { token })).toMatchObject({ status: 409, body: { error: code } });
});

test('assigns the role of a team link, and lets only admins create one', async () => {
  const created = await owner.post('/api/team/organizations', {
    requestId: '11111111-1111-4111-8111-111111111111',
    name: 'Studio',
  });
  const team = { targetKind: 'team', organizationId: created.body.organizationId };
  const invitation = { ...team, email: stranger.email, role: 'admin' };
  // A person outside the team gets the answer that the team wasn't found, not that a role is
  // missing.
  expect((await ask(stranger, 'create', invitation)).body.error).toBe('team_not_found');
  const { body } = await ask(owner, 'create', invitation);
  const token = String(body.link).split('#')[1];
  expect((await ask(stranger, 'accept', { token })).body).toEqual({ success: true, target: team });
  const [member] = await sql('select role from organization_members where user_id = $1', [stranger.id]);
  expect(member).toEqual({ role: 'admin' });
});

test('ends a team link when the invitation in the inbox is answered', async () => {
  const created = await owner.post('/api/team/organizations', { requestId: randomUUID(), name: 'Atelier' });
  const organizationId = String(created.body.organizationId);
  const team = { targetKind: 'team', organizationId };
  // Besides the link, this creates an invitation in the inbox. The following steps change that
  // invitation and check that the link follows it.
  const { body } = await ask(owner, 'create', { ...team, email: invitee.email, role: 'editor' });
  const token = String(body.link).split('#')[1];
  // Both helpers send a new request on each call, because the state is worked out when it is read.
  const state = async () => (await ask(invitee, 'inspect', { token })).body.invite;
  const listed = async () => (await ask(owner, 'list', team)).body.invites;
  expect(await listed()).toMatchObject([{ status: 'pending' }]);
  const { membership } = (await owner.get('/api/team/organizations/membership')).body as { membership: TeamMembership };
  const invited = membership.organizations.find((found) => found.organizationId === organizationId)?.sentInvitations;
  expect(invited, 'the person is not listed twice').toEqual([]);
  await owner.post('/api/team/organizations/membership/invite', {
    organizationId,
    email: invitee.email,
    role: 'admin',
  });
  // The link was created for an editor, but the list shows the role of the pending invitation in
  // the inbox, which is now admin.
  expect(await listed()).toMatchObject([{ role: 'admin' }]);
  await sql(`update organization_invites set status = 'declined' where organization_id = $1`, [organizationId]);
  // Without a pending invitation in the inbox, the link counts as revoked. The name is then hidden
  // from a person without access, and the list leaves the link out.
  expect([await state(), await listed()]).toMatchObject([{ status: 'revoked', name: '' }, []]);
  await sql(`update organization_invites set status = 'accepted' where organization_id = $1`, [organizationId]);
  await sql(`insert into organization_members (organization_id, user_id, role) values ($1, $2, 'editor')`, [
    organizationId,
    invitee.id,
  ]);
  // Membership is checked before the invitation in the inbox, so the link now counts as accepted
  // and is listed again.
  expect([await state(), await listed()]).toMatchObject([{ status: 'accepted' }, [{ status: 'accepted' }]]);
  // Accepting now succeeds as a repetition, although the person joined without the link.
  expect((await ask(invitee, 'accept', { token })).body).toEqual({ success: true, target: team });
});
