/** Sharing a board and ending it, through the channels of two accounts with the local cloud. */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { CloudControl } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import { getDb, initDb } from '../src/main/db/index.ts';
import { registerProjectExtensions } from '../src/main/services/project/projectExtensions.ts';
import { register } from '../src/main/services/project/projectService.ts';
import { sharingExtensions } from '../src/main/services/project/sharing/index.ts';
import { createFakeChannels, createFakeWindow } from '../src/main/services/window/fakeWindow.ts';
import { type AuthSession, authSessionProvider } from '../src/main/supabase/auth/authSessionProvider.ts';
import type { Calls } from '../src/shared/channels/index.ts';
import { openLiveBoard } from './support/liveBoard.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

/**
 * One temporary folder holds both the cloud's files and the local data, and one running cloud
 * serves the whole file. The tests therefore build on each other and must run in order: the board
 * shared in the first test is still shared when the second begins, and the third and the last rely
 * on the second having opened it again.
 */
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'board-sharing-'));
const fake = createFakeChannels();
const window = createFakeWindow();
const BOARD = 'board_house';
const FOLDER = 'proj_house';
/**
 * Changes that travel through the cloud arrive at no fixed moment, so waits look every 20 ms and
 * give up after 240 seconds.
 */
const PATIENCE = { timeout: 240_000, interval: 20 };
/**
 * A function, so that each invitation gets an expiry 24 hours (86,400,000 ms) after the moment it
 * is made.
 */
const tomorrow = () => new Date(Date.now() + 86_400_000).toISOString();
let cloud: CloudControl;
let mina: AuthSession;
let jun: AuthSession;

// The order matters: the cloud must run before anything connects or signs in to it, the database
// and channels must be ready before the first call through them, and the folder must exist before
// a board is created in it.
beforeAll(async () => {
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  cloud = await startCloud({ folder: path.join(folder, 'cloud'), settings: { TARVEXBRD_SOLO_BOARDS: '1' } });
  connectToCloud(cloud, path.join(folder, 'data'));
  await initDb();
  getDb().init();
  register(fake.channels);
  registerProjectExtensions(sharingExtensions);
  jun = await signInAs(cloud, 'jun@example.com');
  mina = await signInAs(cloud, 'mina@example.com');
  await as(mina, 'project:create-catalog', { projectId: FOLDER, name: 'House' });
  const board = { id: BOARD, name: 'Kitchen', nodes: [node('sofa')] };
  expect(await as(mina, 'board:create', { projectId: FOLDER, board })).toMatchObject({ success: true });
});
// The cloud is stopped first, because its files lie inside the folder that is then deleted.
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

/**
 * Nodes differ in their id alone, which lets the assertions compare plain lists of ids.
 */
const node = (id: string) => ({ id, type: 'noteNode', position: { x: 0, y: 0 }, data: {} });

/** Runs the call as the program of that account. Switching between them does not count as a new sign-in. */
async function as<Name extends keyof Calls>(
  session: AuthSession,
  channel: Name,
  input: object = {},
): Promise<Calls[Name]['answer']> {
  // The session is replaced only when another account speaks. Two calls in a row for Jun keep the
  // same session incarnation, while a call for Mina in between switches the whole program over to
  // her.
  if (authSessionProvider.getCurrentSession() !== session) authSessionProvider.beginSessionIncarnation(session);
  // Channels with "leave" in their name, which includes reading the snapshot before leaving, also
  // get the current session incarnation. It is read after the possible switch above, so it belongs
  // to the account that makes the call.
  const isLeaving = channel.includes('leave');
  const signIn = isLeaving ? { expectedSessionIncarnation: authSessionProvider.getSessionIncarnation() } : {};
  // The input is spread last, so a test can override the user id or the incarnation that is filled
  // in here.
  const argument = { expectedUserId: session.user.id, ...signIn, ...input };
  return fake.call(channel, argument, window.page) as Promise<Calls[Name]['answer']>;
}

/**
 * Reads the board's revision straight from the cloud's table just before asking, because edits
 * change it and a remembered number could be out of date. A refusal is thrown, so callers can use
 * the fields of a successful answer without checking.
 */
async function access() {
  const [row] = await cloud.sql<{ revision: number }>('select revision from boards where id = $1', [BOARD]);
  const scope = { boardId: BOARD, expectedProjectId: FOLDER, expectedRevision: row?.revision };
  const receipt = await as(mina, 'board-share:get-access', scope);
  if (!receipt.success) throw new Error(receipt.error);
  return receipt;
}

