/*
 * Runs sign-in links through `consumeOAuthTokensUnlocked` against a local test back end and checks
 * both the answer and the state left behind. The session, the pending confirmation and the back
 * end's `rule` are shared between the tests, so each test sets up its own account first, and the
 * session is cleared after each one. User U is the account on this computer, and V is the other
 * account that a link may name.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { authSessionProvider as provider } from './authSessionProvider.ts';
import { pendingBrowserSignIn } from './pendingBrowserSignIn.ts';
import { setPendingReauthOAuth } from './reauthRecords.ts';
import { consumeOAuthTokensUnlocked } from './signInCallback.ts';
import { markSocialSignInPending } from './socialSignInMark.ts';
import { startTestBackEnd, testSession } from './testBackEnd.ts';

vi.mock('./accountLocalRows.ts', () => ({ clearAccountSQLite: () => {} }));
vi.mock('./leftoverWriteLeases.ts', () => ({ recoverLeftoverWriteLeases: () => {} }));

const U = '11111111-1111-4111-8111-111111111111';
const V = '22222222-2222-4222-8222-222222222222';
const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'sign-in-callback-'));
let backEnd: Awaited<ReturnType<typeof startTestBackEnd>>;

beforeAll(async () => {
  backEnd = await startTestBackEnd();
  vi.stubEnv('SUPABASE_URL', backEnd.url);
  vi.stubEnv('SUPABASE_ANON_KEY', 'public');
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  provider.clearCurrentSession();
});
afterAll(() => {
  backEnd.close();
  fs.rmSync(userDataFolder, { recursive: true });
});

function socialTokens(userId: string) {
  const { access_token, refresh_token } = testSession(userId);
  // A null type marks the link as social, so the check for requested e-mails is skipped.
  return { access_token, refresh_token, type: null };
}

it('asks before another account replaces the one whose work is still open', async () => {
  const lockU = () => {
    provider.beginSessionIncarnation(testSession(U));
    provider.markReauthRequired();
    markSocialSignInPending();
  };
  lockU();
  // The test accounts have no address, so `unexpectedEmail` is empty. A missing `confirmedEmail`
  // still differs from '', so the user is asked; passing '' below counts as agreement.
  expect(await consumeOAuthTokensUnlocked(socialTokens(V))).toMatchObject({ unexpectedEmail: '', leavesWork: true });
  expect(provider.getReauthState()?.userId).toBe(U);
  const answer = await consumeOAuthTokensUnlocked({ ...socialTokens(V), confirmedEmail: '' });
  expect(answer).toMatchObject({ ok: true, userChanged: true });

  // V is signed in by now, so U must be locked again. The token then names the locked user, and no
  // question is needed.
  lockU();
  expect(await consumeOAuthTokensUnlocked(socialTokens(U))).toMatchObject({ ok: true, userChanged: false });
});

it('reports a confirmation in the browser that took too long', async () => {
  provider.beginSessionIncarnation(testSession(U));
  // Only the date is faked, so real timers keep running.
  vi.useFakeTimers({ toFake: ['Date'] });
  setPendingReauthOAuth(U, 'google');
  vi.setSystemTime(Date.now() + 6 * 60_000);
  // Must run before the link is consumed, because that also takes the pending confirmation.
  expect(pendingBrowserSignIn(), 'the dialog must also show an error of the browser').toBe('confirmation');
  const refused = { ok: false, error: 'reauth_expired', reauth: true };
  expect(await consumeOAuthTokensUnlocked(socialTokens(U))).toEqual(refused);
});

it.each([
  ['its own account', socialTokens(V), { error: 'reauth_account_mismatch', reauth: true }],
  ['an unreadable token', { ...socialTokens(U), access_token: 'unreadable' }, { error: expect.any(String) }],
  ['a token that the server refuses', { ...socialTokens(U), refresh_token: 'refused' }, { error: expect.any(String) }],
])(
  'still accepts the confirmation after another web page has opened a link with %s',
  async (_case, tokens, refusal) => {
    provider.beginSessionIncarnation(testSession(U));
    setPendingReauthOAuth(U, 'google');
    // V's token is rejected by its user id before any request. The unreadable one names no user,
    // so it gets past that check and fails later.
    backEnd.rule = async () => (tokens.refresh_token === 'refused' ? { status: 403, body: {} } : null);
    expect(await consumeOAuthTokensUnlocked(tokens)).toEqual({ ok: false, ...refusal });
    backEnd.rule = async () => null;
    // Succeeds only because a rejected link leaves the pending confirmation in place.
    expect(await consumeOAuthTokensUnlocked(socialTokens(U))).toMatchObject({ ok: true, reauth: true });
  },
);
