/*
 * Runs session refreshes against a local test back end and checks the places that have to agree:
 * the session provider, the files in a temporary folder and the data client. Each test scripts the
 * answers through `backEnd.rule`, then may look at the requests in `calls` and the messages in
 * `told`. These are reset before each test, but the provider's session and the files carry over,
 * so most tests begin by signing in. The last test binds a platform without encryption, so tests
 * that need saved sessions have to run before it.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { AppWindow } from '../../../desktop/contract.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { supabase } from '../client.ts';
import { getUserScopedDataContext } from '../userDataClient.ts';
import { decodeAccessTokenPayload } from './accessTokenPayload.ts';
import { bindAuthPlatform } from './authPlatform.ts';
import { type AuthSession, authSessionProvider as provider } from './authSessionProvider.ts';
import { handleReauthenticatePasswordUnlocked } from './reauthentication.ts';
import { loadPersistedReauthState, loadPersistedSession, savePersistedSession } from './sessionFiles.ts';
import {
  ensureFreshSession,
  initializeAuthStateSyncListener,
  renewExpiringSession,
  saveSession,
} from './sessionRefresh.ts';
import { startTestBackEnd, testSession } from './testBackEnd.ts';

const U = '11111111-1111-4111-8111-111111111111';
const V = '22222222-2222-4222-8222-222222222222';

const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'session-refresh-'));
const told: unknown[][] = [];
let backEnd: Awaited<ReturnType<typeof startTestBackEnd>>;

beforeAll(async () => {
  backEnd = await startTestBackEnd();
  vi.stubEnv('SUPABASE_URL', backEnd.url);
  vi.stubEnv('SUPABASE_ANON_KEY', 'public');
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  const page = { send: (...message: unknown[]) => told.push(message) };
  bindAuthPlatform({
    secrets: {
      available: () => true,
      // Flipping all bits twice restores the text: `{` is 0x7b, is stored as 0x84 and is read back
      // as 0x7b. The file therefore differs from the plain JSON, which the last test relies on.
      encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0xff),
      decrypt: (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0xff)).toString(),
    },
    windows: { all: () => [{ destroyed: false, page } as unknown as AppWindow] },
  });
  initializeAuthStateSyncListener();
});
afterAll(() => {
  backEnd.close();
  fs.rmSync(userDataFolder, { recursive: true });
});
beforeEach(() => {
  backEnd.calls.length = 0;
  backEnd.rule = async () => null;
  told.length = 0;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/**
 * Makes the session current and writes it to its file. The provider keeps the returned object
 * itself, so a test can still change it or compare it by identity.
 */
const signIn = (userId: string, options = {}) => {
  const session = testSession(userId, options);
  provider.beginSessionIncarnation(session);
  saveSession(session);
  return session;
};
const nameOf = (session: AuthSession | null) => decodeAccessTokenPayload(session?.access_token)?.name ?? null;
/** Returns the account whose tokens the data client would send. */
const clientAccount = async () => (await supabase().auth.getSession()).data.session?.user.id ?? null;

describe('a session that is about to expire', () => {
  // The refresh starts at 60 seconds left: with 61, `isExpiring` is false and the session is
  // returned without a request; with 60 or -10, it is renewed.
  it.each([
    [61, 'first'],
    [60, 'renewed'],
    [-10, 'renewed'],
  ])('with %i seconds left, the %s session is returned', async (expiresIn, name) => {
    vi.useFakeTimers({ toFake: ['Date'] }); // Keeps a slow computer from using up the seconds.
    onTestFinished(() => void vi.useRealTimers());
    signIn(U, { expiresIn });
    const scope = provider.captureAccountScope();
    // The first call stores its refresh before it waits for anything, so the other nine find it
    // for the same scope and share its result.
    const answers = await Promise.all(Array.from({ length: 10 }, () => ensureFreshSession()));
    expect(new Set(answers.map(nameOf))).toEqual(new Set([name]));
    expect(backEnd.calls.filter((call) => call.startsWith('token'))).toHaveLength(name === 'first' ? 0 : 1);
    expect(nameOf(loadPersistedSession())).toBe(name);
    expect(provider.isAccountScopeCurrent(scope)).toBe(true);
  });

  it('is renewed for connections that stay open, but not while it cannot be used', async () => {
    const session = signIn(U, { expiresIn: 30 });
    // With 30 seconds left, a renewal would be due, but `renewExpiringSession` returns before
    // sending anything while the session is marked unavailable. Signing in again below makes it
    // usable.
    provider.markSessionUnavailable(session);
    await renewExpiringSession();
    expect(backEnd.calls).toEqual([]);
    signIn(U, { expiresIn: 30 });
    await renewExpiringSession();
    expect(nameOf(provider.getCurrentSession())).toBe('renewed');
  });

  it('is refreshed early when the server rejects it', async () => {
    signIn(U);
    expect(nameOf(await ensureFreshSession({ force: true }))).toBe('renewed');
  });
});