/**
 * Takes the board from private to shared as Mina, with the given ids as its whole content. The
 * state version moves on with the first step: if access reports 4, set-mode is asked with 4 and
 * the preparation must then name 5.
 */
async function open(...ids: string[]) {
  const { sharingStateVersion: version, boardRevision } = await access();
  const asked = { boardId: BOARD, mode: 'shared', expectedStateVersion: version };
  const preparing = await as(mina, 'board-share:set-mode', asked);
  expect(preparing).toMatchObject({ status: 'preparing', preparationRequired: true });
  // The repeat still names the version from before the first call, yet gets the same answer
  // instead of a conflict, so a client may safely ask again.
  expect(await as(mina, 'board-share:set-mode', asked), 'the same once more').toEqual(preparing);
  // One operation id runs through the status query, the refused start, the real start and its
  // repeat. The cloud can thereby recognise the repeat as the same operation.
  const scope = { operationId: randomUUID(), boardId: BOARD, projectId: FOLDER, boardRevision };
  expect(await as(mina, 'board-share:get-preparation-status', scope)).toMatchObject({ phase: 'requested' });
  const start = { ...scope, expectedSharingStateVersion: Number(version) + 1, snapshot: { nodes: ids.map(node) } };
  // This start names the version from before set-mode and is refused. The next one succeeds with
  // the same operation id, so the refusal has not used it up.
  const stale = await as(mina, 'board-share:start-preparation', { ...start, expectedSharingStateVersion: version });
  expect(stale).toMatchObject({ success: false, error: 'board_sharing_state_conflict' });
  const complete = await as(mina, 'board-share:start-preparation', start);
  expect(complete).toMatchObject({ phase: 'complete', sharingMode: 'shared', operationId: scope.operationId });
  expect(await as(mina, 'board-share:start-preparation', start), 'an answer that was lost').toEqual(complete);
}

function invite(requestId = randomUUID(), more = {}) {
  const input = { boardId: BOARD, email: ' Jun@Example.com ', role: 'reviewer', expiresAt: tomorrow(), requestId };
  return as(mina, 'board-share:create-invite', { ...input, ...more });
}

/**
 * Gives the ids of the boards that Jun sees as shared with him. If the answer is not a list, it is
 * returned as it is, so the failing comparison shows the error itself.
 */
const sharedWithJun = async () => {
  const projects = await as(jun, 'project:get-all', { forceRemote: true, sharedOnly: true });
  return Array.isArray(projects) ? projects.flatMap(({ boards }) => boards.map(({ id }) => id)) : projects;
};

/**
 * Reads the stored canvas from the cloud's table, past every channel and live document. The ids
 * are sorted because their stored order is not under test; without a row the result is undefined.
 */
const savedNodes = async () => {
  const [row] = await cloud.sql<{ nodes: { id: string }[] }>(
    'select nodes_json as nodes from board_canvases where board_id = $1',
    [BOARD],
  );
  return row?.nodes.map(({ id }) => id).sort();
};

