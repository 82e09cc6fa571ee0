/*
 * Signs out user U while the back end holds back the token refresh, then signs in V before the
 * held request is released. It checks that the sign-out gives up at its time limit, and that its
 * late completion doesn't leave the client without V's session.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { supabase } from '../client.ts';
import { authSessionProvider as provider } from './authSessionProvider.ts';
import { restoreSessionToClient } from './sessionRefresh.ts';
import { handleSignoutUnlocked } from './signOut.ts';
import { startTestBackEnd, testSession } from './testBackEnd.ts';

vi.mock('./accountLocalRows.ts', () => ({
  clearAccountSQLite: () => {},
  removeRowsOfDeletedAccount: () => {},
}));

const U = '11111111-1111-4111-8111-111111111111';
const V = '22222222-2222-4222-8222-222222222222';
const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'sign-out-'));
const backEnd = await startTestBackEnd();
afterAll(() => {
  backEnd.close();
  fs.rmSync(userDataFolder, { recursive: true });
});

it('does not wait for a server that does not respond, and keeps the next account signed in', async () => {
  vi.stubEnv('SUPABASE_URL', backEnd.url);
  vi.stubEnv('SUPABASE_ANON_KEY', 'public');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  // The client refreshes a session that is about to expire before it signs out.
  const expiring = testSession(U, { expiresIn: 30 });
  await restoreSessionToClient(expiring);
  provider.beginSessionIncarnation(expiring);
  // `gate` holds the refresh open, and `reached` reports that the request has arrived.
  const gate = Promise.withResolvers<null>();
  const reached = Promise.withResolvers<void>();
  backEnd.rule = (call) => {
    if (call !== 'token') return Promise.resolve(null);
    reached.resolve();
    return gate.promise;
  };

  // The timers must be faked before the sign-out starts, so that its deadline runs on the fake
  // clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const signedOut = handleSignoutUnlocked();
  await reached.promise;
  // Matches `SIGN_OUT_LIMIT_MS`, so the deadline passes without a real wait.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(await signedOut).toEqual({ ok: false, error: 'signout_timeout' });
  vi.useRealTimers();

  provider.beginSessionIncarnation(testSession(V, { name: 'next' }));
  gate.resolve(null);
  const clientAccount = async () => (await supabase().auth.getSession()).data.session?.user.id;
  // The session is set again in the background after the sign-out has answered, so the client has
  // to be polled.
  await vi.waitFor(async () => expect(await clientAccount()).toBe(V));
  provider.clearCurrentSession();
});