describe('a session that cannot be refreshed', () => {
  it.each([
    ['its tokens have already been used', -10, 'token', { error_code: 'refresh_token_already_used', msg: 'used' }],
    ['it was ended elsewhere', 30, 'token', { error_code: 'session_not_found', msg: 'gone' }],
  ])('requires a new sign-in when %s', async (_case, expiresIn, refused, body) => {
    signIn(U, { expiresIn });
    backEnd.rule = async (call) => (call === refused ? { status: 403, body } : null);
    expect(await ensureFreshSession()).toBeNull();
    expect(provider.getReauthState()).toEqual({ userId: U, reason: 'session_expired' });
    expect(loadPersistedReauthState()).toEqual({ userId: U, reason: 'session_expired' });
    expect(loadPersistedSession()).toBeNull();
    const notice = { reason: 'session_expired', userId: U, sessionIncarnation: provider.getSessionIncarnation() };
    expect(told).toEqual([['auth:reauth-required', notice]]);
    expect(await getUserScopedDataContext()).toEqual({ error: 'auth_required' });
  });

  it.each([30, -10])(
    'with %i seconds left, the session is kept for a retry while the server is busy',
    async (expiresIn) => {
      signIn(U, { name: 'busy', expiresIn });
      backEnd.rule = async () => ({ status: 429, body: { error_code: 'over_request_rate_limit' } });
      expect(await ensureFreshSession()).toBeNull();
      expect(provider.isCurrentSessionUsable()).toBe(false);
      expect(nameOf(loadPersistedSession())).toBe('busy');
      backEnd.rule = async () => null;
      // The session that had 30 seconds left now has 0, so `renewSession` resets the client first.
      // Otherwise the client could repeat the recent 429 without asking the server.
      vi.setSystemTime(Date.now() + 30_000);
      expect(await getUserScopedDataContext()).toMatchObject({ userId: U });
    },
  );

  it('is refreshed without another request once the server answers', async () => {
    signIn(U, { name: 'asleep', expiresIn: -10 });
    backEnd.rule = async () => ({ status: 429, body: { error_code: 'over_request_rate_limit' } });
    expect(await ensureFreshSession()).toBeNull();
    backEnd.rule = async () => null;
    // The spy is placed after the first failure, so it counts only the retries. The first one
    // throws, which the retry callback has to catch in order to schedule another, and the second
    // reaches the back end.
    const restore = vi.spyOn(Object.getPrototypeOf(supabase().auth), 'setSession');
    restore.mockRejectedValueOnce(new Error('The client throws instead of returning an error.'));
    await vi.waitFor(() => expect(provider.isCurrentSessionUsable()).toBe(true));
    expect(restore).toHaveBeenCalledTimes(2);
  });

  it('ends immediately for a banned account', async () => {
    signIn(U, { expiresIn: 30 });
    const banned = testSession(U, { bannedUntil: '2999-01-01T00:00:00Z' });
    backEnd.rule = async (call) => ({ status: 200, body: call === 'token' ? banned : banned.user });
    expect(await ensureFreshSession()).toBeNull();
    expect([provider.getCurrentSession(), provider.getReauthState(), loadPersistedSession()]).toEqual([
      null,
      null,
      null,
    ]);
    expect(told).toEqual([
      ['auth:cleanup-local', { reason: 'forced-signout' }],
      ['auth:oauth-error', { error: 'account_banned', reauth: false }],
    ]);
  });

  it('ends in all windows when a banned account confirms its password', async () => {
    const ofBanned = testSession(U, { bannedUntil: '2999-01-01T00:00:00Z' });
    const user = { ...ofBanned.user, email: 'user@example.com' };
    // Without an e-mail address, the handler would answer `not_authenticated`. The address also
    // has to match the one in the back end's answer, because `provePassword` compares the accounts
    // before it looks at the ban.
    signIn(U).user.email = user.email;
    backEnd.rule = async (call) => (call === 'password' ? { status: 200, body: { ...ofBanned, user } } : null);
    expect(await handleReauthenticatePasswordUnlocked({ password: 'right' })).toEqual({
      ok: false,
      error: 'account_banned',
    });
    expect([provider.getCurrentSession(), loadPersistedSession()]).toEqual([null, null]);
    expect(told).toEqual([['auth:cleanup-local', { reason: 'forced-signout' }]]);
  });
});