it('lets a person be found, invited, join, edit, leave and join again', async () => {
  expect(await access()).toMatchObject({
    status: 'ready',
    sharingMode: 'private',
    members: [],
    projectIsDefault: false,
  });
  expect(await invite(), 'nobody comes into a private board').toMatchObject({ status: 'sharing_disabled' });
  // The board was created with "sofa" alone. "unsaved" exists only in the snapshot handed over
  // here, so finding it later in the live document proves that the snapshot was used.
  await open('sofa', 'unsaved');

  const found = await as(mina, 'board-share:search-users', { boardId: BOARD, query: 'jun@' });
  const person = { candidateUserId: jun.user.id, email: 'jun@example.com', availability: 'available' };
  expect(found).toMatchObject({ success: true, candidates: [{ ...person, matchKind: 'email_prefix' }] });

  const subscriptionId = randomUUID();
  expect(await as(jun, 'board-share:subscribe-invites', { subscriptionId })).toMatchObject({ status: 'subscribed' });
  // The invited person uses another program; the window of this one belongs to Jun.
  const requestId = randomUUID();
  // Creates the invitation in the database under Mina's identity, which is set for this one
  // transaction. Going through her channel would switch the program's session away from Jun and
  // end the subscription that is being tested. The request id becomes the invitation's id, as the
  // inbox shows below.
  await cloud.sql(
    `with me as (select set_config('request.jwt.claims', $1, true)) select i.* from me, lateral create_board_invite($2, 'jun@example.com', 'reviewer', $3, $4) i`,
    [JSON.stringify({ sub: mina.user.id }), BOARD, tomorrow(), requestId],
  );
  const told = { channel: 'board-share:invites-changed', payload: { reason: 'changed', sequence: 1, subscriptionId } };
  await vi.waitFor(() => expect(window.sent).toContainEqual(told), PATIENCE);

  const inbox = await as(jun, 'board-share:list-inbox');
  const item = { inviteId: requestId, boardName: 'Kitchen', ownerEmail: 'mina@example.com' };
  expect(inbox).toMatchObject({ success: true, inbox: [item] });
  const accepted = await as(jun, 'board-share:respond-invite', { inviteId: requestId, accept: true });
  expect(accepted).toMatchObject({ status: 'accepted', stateVersion: 1 });
  expect(await sharedWithJun()).toEqual([BOARD]);

  const live = await openLiveBoard(jun, BOARD);
  expect(live.nodes()).toEqual(['sofa@0', 'unsaved@0']);
  live.edit({ type: 'nodes.add', nodes: [node('lamp')] });
  // The board is named twice but must come back once. The count is 1 because Mina asks about the
  // board without having it open.
  const here = () => as(mina, 'board-share:presence-summary', { boardIds: [BOARD, BOARD] });
  await expect.poll(here).toMatchObject({ boards: [{ boardId: BOARD, count: 1, userIds: [jun.user.id] }] });
  // Waits until the edit has reached the stored canvas before Jun leaves the live board.
  await vi.waitFor(async () => expect(await savedNodes()).toContain('lamp'), PATIENCE);
  await live.leave();

  const { members } = await access();
  // The calls made as Mina since then have switched the account, which ended Jun's subscription
  // and told the window so.
  const ended = { channel: told.channel, payload: expect.objectContaining({ reason: 'resubscribe_required' }) };
  expect(window.sent, 'as another account').toContainEqual(ended);
  expect(members).toMatchObject([
    { memberUserId: jun.user.id, email: 'jun@example.com', displayName: 'jun@example.com' },
  ]);
  // Jun already has this role, so the answer is "unchanged" and the membership's version stays at
  // 1. The leaving below depends on that.
  const role = { boardId: BOARD, memberUserId: jun.user.id, role: 'reviewer', expectedSourceInviteId: requestId };
  const kept = await as(mina, 'board-share:update-role', { ...role, expectedStateVersion: 1 });
  expect(kept).toMatchObject({ status: 'unchanged', stateVersion: 1 });
  const profiles = await as(jun, 'board-share:list-profiles', { boardId: BOARD });
  expect(profiles).toMatchObject({ profiles: [{ relation: 'owner' }, { relation: 'active_board_member' }] });

  const seen = await as(jun, 'board-share:read-self-leave-snapshot', { boardId: BOARD });
  if (!seen.success) throw new Error(seen.error);
  const leaving = {
    boardId: BOARD,
    expectedSourceInviteId: seen.sourceInviteId,
    expectedStateVersion: seen.stateVersion,
    expectedSnapshotDigest: seen.snapshotDigest,
  };
  // The membership is at version 1, so naming 2 is refused as stale. The refusal changes nothing,
  // and the same request with the version just read goes through.
  const stale = await as(jun, 'board-share:leave-access', { ...leaving, expectedStateVersion: 2 });
  expect(stale).toMatchObject({ error: 'board_share_self_leave_snapshot_stale' });
  const left = await as(jun, 'board-share:leave-access', leaving);
  expect(left).toMatchObject({ status: 'left', stateVersion: 2, durablePostRead: true });
  expect(await sharedWithJun()).toEqual([]);

  const again = await invite();
  if (!again.success) throw new Error(again.error);
  await as(jun, 'board-share:respond-invite', { inviteId: again.inviteId, accept: true });
  // Joining again rests on a new invitation, so its id is read afresh instead of reusing the first
  // one.
  const [member] = (await access()).members;
  const removal = { boardId: BOARD, memberUserId: jun.user.id, expectedSourceInviteId: member?.sourceInviteId };
  // The membership's version counts on across leaving and returning: 1 joined, 2 left, 3 joined
  // again. Naming 1 is therefore a conflict that reports 3, and the removal with 3 leads to 4.
  const conflict = await as(mina, 'board-share:revoke-access', { ...removal, expectedStateVersion: 1 });
  expect(conflict).toMatchObject({ status: 'conflict', stateVersion: 3 });
  const revoked = await as(mina, 'board-share:revoke-access', { ...removal, expectedStateVersion: 3 });
  expect(revoked).toMatchObject({ status: 'revoked', stateVersion: 4 });
});

