/*
 * Drives the registered channel handlers through fake channels and checks the answers that a page
 * would get, from the account check to the result of the service. The handlers are registered
 * once, and the tests share them together with the auth session provider. A test that changes the
 * sign-in therefore signs `user-1` in again before it ends, or the calls of later tests would be
 * refused. Services are replaced by mocks that are passed to `registerProjectExtensions`.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { IPC_CHANNELS } from '../../../../shared/constants/ipcChannels.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../../supabase/auth/testBackEnd.ts';
import { createFakeChannels } from '../../window/fakeWindow.ts';
import { registerProjectExtensions } from '../projectExtensions.ts';
import { register } from '../projectService.ts';

const { channels, call } = createFakeChannels();
/**
 * Matches the account that `beforeAll` signs in, so a payload with it passes the account check.
 */
const who = { expectedUserId: 'user-1' };
const page = { id: 7 };

beforeAll(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  register(channels);
  authSessionProvider.beginSessionIncarnation(testSession('user-1'));
});
// Takes back the hook that a test may have set, so that its answer does not reach the next test.
afterEach(() => registerProjectExtensions({ hasUnconfirmedCollaborationChanges: null }));

it('answers every channel of its fourteen groups', async () => {
  const { PROJECT, BOARD, PROJECT_SESSION, HOME, PERSONAL_BOARD_TRASH, TEAM_BOARD_TRASH } = IPC_CHANNELS;
  const { BOARD_SHARE, PROJECT_SHARE, BOARD_REVIEW, BOARD_LIVE_REVIEW, BOARD_COLLABORATION } = IPC_CHANNELS;
  const { LINK_INVITE, PUBLIC_BOARD_LINK, TEAM_ORGANIZATION } = IPC_CHANNELS;
  const groups = [PROJECT, BOARD, PROJECT_SESSION, HOME, PERSONAL_BOARD_TRASH, TEAM_BOARD_TRASH, BOARD_SHARE];
  const others = [PROJECT_SHARE, BOARD_REVIEW, BOARD_LIVE_REVIEW, BOARD_COLLABORATION, LINK_INVITE];
  const names = [...groups, ...others, PUBLIC_BOARD_LINK, TEAM_ORGANIZATION].flatMap((group) => Object.values(group));
  const registered = new Set<string>();
  // One recorder serves for calls, synchronous calls and one-way messages, so a name counts
  // however it is registered.
  const note = (name: string) => void registered.add(name);
  register({ handle: note, handleSync: note, on: note, removeHandler: note } as never);
  // The list must match exactly. A new channel without a handler fails here, and so does a listed
  // one that gains a handler.
  expect(names.filter((name) => !registered.has(name)).sort()).toEqual([
    // Events, and a link that is opened only in the browser.
    'board-collaboration:canvases',
    'board-collaboration:event',
    'board-live-review:event',
    'board-review:changed',
    'board-share:invites-changed',
    'link-invite:opened',
    'project:board-reference-sync-replayed',
    'project:request-migration-data',
    'public-board-link:open',
  ]);
});

// `toMatchObject` compares only the fields given here. A numeric user id counts as missing,
// because the check accepts only a non-empty string. For `leave-access`, the string '1' passes the
// range check but is not strictly equal to the number of the current sign-in. `project:delete`
// without an account gets past the account check and fails only on the missing project id.
it.each([
  ['board-share:list-inbox', {}, { source: 'account-mismatch', error: 'board_share_expected_user_required' }],
  ['project:create-catalog', {}, { error: 'project_catalog_expected_user_required' }],
  ['home:review-open-counts', { expectedUserId: 3 }, { error: 'home_dashboard_expected_user_required' }],
  ['project:migrate-from-localstorage', { expectedUserId: '' }, { error: 'missing project migration user id' }],
  ['project:delete', { expectedUserId: 'user-2', projectId: 'p' }, { error: 'project_write_account_changed' }],
  ['project:delete', {}, { error: 'missing projectId' }],
  ['board-share:leave-access', { ...who, expectedSessionIncarnation: '1' }, { error: 'project_write_account_changed' }],
  ['team-organization:create-folder', who, { success: false, error: 'team_organization_unavailable' }],
  ['board-review:unsubscribe', {}, { error: 'board_review_unavailable' }],
  ['link-invite:peek-pending', undefined, { token: null }],
])('%s answers %j with %j', async (channel, payload, expected) => {
  expect(await call(channel, payload, page)).toMatchObject(expected);
});