describe('an account change during a refresh', () => {
  // Runs `change` while a refresh waits for the back end. `reached` shows that the request has
  // arrived, and `gate` holds back its answer until the change is done, so the order doesn't
  // depend on timing.
  const during = async (change: () => void) => {
    const reached = Promise.withResolvers<void>();
    const gate = Promise.withResolvers<void>();
    backEnd.rule = async () => {
      reached.resolve();
      await gate.promise;
      return null;
    };
    const refresh = ensureFreshSession();
    await reached.promise;
    change();
    gate.resolve();
    return refresh;
  };

  it('stays signed out', async () => {
    signIn(U, { expiresIn: -10 });
    // The back end still answers with renewed tokens, which the client then holds, so the repair
    // has to sign the client out.
    expect(await during(() => saveSession(null))).toBeNull();
    expect([provider.getCurrentSession(), loadPersistedSession(), await clientAccount()]).toEqual([null, null, null]);
  });

  it('keeps the new account in the data client', async () => {
    signIn(U, { expiresIn: -10 });
    expect(await during(() => signIn(V))).toBeNull();
    expect(await clientAccount()).toBe(V);
    expect(provider.captureAccountScope().userId).toBe(V);
  });

  it('keeps the newer session of the same account', async () => {
    signIn(U, { expiresIn: -10 });
    // Signing in to the same account again keeps the scope current, so the result is the newer
    // session and not null as after an account change.
    expect(nameOf(await during(() => signIn(U, { name: 'newer' })))).toBe('newer');
    expect(nameOf(loadPersistedSession())).toBe('newer');
  });

  it('removes the old account from the client even if restoring the new one fails', async () => {
    signIn(U, { expiresIn: -10 });
    const refresh = during(() => {
      signIn(V);
      // Applies only to later requests, because the refresh is already held by the earlier rule.
      // Both repair attempts for V then fail, and the client is left without a session.
      backEnd.rule = async () => ({ status: 503, body: {} });
    });
    expect(await refresh).toBeNull();
    expect(await clientAccount()).toBeNull();
    expect(provider.isCurrentSessionUsable()).toBe(false);
    backEnd.rule = async () => null;
    // V's session is not about to expire, but it is marked unavailable, so this call still sets it
    // in the client.
    await ensureFreshSession();
    expect(await clientAccount()).toBe(V);
  });
});

it.each([
  ['requires a new sign-in if it has ended', 400, 'refresh_token_not_found', [null, 1]],
  ['continues if only its token had to be refreshed', 200, '', ['renewed', 0]],
])('when the tables reject the access token, the session %s', async (_case, status, code, outcome) => {
  signIn(U, { name: `refused ${status}` });
  backEnd.handle = (_request, response) => void response.writeHead(401).end('{}');
  if (code) backEnd.rule = async () => ({ status, body: { error_code: code } });
  const context = await getUserScopedDataContext();
  if (context.error) throw new Error(context.error);
  // The 401 starts a forced refresh in the background that this query doesn't wait for, hence the
  // polling below.
  await context.client.from('boards').select('id');
  await vi.waitFor(() => expect([nameOf(provider.getCurrentSession()), told.length]).toEqual(outcome));
  expect(backEnd.calls.filter((call) => call.startsWith('token'))).toHaveLength(1);
});

it('saves tokens that the data client refreshed by itself', async () => {
  // 80 seconds are outside the 60-second lead of `ensureFreshSession`, but within the margin in
  // which the client refreshes on its own in `getSession`.
  const held = signIn(U, { expiresIn: 80 });
  await supabase().auth.setSession(held);
  await supabase().auth.getSession();
  // The new tokens are put into the held session object, so code that kept a reference to it sees
  // them too.
  expect(provider.getCurrentSession()).toBe(held);
  expect([nameOf(held), nameOf(loadPersistedSession())]).toEqual(['renewed', 'renewed']);
});

it('does not write tokens to files when encryption is unavailable', async () => {
  const file = path.join(userDataFolder, 'tarvexboard', 'session.enc');
  savePersistedSession(testSession(U));
  expect(fs.statSync(file).mode & 0o777).toBe(0o600);
  expect(fs.readFileSync(file, 'latin1')).not.toContain('refresh_token');
  fs.writeFileSync(file, 'damaged');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(loadPersistedSession()).toBeNull();
  expect(fs.existsSync(file)).toBe(true);

  const unavailable = () => {
    throw new Error('no keyring');
  };
  bindAuthPlatform({
    secrets: { available: () => false, encrypt: unavailable, decrypt: unavailable },
    windows: { all: () => [] },
  });
  // The write is refused, and the remembered user is null after the failed load, so it differs
  // from V and the old file is deleted.
  savePersistedSession(testSession(V, { name: 'secret' }));
  expect(fs.existsSync(file), 'the next start must not open the earlier account').toBe(false);
  fs.writeFileSync(file, 'damaged');
  savePersistedSession(null);
  expect(fs.existsSync(file)).toBe(false);
});