it('keeps all edits when the sharing ends, and lets the board be shared again', async () => {
  // This works without opening the board first, because the previous test left it shared and
  // without members.
  const { inviteId } = (await invite()) as { inviteId: string };
  await as(jun, 'board-share:respond-invite', { inviteId, accept: true });
  // Read this before the edit, which changes the revision of the row at an unknown time.
  const { sharingStateVersion: expectedStateVersion } = await access();
  const live = await openLiveBoard(jun, BOARD);
  live.edit({ type: 'nodes.add', nodes: [node('last')] });
  // Waits for word that the edit is durably recorded, so that ending the sharing has an edit it
  // must not lose.
  await vi.waitFor(() => expect(live.last('sync')).toMatchObject({ durableSequence: 1 }), PATIENCE);
  const asked = { boardId: BOARD, mode: 'private', expectedStateVersion };
  const closed = await as(mina, 'board-share:set-mode', asked);
  expect(closed).toMatchObject({ status: 'private', sharingEnabled: false, revokedMemberCount: 1 });
  // Checked at once, without waiting: by the time set-mode answers, the live edits must already be
  // in the stored canvas. "lamp" comes from the previous test, "last" from this one.
  expect(await savedNodes()).toEqual(['lamp', 'last', 'sofa', 'unsaved']);
  const out = { status: 'closed', reason: 'collaboration-access-denied' };
  await vi.waitFor(() => expect(live.last('status')).toMatchObject(out), PATIENCE);
  expect(await sharedWithJun()).toEqual([]);

  // Sharing again starts from the new snapshot alone. The four nodes of the earlier shared
  // document must not return.
  await open('new');
  const back = await openLiveBoard(mina, BOARD);
  expect(back.nodes()).toEqual(['new@0']);
  await back.leave();
});

it('lets members of a shared folder open its shared boards', async () => {
  const search = await as(mina, 'project-share:search-users', { projectId: FOLDER, query: 'jun@example.com' });
  expect(search).toMatchObject({ candidates: [{ candidateUserId: jun.user.id, matchKind: 'exact_email' }] });
  const requestId = randomUUID();
  const ask = { projectId: FOLDER, inviteeUserId: jun.user.id, role: 'editor', requestId, expiresAt: tomorrow() };
  expect(await as(mina, 'project-share:create-invite', ask)).toMatchObject({ status: 'pending', inviteId: requestId });
  expect(await as(jun, 'project-share:list-inbox')).toMatchObject({ inbox: [{ projectName: 'House' }] });
  const accepted = await as(jun, 'project-share:respond-invite', { inviteId: requestId, accept: true });
  expect(accepted).toMatchObject({ status: 'accepted', stateVersion: 1 });
  // Jun's own membership of the board ended with the previous test, so he sees it through the
  // folder alone.
  expect(await sharedWithJun()).toEqual([BOARD]);
  const members = await as(mina, 'project-share:list-members', { projectId: FOLDER });
  expect(members).toMatchObject({ members: [{ memberKind: 'owner' }, { memberKind: 'member', inviteId: requestId }] });
  const cards = await as(jun, 'project-share:list-profiles', { projectId: FOLDER });
  expect(cards).toMatchObject({ status: 'ready', profiles: [{ userId: jun.user.id }, { userId: mina.user.id }] });
  const membership = { projectId: FOLDER, expectedSourceInviteId: requestId, expectedStateVersion: 1 };
  expect(cards).toMatchObject({ ownMembership: { expectedSourceInviteId: requestId, expectedStateVersion: 1 } });
  // Setting the same role leaves the version at 1, which is why the same membership values still
  // let Jun leave and bring it to 2.
  const role = { ...membership, targetUserId: jun.user.id, role: 'editor' };
  expect(await as(mina, 'project-share:update-role', role)).toMatchObject({ status: 'unchanged' });
  expect(await as(jun, 'project-share:leave-access', membership)).toMatchObject({ status: 'left', stateVersion: 2 });
  expect(await sharedWithJun()).toEqual([]);
  // The invitation was accepted and Jun has left since, so no pending invitation with this id
  // remains to be revoked.
  const gone = { projectId: FOLDER, targetUserId: jun.user.id, expectedPendingInviteId: requestId };
  expect(await as(mina, 'project-share:revoke-access', gone)).toMatchObject({ status: 'invite_not_found' });
});