it('passes the channels that it registers for other services to them as soon as they are available', async () => {
  const invite = vi.fn(async (_client, userId: string, { boardId }) => ({ boardId, userId }));
  const subscribe = vi.fn(async () => ({ success: true, status: 'subscribed' }));
  // The handlers look up their service on every call, so services registered after the channels
  // are found without registering the channels again.
  registerProjectExtensions({
    accountChannels: { 'board-share:create-invite': invite, 'board-share:leave-access': invite },
    pageChannels: { 'board-review:subscribe': subscribe },
    hasUnconfirmedCollaborationChanges: () => true,
  });
  // The mock returns no `success`; it is added on the way back to the page.
  const answer = { success: true, boardId: 'b', userId: 'user-1' };
  expect(await call('board-share:create-invite', { ...who, boardId: 'b' }, page)).toEqual(answer);
  // This channel has the route 'sign-in', so the payload must also carry the number of the current
  // sign-in.
  const seen = { ...who, expectedSessionIncarnation: authSessionProvider.getSessionIncarnation() };
  expect(await call('board-share:leave-access', { ...seen, boardId: 'b' }, page)).toEqual(answer);
  await call('board-review:subscribe', who, page);
  // A page channel gets the payload and the page, whereas an account channel gets a client, the
  // user id and the payload.
  expect(subscribe).toHaveBeenCalledWith(who, page);
  expect(await call('board-collaboration:has-unconfirmed-changes', undefined, page)).toEqual({
    ok: true,
    unconfirmed: true,
  });

  // An error with a code reaches the page as that code. One without a code becomes the general
  // error of the area.
  invite.mockRejectedValueOnce(codedError('board_invite_email_invalid')).mockRejectedValueOnce(new Error('?'));
  expect(await call('board-share:create-invite', who, page)).toMatchObject({ error: 'board_invite_email_invalid' });
  expect(await call('board-share:create-invite', who, page)).toMatchObject({
    error: 'board_share_remote_request_failed',
  });
  // The same user signs in again while the operation runs. The user id still matches, but it is a
  // new sign-in, so the answer is discarded.
  invite.mockImplementationOnce(async () => {
    authSessionProvider.beginSessionIncarnation(testSession('user-1'));
    return { boardId: 'b', userId: '' };
  });
  expect(await call('board-share:create-invite', who, page)).toMatchObject({ error: 'project_write_account_changed' });
});

it('does nothing if another account signed in while the session was being refreshed', async () => {
  const connect = vi.fn();
  registerProjectExtensions({ pageChannels: { 'board-collaboration:connect': connect } });
  // The calls are started but not awaited, so the account changes while they are still under way.
  const asked = ['project:delete-board', 'board-collaboration:connect'].map((name) =>
    call(name, { ...who, boardId: 'b' }, page),
  );
  authSessionProvider.beginSessionIncarnation(testSession('user-2'));
  for (const answer of asked) expect(await answer).toMatchObject({ error: 'project_write_account_changed' });
  authSessionProvider.beginSessionIncarnation(testSession('user-1'));
  // An open board reconnects when the same user has signed in again.
  authSessionProvider.markReauthRequired();
  // The account check refuses here too, but the user who must sign in again is the expected one,
  // so the error for an unavailable session replaces the one for a changed account.
  const later = { error: 'board_collaboration_session_unavailable' };
  expect(await call('board-collaboration:connect', { ...who, boardId: 'b' }, page)).toMatchObject(later);
  // Covers both attempts to connect: the one overtaken by `user-2` and the one made without a
  // usable session.
  expect(connect).not.toHaveBeenCalled();
  authSessionProvider.beginSessionIncarnation(testSession('user-1'));
});

// No database is opened in these tests. The error must arrive as an answer, not as a rejected
// call.
it('answers a blocked page even if the database is not open', async () => {
  expect(await call('project-session:get-local-sync', who, page)).toEqual({
    success: false,
    error: 'DB not initialized — await initDb() before getDb()',
  });
});
