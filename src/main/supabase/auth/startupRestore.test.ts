/*
 * Runs the session restore at program start against a local HTTP server and real files in a
 * temporary folder. Each test saves a session or reauth state, sets `backEnd.rule` to choose the
 * server's answers, calls `initAuth`, and then checks the readiness, the saved files and the
 * provider's reauth state. `startProcess` has to come first, because it gives the test its own
 * copies of the modules and binds them to the folder. The folder outlives a second `startProcess`
 * in the same test, which is how a restart is simulated.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { decodeAccessTokenPayload } from './accessTokenPayload.ts';
import type { ReauthState } from './authSessionProvider.ts';
import { startTestBackEnd, testSession } from './testBackEnd.ts';

const U = '11111111-1111-4111-8111-111111111111';

let backEnd: Awaited<ReturnType<typeof startTestBackEnd>>;
let userDataFolder: string;

beforeEach(async () => {
  userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'startup-restore-'));
  backEnd = await startTestBackEnd();
  vi.stubEnv('SUPABASE_URL', backEnd.url);
  vi.stubEnv('SUPABASE_ANON_KEY', 'public');
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
// `close` also cuts open connections, so the case in which the server never answers leaves no
// request hanging.
afterEach(() => {
  backEnd.close();
  fs.rmSync(userDataFolder, { recursive: true });
});

/** Loads the modules again, as in a new process. */
async function startProcess() {
  // Module state such as the current session lives in the module cache. After the reset, the
  // dynamic imports below evaluate the modules again, while the files on disk stay.
  vi.resetModules();
  (await import('../../utils/appPaths.ts')).bindAppPaths({
    userDataFolder,

    packaged: false,
    platform: 'linux',
  });
  // The bindings belong to the instances just loaded, so they are repeated for each process.
  // Encryption only converts text to bytes and back, which makes the tests independent of the
  // system's key store.
  (await import('./authPlatform.ts')).bindAuthPlatform({
    secrets: {
      available: () => true,
      encrypt: (text) => Buffer.from(text, 'utf8'),
      decrypt: (bytes) => Buffer.from(bytes).toString('utf8'),
    },
    windows: { all: () => [] },
  });
  return { ...(await import('./startupRestore.ts')), ...(await import('./sessionFiles.ts')) };
}

/**
 * Sorted, because the order of `readdirSync` isn't guaranteed and the tests compare whole lists.
 */
const savedFiles = () => fs.readdirSync(path.join(userDataFolder, 'tarvexboard')).sort();
/**
 * Builds a rule that gives the same refusal to every call. The error code matters as well as the
 * status: `refuse(503)` sends "down", which counts as temporary, while `refuse(400,
 * 'refresh_token_already_used')` ends the session.
 */
const refuse =
  (status: number, error_code = 'down') =>
  async () => ({ status, body: { error_code, msg: error_code } });

interface Start {
  session?: ReturnType<typeof testSession>;
  reauth?: ReauthState;
  rule?: typeof backEnd.rule;
}
/**
 * The expected state after the start. `accountUserId` can be set although `uiState` is "login",
 * because the reauth state still knows the account. Without a `reason`, no reauth state is
 * expected.
 */
interface Outcome {
  uiState: 'authenticated' | 'login';
  accountUserId: string | null;
  files: string[];
  reason?: string;
}