// Uses a board of its own, so the one the other tests share keeps its state.
it('stores a private board as a shared document for its owner alone, and then shares it', async () => {
  const boardId = 'board_solo';
  await as(mina, 'board:create', { projectId: FOLDER, board: { id: boardId, name: 'Solo', nodes: [node('desk')] } });
  expect(await as(mina, 'board-share:solo-eligibility')).toEqual({ success: true, answered: true, eligible: true });
  const moved = await as(mina, 'board-share:solo-migrate', { boardId, boardRevision: 0 });
  expect(moved).toMatchObject({ outcome: 'moved', status: 'migrated', sharingStateVersion: 1, documentSeeded: true });
  expect(await as(mina, 'board-share:solo-settle', { boardId })).toMatchObject({
    outcome: 'settled',
    sharingMode: 'solo',
  });
  // Both changes name version 1. The refused one must not advance it, or the second would fail.
  // Unlike a private board, a solo board becomes shared in one step, since its document is already
  // there.
  const change = (mode: string) => as(mina, 'board-share:set-mode', { boardId, mode, expectedStateVersion: 1 });
  expect(await change('private')).toMatchObject({ status: 'solo_private_refused', sharingMode: 'solo' });
  expect(await change('shared')).toMatchObject({ status: 'shared', sharingStateVersion: 2, documentReady: true });
  // The same request that moved the board before is refused once the board is shared.
  const late = await as(mina, 'board-share:solo-migrate', { boardId, boardRevision: 0 });
  expect(late).toMatchObject({ outcome: 'refused', error: 'board_already_shared' });
});

// Each row holds one malformed input and its error: a one-letter query, an address with two @
// signs, an id with a leading space, a mode that set-mode does not accept although boards can be
// in it, a query with a percent sign, and a removal that names no invitation.
it.each([
  ['board-share:search-users', { boardId: BOARD, query: 'j' }, 'board_member_search_query_invalid'],
  ['board-share:create-invite', { boardId: BOARD, email: 'a@b@c' }, 'board_share_email_invalid'],
  ['board-share:revoke-access', { boardId: ' x' }, 'board_share_board_id_invalid'],
  ['board-share:set-mode', { boardId: BOARD, mode: 'solo' }, 'board_share_mode_invalid'],
  ['project-share:search-users', { projectId: FOLDER, query: '50%' }, 'project_share_search_query_invalid'],
  [
    'project-share:revoke-access',
    { projectId: FOLDER, targetUserId: randomUUID() },
    'project_share_revoke_target_invalid',
  ],
] as const)('%s refuses %j with %s', async (channel, input, error) => {
  expect(await as(mina, channel, input)).toMatchObject({ success: false, error });
});

// Jun has left the folder by now and is not a member of the board, while the board itself is still
// shared.
it('hides a board from strangers and refuses their changes of its members', async () => {
  const revision = { boardId: BOARD, expectedProjectId: FOLDER, expectedRevision: 1 };
  expect(await as(jun, 'board-share:get-access', revision)).toMatchObject({ status: 'board_not_found' });
  // Version 0 is long out of date, yet the answer is "board_not_found" and not a conflict, so a
  // stranger learns nothing about the board's state.
  const mode = { boardId: BOARD, mode: 'private', expectedStateVersion: 0 };
  expect(await as(jun, 'board-share:set-mode', mode)).toMatchObject({ status: 'board_not_found' });
  const nodes = { boardId: BOARD, nodeIds: ['new'] };
  expect(await as(jun, 'board-share:check-team-node-delete', nodes)).toMatchObject({ allowed: false });
  expect(await as(mina, 'board-share:check-team-node-delete', nodes)).toMatchObject({ allowed: true });
  // Naming user ids does not open up their profiles: Jun gets an empty list, and Mina gets a
  // single profile with the address withheld.
  const met = { boardId: BOARD, participantUserIds: [mina.user.id, jun.user.id] };
  expect(await as(jun, 'board-share:list-profiles', met)).toMatchObject({ status: 'ready', profiles: [] });
  expect(await as(mina, 'board-share:list-profiles', met)).toMatchObject({ profiles: [{ email: null }] });
  const search = await as(jun, 'board-share:search-users', { boardId: BOARD, query: 'mina' });
  expect(search).toMatchObject({ error: 'board_member_search_board_unavailable' });
  expect(await as(jun, 'board-share:solo-settle', { boardId: BOARD })).toMatchObject({
    outcome: 'refused',
    httpStatus: 404,
  });
});