// A temporary failure keeps session.enc for the next attempt. A session that the server has ended
// is replaced by reauth-state.enc, and a banned account leaves neither a file nor an account id.
it.each<[string, Start, Outcome]>([
  ['nothing', {}, { uiState: 'login', accountUserId: null, files: [] }],
  [
    'a valid session',
    { session: testSession(U) },
    { uiState: 'authenticated', accountUserId: U, files: ['session.enc'] },
  ],
  [
    'an expired session',
    { session: testSession(U, { expiresIn: -10 }) },
    { uiState: 'authenticated', accountUserId: U, files: ['session.enc'] },
  ],
  [
    'a session without its refresh token',
    { session: { ...testSession(U), refresh_token: '' } },
    { uiState: 'login', accountUserId: U, files: ['session.enc'], reason: 'session_restore_failed' },
  ],
  [
    'a server that is down',
    { session: testSession(U), rule: refuse(503) },
    { uiState: 'login', accountUserId: U, files: ['session.enc'], reason: 'session_restore_failed' },
  ],
  [
    'a server that never answers',
    { session: testSession(U), rule: () => new Promise(() => {}) },
    { uiState: 'login', accountUserId: U, files: ['session.enc'], reason: 'session_restore_failed' },
  ],
  [
    'a session that was ended',
    { session: testSession(U, { expiresIn: -10 }), rule: refuse(400, 'refresh_token_already_used') },
    { uiState: 'login', accountUserId: U, files: ['reauth-state.enc'], reason: 'session_expired' },
  ],
  [
    'an account that was deleted on another computer',
    { session: testSession(U), rule: refuse(403, 'user_not_found') },
    { uiState: 'login', accountUserId: U, files: ['reauth-state.enc'], reason: 'session_expired' },
  ],
  [
    'a banned account',
    {
      session: testSession(U),
      // The saved session has no ban, so the program can learn of it only from the user in this
      // answer.
      rule: async () => ({ status: 200, body: testSession(U, { bannedUntil: '2999-01-01' }).user }),
    },
    { uiState: 'login', accountUserId: null, files: [] },
  ],
  [
    'a stored reauth state',
    { session: testSession(U), reauth: { userId: U, reason: 'session_expired' } },
    { uiState: 'login', accountUserId: U, files: ['reauth-state.enc'], reason: 'session_expired' },
  ],
])('starting with %s', async (_case, { session, reauth, rule }, { files, reason, ...readiness }) => {
  const program = await startProcess();
  // `readdirSync` throws if the folder is missing, and the case "nothing" saves no file that could
  // create it. It has to precede the saves, because `mkdirSync` fails on an existing folder.
  fs.mkdirSync(path.join(userDataFolder, 'tarvexboard'));
  if (session) program.savePersistedSession(session);
  if (reauth) program.savePersistedReauthState(reauth);
  if (rule) backEnd.rule = rule;
  const followSignIn = vi.fn();

  // A server that never answers ends only by the deadline, so these cases get a short one. The
  // others get a minute, so that a slow computer doesn't turn them into timeouts.
  const timeoutMs = reason === 'session_restore_failed' ? 2_000 : 60_000;
  await program.initAuth({ followSignIn, timeoutMs });

  const signedIn = readiness.uiState === 'authenticated';
  expect(program.captureStartupAuthReadiness()).toEqual({ ...readiness, sessionIncarnation: signedIn ? 1 : 0 });
  expect(followSignIn).toHaveBeenCalledTimes(signedIn ? 1 : 0);
  expect(savedFiles()).toEqual(files);
  // Has to be imported after `startProcess`: a static import at the top would yield a different
  // instance from the one that `initAuth` changed.
  const { authSessionProvider: provider } = await import('./authSessionProvider.ts');
  expect(provider.getReauthState()?.reason).toBe(reason);
});

it('refreshes an expired token although the clock of this computer is slow', async () => {
  const program = await startProcess();
  program.savePersistedSession(testSession(U));
  // The token is valid for one hour by the local clock, but the server is two hours ahead, so for
  // the server it expired an hour ago.
  backEnd.clockAheadMs = 2 * 3_600_000;
  // Only the user request is refused. Null selects the default answer, so the token request
  // succeeds with renewed tokens.
  backEnd.rule = async (call) => (call === 'user' ? { status: 403, body: { error_code: 'bad_jwt' } } : null);
  expect(await program.initAuth({ followSignIn: () => {} })).toMatchObject({ user: { id: U } });
});

it('signs in when the server refreshes the tokens only after the start has continued', async () => {
  const program = await startProcess();
  program.savePersistedSession(testSession(U, { expiresIn: -10 }));
  const gate = Promise.withResolvers<null>();
  // Holds back every answer until the gate opens, so the deadline of 20 ms passes while the
  // refresh is still pending.
  backEnd.rule = () => gate.promise;
  expect(await program.initAuth({ followSignIn: () => {}, timeoutMs: 20 })).toBeNull();
  gate.resolve(null);
  // The name in the saved token shows which tokens are on disk: "first" before the refresh,
  // "renewed" after it.
  const nameOfSaved = () => decodeAccessTokenPayload(program.loadPersistedSession()?.access_token)?.name;
  await vi.waitFor(() => expect(nameOfSaved()).toBe('renewed'));
  const ready = { uiState: 'authenticated', accountUserId: U, sessionIncarnation: 1 };
  await vi.waitFor(() => expect(program.captureStartupAuthReadiness()).toEqual(ready));

  // The second process has only the saved file to start from, so this fails if the renewed tokens
  // weren't saved in a usable form.
  const next = await startProcess();
  expect(await next.initAuth({ followSignIn: () => {} })).toMatchObject({ user: { id: U } });
});

it('signs in automatically when a server that was down at start is available again', async () => {
  const program = await startProcess();
  program.savePersistedSession(testSession(U));
  const answer = backEnd.rule;
  backEnd.rule = refuse(503);
  // The short pause lets the next attempt happen within the time that `waitFor` allows. The
  // default pause is 5 seconds.
  expect(await program.initAuth({ followSignIn: () => {}, retryMs: 20 })).toBeNull();
  backEnd.rule = answer;
  const ready = { uiState: 'authenticated', accountUserId: U, sessionIncarnation: 1 };
  await vi.waitFor(() => expect(program.captureStartupAuthReadiness()).toEqual(ready));
});

it('stops waiting for the server when it has ended the session', async () => {
  const program = await startProcess();
  program.savePersistedSession(testSession(U));
  backEnd.rule = refuse(503);
  expect(await program.initAuth({ followSignIn: () => {}, retryMs: 20 })).toBeNull();
  backEnd.rule = refuse(403, 'session_not_found');
  // The first refusal left session.enc in place, so this list shows that a later attempt received
  // the final refusal and replaced the file.
  await vi.waitFor(() => expect(savedFiles()).toEqual(['reauth-state.enc']));
  const { authSessionProvider: provider } = await import('./authSessionProvider.ts');
  expect(provider.getReauthState()).toEqual({ userId: U, reason: 'session_expired' });
});
