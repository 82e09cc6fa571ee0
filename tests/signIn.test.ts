/** Signing in and out, from the channels to the tokens and mails of the local cloud. */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { CloudControl } from '../cloud/contract.ts';
import { timeCode } from '../cloud/hosted/auth/secondFactors.ts';
import { startCloud } from '../cloud/start.ts';
import { startWithHeldRequest } from './support/heldRequest.ts';
import {
  chooseSocialAccount,
  followToProgram,
  newestMail,
  type SignInProcess,
  startSignInProcess,
} from './support/signInProcess.ts';

/**
 * The cloud's folder and every program's user data lie inside this one, so the recursive delete in
 * `afterAll` removes them together.
 */
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sign-in-'));
const PASSWORD = 'correct horse';
let cloud: CloudControl;
let program: SignInProcess;
let runs = 0;
let userData: string;

beforeAll(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // The clock is passed as a function that reads `Date` on each call. When a test fakes `Date`,
  // the cloud moves to the faked time together with the program, so both agree on what has
  // expired.
  cloud = await startCloud({ folder: path.join(folder, 'cloud'), now: () => Date.now() });
  // This must happen before the first `beforeEach`, because the programs started there run in this
  // process and share its environment.
  Object.assign(process.env, cloud.environment, {
    PROJECT_WRITE_LEASE_ENABLED: '1',
    ACCOUNT_SELF_DELETE_SERVER_CUTOVER_ENABLED: '1',
  });
});
afterAll(async () => {
  // The cloud has to stop before its folder is deleted under it.
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  runs += 1;
  // Each test starts with an empty folder of its own. Inside a test, another `startSignInProcess`
  // with the same `userData` plays a restart of the program, while a path with a suffix plays a
  // different computer.
  userData = path.join(folder, `run-${runs}`);
  program = await startSignInProcess(userData);
});
afterEach(async () => {
  // Both resets matter to the next test. A clock left an hour ahead would change what counts as
  // expired there, and a fault without `times` would go on hitting its requests, since the cloud
  // is shared.
  vi.useRealTimers();
  await cloud.clearFaults();
});

/**
 * Reads `runs` when it is called, so the same name gives the same address within a test and a
 * different one in the next. The deletion test relies on this to create an account twice for one
 * address.
 */
const newAddress = (name: string) => `${name}-${runs}@example.com`;

/** Creates a confirmed account that is not signed in anywhere. */
async function createAccount(name: string): Promise<{ email: string; password: string }> {
  const credentials = { email: newAddress(name), password: PASSWORD };
  await program.ask('auth:signup', credentials);
  // Requesting the link is enough to confirm the address. The redirect is not followed and its
  // target is not passed to `openLink`, which is why the account ends up confirmed but the program
  // stays signed out.
  await fetch((await newestMail(cloud, credentials.email)).link, { redirect: 'manual' });
  return credentials;
}

describe('signing up', () => {
  it('signs in with the link from the mail, and again after a restart', async () => {
    const credentials = { email: newAddress('new'), password: PASSWORD };
    const waiting = { ok: true, session: null, needsEmailConfirmation: true };
    // The short password is refused before an account exists, so the same address can still sign
    // up in the next call and gets the ordinary waiting answer.
    expect(await program.ask('auth:signup', { ...credentials, password: 'short' })).toEqual({
      ok: false,
      error: 'password_too_short',
    });
    expect(await program.ask('auth:signup', credentials)).toEqual(waiting);
    expect(await program.ask('auth:signin', credentials)).toEqual({
      ok: false,
      error: 'Email not confirmed',
      code: 'email_not_confirmed',
    });
    expect(await program.ask('auth:resend-confirmation', credentials)).toEqual({ ok: true });

    // `followToProgram` takes the web link from the mail and returns the link that the browser
    // would hand to the program. Nothing is signed in until `openLink` receives it.
    const link = await followToProgram((await newestMail(cloud, credentials.email)).link);
    const told = await program.openLink(link);
    expect(told).toMatchObject({
      ok: true,
      user: { email: credentials.email },
      userChanged: true,
      sessionIncarnation: 1,
    });
    // The answer goes to the window, which must not receive the refresh token. The whole answer is
    // searched as text, so the token would also be found in a nested field.
    expect(JSON.stringify(told)).not.toContain(program.session.getCurrentSession()?.refresh_token);
    expect(await program.openLink(link), 'the same link again').toBeUndefined();

    // The new process shares only the folder with the first one, so the session it restores must
    // come from disk. `restore` has to finish before the session is asked for.
    const next = await startSignInProcess(userData);
    await next.restore();
    const restored = await next.ask('auth:get-session');
    expect(restored).toMatchObject({ user: { email: credentials.email }, sessionIncarnation: 1, reauthRequired: null });
    expect(restored.session).not.toHaveProperty('refresh_token');
  });

  it('ignores the link from the mail when the window has already signed in', async () => {
    const credentials = { email: newAddress('faster'), password: PASSWORD };
    await program.ask('auth:signup', credentials);
    // Following the link already confirms the address on the server, so the password sign-in below
    // succeeds although the program has not opened the link yet. When the link arrives afterwards,
    // it finds a session in place and gives no answer.
    const link = await followToProgram((await newestMail(cloud, credentials.email)).link);
    expect(await program.ask('auth:signin', credentials)).toMatchObject({ ok: true });
    expect(await program.openLink(link)).toBeUndefined();
  });

  it('gives the same response for a known address, and informs only its owner by mail', async () => {
    const known = await createAccount('known');
    // The answer equals the one for an unknown address, field by field, so the window can't tell
    // from it whether an account exists. The difference shows only in the subject of the mail.
    const answer = await program.ask('auth:signup', { email: known.email, password: 'something else' });
    expect(answer).toEqual({ ok: true, session: null, needsEmailConfirmation: true });
    expect((await newestMail(cloud, known.email)).subject).toContain('already have an account');
  });
});

describe('signing in', () => {
  it('accepts one of ten parallel requests, and only from the main window', async () => {
    const account = await createAccount('ten');
    // The ten calls start without waiting for each other, so nine arrive while the first is still
    // changing the session. They are refused rather than queued: 1 success and 9 refusals make up
    // the ten, and the incarnation of 1 shows that only one sign-in took effect.
    const answers = await Promise.all(Array.from({ length: 10 }, () => program.ask('auth:signin', account)));
    expect(answers.filter(({ ok }) => ok)).toHaveLength(1);
    expect(answers.filter((answer) => !answer.ok && answer.error === 'auth_transition_in_progress')).toHaveLength(9);
    expect(program.session.getSessionIncarnation()).toBe(1);

    // The third argument of `ask` names the window that sends the request. The library window
    // can't sign in but may sign out. A sign-in without any payload rejects instead of returning
    // an error answer.
    const elsewhere = { ok: false, error: 'auth_main_window_only' };
    expect(await program.ask('auth:signin', account, 'library')).toEqual(elsewhere);
    await expect(program.ask('auth:signin')).rejects.toThrow();
    expect(await program.ask('auth:signout', undefined, 'library')).toEqual({ ok: true });
  });

  it('deletes the data of the previous account', async () => {
    const [first, second] = [await createAccount('first'), await createAccount('second')];
    await program.ask('auth:signin', first);
    // The row is written straight into the local database, as data that the first account would
    // leave behind. The scope is captured before the switch too, so that it can be shown to be
    // outdated afterwards.
    program.db.run("INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'Secret', 1, 1)");
    const scope = program.session.captureAccountScope();
    const answer = await program.ask('auth:signin', second);
    expect(answer).toMatchObject({ ok: true, userChanged: true, sessionIncarnation: 2 });
    expect(program.session.isAccountScopeCurrent(scope)).toBe(false);
    expect(program.db.query('SELECT id FROM projects')).toEqual([]);
    // The scope is captured again after the switch, so the expected `userId` is that of the second
    // account, not of the one whose data was deleted.
    expect(program.told().at(-1)).toEqual({
      channel: 'auth:cleanup-local',
      payload: { reason: 'user-changed', userId: program.session.captureAccountScope().userId },
    });
    // The second account signed up without a name, so its mail address is shown in place of one.
    expect(await program.ask('auth:get-display-name')).toMatchObject({ ok: true, displayName: second.email });
  });

  it('cancels a request of the previous account instead of retrying it with the new one', async () => {
    const [first, second] = [await createAccount('begins'), await createAccount('follows')];
    await program.ask('auth:signin', first);
    const { getUserScopedDataContext } = await import('../src/main/supabase/userDataClient.ts');
    const context = await getUserScopedDataContext();
    if (context.error) throw new Error(context.error);
    // The fault hits one request only. The first attempt fails, and a second attempt would get
    // through, so the error expected below can't come from the network; it shows that the retry
    // was stopped because the account had changed.
    await cloud.fault({ path: '/rest/v1/profiles', effect: 'refuse', times: 1 });
    // A query of the Supabase client is sent only when its `then` is called. The bare `then()`
    // starts it here without waiting, so that the other account can sign in while it is between
    // attempts.
    const triedAgain = context.client.from('profiles').select('id').then();
    await program.ask('auth:signin', second);
    expect(await triedAgain).toMatchObject({
      data: null,
      error: { message: expect.stringContaining('account_changed') },
    });
  });

  it('refuses a banned account and deletes its session', async () => {
    const banned = await createAccount('banned');
    // The ban is set directly in the database, after the account was confirmed, so the password
    // itself is still right and only the ban can cause the refusal.
    await cloud.sql("update auth.users set banned_until = '2999-01-01' where email = $1", [banned.email]);
    expect(await program.ask('auth:signin', banned)).toEqual({ ok: false, error: 'account_banned' });
    expect(program.session.getCurrentSession()).toBeNull();
    // Checking memory alone would not be enough: a session file left on disk could be restored at
    // the next start.
    expect(fs.readdirSync(path.join(userData, 'tarvexboard'))).not.toContain('session.enc');
  });

  it('releases leases that an earlier run left open on the server', async () => {
    const account = await createAccount('lease');
    await program.ask('auth:signin', account);
    const { runProjectWrite } = await import('../src/main/services/account/accountWriteLeaseExecution.ts');
    // The write finishes, yet its lease remains open on the server. That is the state in which a
    // program that ends here would leave it.
    await runProjectWrite({
      write: () => ({ success: true }),
      expectedAccountScope: program.session.captureAccountScope(),
    });
    // This counts the open leases of all accounts in the shared cloud. A test placed before this
    // one that leaves a lease open would break the expected count of one.
    const openLeases = () => cloud.sql('select 1 from api.write_leases where released_reason is null');
    expect(await openLeases()).toHaveLength(1);

    // Moves the clock ahead by 3,600,000 ms, one hour. Only `Date` is faked, so the real timers
    // behind network calls keep running.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 });
    const next = await startSignInProcess(userData);
    await next.ask('auth:signin', account);
    // The answer to the sign-in does not wait for the release, so the table is polled until no
    // open lease is left.
    await vi.waitFor(async () => expect(await openLeases()).toHaveLength(0), { timeout: 240_000 });
  });
});

describe('links from the browser', () => {
  // Uses the address that the program opened last, so a sign-in must have been started before this
  // is called. The default name is used by a single test, which later finds its profile by that
  // name.
  const choose = async (email: string, name = '김하늘') =>
    chooseSocialAccount(program.opened.at(-1) ?? '', email, name);

  it('refuses a sign-in that was not started on this computer', async () => {
    const stranger = await createAccount('stranger');
    await program.ask('auth:signin', stranger);
    // The tokens come from a live session, so they are valid. The refusal on the other computer
    // therefore depends only on the missing start of a sign-in there.
    const { access_token: token, refresh_token: renewal } = program.session.getCurrentSession() ?? {};
    const foreign = `tarvexboard://auth/callback#access_token=${token}&refresh_token=${renewal}`;
    const other = await startSignInProcess(`${userData}-other`);
    expect(await other.openLink(foreign)).toEqual({
      error: 'oauth_failed',
      message: 'social_signin_not_started',
      reauth: false,
    });
    expect(other.session.getCurrentSession()).toBeNull();
  });

  it.each(['signup', 'magiclink', 'invite', 'recovery'])(
    'asks before it uses a %s link that was not requested on this computer',
    async (type) => {
      const stranger = await createAccount(`stranger-${type}`);
      await program.ask('auth:signin', stranger);
      const { access_token: token, refresh_token: renewal } = program.session.getCurrentSession() ?? {};
      const link = `tarvexboard://auth/callback#access_token=${token}&refresh_token=${renewal}&type=${type}`;
      const other = await startSignInProcess(`${userData}-${type}`);
      // No answer and no session means that the link is waiting for consent. This first opening
      // does not use up the link: the same one succeeds below once `isAgreed` is passed.
      expect(await other.openLink(link)).toBeUndefined();
      expect(other.session.getCurrentSession()).toBeNull();
      expect(await other.openLink(link, { isAgreed: true })).toMatchObject({ ok: true });
    },
  );

  it('accepts a social sign-in that was started here, even after a restart', async () => {
    expect(await program.ask('auth:signin-google')).toEqual({ ok: true, pendingBrowser: true });
    const link = await choose(newAddress('social'));
    // The browser trip was started by the first process and ends in the second. The record of it
    // must therefore survive in the user data folder, or the link would be refused as not started.
    const next = await startSignInProcess(userData);
    expect(await next.openLink(link)).toMatchObject({ ok: true, userChanged: true, reauth: false });
    // The name from the provider is stored after the sign-in has been answered, so it has to be
    // polled.
    await vi.waitFor(
      async () => expect(await next.ask('auth:get-display-name')).toMatchObject({ displayName: '김하늘' }),
      { timeout: 240_000 },
    );

    const { resolveProfileCards } = await import('../src/main/services/project/sharing/profileCards.ts');
    const readPicture = async () => {
      // The fixed id `me` saves looking up the real user id, and the result is read back under the
      // same key. The row is found by display name, so no other profile in the shared cloud may
      // have this name.
      const cards = await cloud.sql<{ userId: string; avatarSourceUrl: string | null }>(
        `select 'me' as "userId", avatar_source_url as "avatarSourceUrl" from profiles where display_name = '김하늘'`,
      );
      return (await resolveProfileCards(cards)).get('me');
    };
    await vi.waitFor(async () => expect(await readPicture()).toMatch(/^data:image\/webp;base64,/), {
      timeout: 240_000,
    });

    // This starts a second trip and then overtakes it with a password sign-in. The link is opened
    // twice to show two separate refusals: first because an account is signed in, and after
    // signing out because the trip no longer exists.
    await next.ask('auth:signin-kakao');
    const account = await createAccount('signed-in');
    await next.ask('auth:signin', account);
    const late = await chooseSocialAccount(next.opened.at(-1) ?? '', newAddress('late'), 'Late');
    expect(await next.openLink(late)).toMatchObject({ message: 'account_switch_requires_signout' });
    await next.ask('auth:signout');
    expect(await next.openLink(late), 'the trip ended with the other sign-in').toMatchObject({
      message: 'social_signin_not_started',
    });
  });

  it('keeps a name that the user has changed', async () => {
    await program.ask('auth:signin-google');
    const email = newAddress('named');
    await program.openLink(await choose(email, 'Provider Name'));
    const nameIs = (displayName: string) =>
      vi.waitFor(async () => expect(await program.ask('auth:get-display-name')).toEqual({ ok: true, displayName }), {
        timeout: 240_000,
      });
    // Waits until the provider's name has arrived. Without this, the rename could come first, and
    // the test would not show a change of an existing name.
    await nameIs('Provider Name');
    await program.ask('auth:update-display-name', { displayName: 'Own Name' });
    await program.ask('auth:signout');
    await program.ask('auth:signin-google');
    await program.openLink(await choose(email, 'Provider Name'));
    await vi.waitFor(
      async () => {
        // Looks at the last rename the server received. If the second sign-in sent the provider's
        // name again, that request would be the last one and its body would differ. The status
        // check makes sure the user's own name was also accepted.
        const renames = await cloud.requests({ path: '/rest/v1/profiles', method: 'PATCH' });
        expect(renames.at(-1)?.body).toEqual({ display_name: 'Own Name' });
        expect(renames.at(-1)?.status).toBe(200);
      },
      { timeout: 240_000 },
    );
    await nameIs('Own Name');
  });

  it('notifies the window when the browser could not be opened', async () => {
    const { bindAuthPlatform, authPlatform } = await import('../src/main/supabase/auth/authPlatform.ts');
    // Replaces only the shell and keeps the rest of the bound platform, so the sign-in runs as
    // usual up to the opening of the browser.
    bindAuthPlatform({
      ...authPlatform(),
      shell: { openExternal: async () => Promise.reject(new Error('no browser')) },
    });
    await program.ask('auth:signin-google');
    // The failure reaches the window as a message of its own and not through the answer to
    // `auth:signin-google`, so the messages are polled.
    await vi.waitFor(
      () =>
        expect(program.told().at(-1)?.payload).toEqual({
          error: 'oauth_failed',
          message: 'external_open_failed',
          reauth: false,
        }),
      { timeout: 240_000 },
    );
  });
});

describe('confirming the identity again', () => {
  const wrong = { ok: false, error: 'invalid_current_password' };
  const prove = (password: string) => program.ask('auth:reauthenticate-password', { password });

  it('pauses after five wrong passwords, not counting network errors', async () => {
    await program.ask('auth:signin', await createAccount('prove'));
    // Six failures are one more than the limit of five. If they counted as wrong passwords, the
    // five attempts after them would already be paused.
    await cloud.fault({ path: '/auth/v1/token', effect: 'status', status: 503, times: 6 });
    for (let attempt = 0; attempt < 6; attempt += 1) {
      expect(await prove(PASSWORD)).toEqual({ ok: false, error: 'reauth_unavailable' });
    }
    for (let attempt = 0; attempt < 5; attempt += 1) expect(await prove('wrong')).toEqual(wrong);
    // The password is right this time, which shows that the pause applies before the password
    // matters.
    const paused = await prove(PASSWORD);
    expect(paused).toMatchObject({ ok: false, error: 'reauth_rate_limited' });
    // 61 seconds is just past the pause of 60. One more wrong password is enough to start the next
    // pause; there are no five new attempts. The faked clock stands still between calls, so
    // `retryAfterSeconds` is exactly 60.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 });
    expect(await prove('wrong')).toEqual(wrong);
    expect(await prove(PASSWORD)).toMatchObject({ error: 'reauth_rate_limited', retryAfterSeconds: 60 });
    vi.setSystemTime(Date.now() + 61_000);
    expect(await prove(PASSWORD)).toEqual({ ok: true });
    expect(await prove('wrong')).toEqual(wrong);
    // Proving the password again is not a new sign-in, so the incarnation stays at 1.
    expect(program.session.getSessionIncarnation()).toBe(1);
  });

  it('is required four minutes after signing in', async () => {
    await program.ask('auth:signin', await createAccount('age'));
    expect(await program.ask('auth:get-reauth-state')).toMatchObject({
      required: false,
      method: 'password',
      providers: [],
    });
    // 242 seconds is four minutes and two seconds, just over the limit. The proof below is made at
    // the faked time, so it counts as fresh and the requirement is lifted.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 242_000 });
    expect(await program.ask('auth:get-reauth-state')).toMatchObject({ required: true });
    await prove(PASSWORD);
    expect(await program.ask('auth:get-reauth-state')).toMatchObject({ required: false });
  });

  it('accepts only the same account from the browser, and returns the token for revoking an Apple sign-in', async () => {
    const email = newAddress('apple');
    await program.ask('auth:signin-apple');
    await program.openLink(await chooseSocialAccount(program.opened.at(-1) ?? '', email, 'Ha-neul'));
    const { peekAppleRevocationGrant } = await import('../src/main/supabase/auth/authCoordinator.ts');
    const revocation = () => peekAppleRevocationGrant(program.session.captureAccountScope());
    // Unlike a sign-in with a password, one through the browser does not count as a fresh proof,
    // so confirmation is required at once. It must use the provider of the account, which is why
    // Google is refused.
    expect(await program.ask('auth:get-reauth-state')).toMatchObject({ required: true, method: 'apple' });
    expect(await program.ask('auth:reauthenticate-oauth', { provider: 'google' })).toMatchObject({
      error: 'invalid_input',
    });

    await program.ask('auth:reauthenticate-oauth', { provider: 'apple' });
    const foreign = await chooseSocialAccount(program.opened.at(-1) ?? '', newAddress('foreign'), 'Foreign');
    // The wrong account ends this trip, leaves no revocation token behind and requires a new
    // `auth:reauthenticate-oauth` before the right account can be tried.
    expect(await program.openLink(foreign)).toEqual({ error: 'reauth_account_mismatch', reauth: true });
    expect(revocation()).toBeNull();

    await program.ask('auth:reauthenticate-oauth', { provider: 'apple' });
    const own = await chooseSocialAccount(program.opened.at(-1) ?? '', email, 'Ha-neul');
    // The user is the same but the session is a new one, so the incarnation rises from 1 to 2.
    // Confirming with a password leaves it unchanged.
    expect(await program.openLink(own)).toMatchObject({
      ok: true,
      reauth: true,
      userChanged: false,
      sessionIncarnation: 2,
    });
    expect(revocation()).toEqual({ token: expect.any(String), tokenTypeHint: 'refresh_token' });
    expect(await program.ask('auth:get-reauth-state')).toMatchObject({ required: false });
  });

  it('does not undo a forced sign-out that happened in the meantime', async () => {
    const email = newAddress('forced');
    await program.ask('auth:signin-google');
    await program.openLink(await chooseSocialAccount(program.opened.at(-1) ?? '', email, 'Forced'));
    await program.ask('auth:reauthenticate-oauth', { provider: 'google' });
    const link = await chooseSocialAccount(program.opened.at(-1) ?? '', email, 'Forced');
    // Holds the request for the user while the link is being opened, which leaves the confirmation
    // half done. The forced sign-out must complete before `clearFaults` lets the request continue;
    // the other way round, nothing would be interrupted.
    const { answer } = await startWithHeldRequest(cloud, { path: '/auth/v1/user' }, () => program.openLink(link));
    expect(await program.ask('auth:force-signout', {})).toEqual({ ok: true, forced: true });
    await cloud.clearFaults();
    expect(await answer).toMatchObject({ message: 'auth_account_changed', reauth: true });
    expect(program.session.getCurrentSession()).toBeNull();
  });
});

describe('passwords', () => {
  const NEW_PASSWORD = 'battery staple';
  const change = (currentPassword: string, newPassword = NEW_PASSWORD) =>
    program.ask('auth:change-password', { currentPassword, newPassword });

  it('can be changed with the current one, with different errors for wrong input and network failures', async () => {
    const account = await createAccount('change');
    await program.ask('auth:signin', account);
    expect(await change('wrong')).toEqual({ ok: false, error: 'invalid_current_password' });
    expect(await change(PASSWORD, 'short')).toEqual({ ok: false, error: 'invalid_input' });
    await cloud.fault({ path: '/auth/v1/token', effect: 'refuse', times: 1 });
    // A lost connection must not look like a wrong password. The fault hits one request, and the
    // next call succeeds with the old password, so the failed attempt changed nothing.
    expect(await change(PASSWORD)).toEqual({ ok: false, error: 'update_failed', code: 'reauth_unavailable' });
    expect(await change(PASSWORD)).toEqual({ ok: true });
    // The change must leave a working session behind, so a request that needs one is made before
    // signing out.
    expect(await program.ask('auth:get-display-name')).toMatchObject({ ok: true });
    await program.ask('auth:signout');
    expect(await program.ask('auth:signin', account)).toMatchObject({ error: 'Invalid login credentials' });
    expect(await program.ask('auth:signin', { ...account, password: NEW_PASSWORD })).toMatchObject({ ok: true });
  });

  it('does not sign an account in again that was signed out during the password check', async () => {
    await program.ask('auth:signin', await createAccount('left'));
    // Here the held request is the check of the current password. A successful check brings new
    // tokens, and storing them after the forced sign-out would sign the account in again.
    const { answer } = await startWithHeldRequest(cloud, { path: '/auth/v1/token' }, () => change(PASSWORD));
    await program.ask('auth:force-signout', {});
    await cloud.clearFaults();
    expect(await answer).toEqual({ ok: false, error: 'auth_account_changed' });
    expect(program.session.getCurrentSession()).toBeNull();
  });

  it('can be reset with a link from the mail and a code of the second factor', async () => {
    const account = await createAccount('forgot');
    await program.ask('auth:signin', account);
    const userId = program.session.captureAccountScope().userId ?? '';
    const mfa = await import('../src/main/supabase/auth/authCoordinator.ts');
    const begun = await mfa.beginAdminMfaEnrollment(userId);
    const secret = 'setup' in begun ? begun.setup.secret : '';
    // Codes depend on the time, so one computed for an hour later is well formed but not valid
    // now. It is used again for the recovery below.
    const wrongCode = timeCode(secret, Date.now() + 3_600_000);
    expect(await mfa.verifyAdminMfaEnrollment(userId, wrongCode)).toEqual({ ok: false, error: 'mfa_code_invalid' });
    expect(await mfa.verifyAdminMfaEnrollment(userId, timeCode(secret, Date.now()))).toEqual({
      ok: true,
      configured: true,
    });
    expect(await mfa.getAdminMfaEnrollmentStatus(userId)).toEqual({ ok: true, configured: true });
    expect(await program.ask('auth:get-display-name'), 'the raised session is held').toMatchObject({ ok: true });

    // Only the form of the address is checked openly. A well-formed address without an account
    // gets the same `ok: true` as a known one, while a network failure is reported as an error.
    expect(await program.ask('auth:request-password-recovery', { email: 'nobody' })).toMatchObject({
      error: 'invalid_email',
    });
    expect(await program.ask('auth:request-password-recovery', { email: 'nobody@example.com' })).toEqual({ ok: true });
    await cloud.fault({ path: '/auth/v1/recover', effect: 'refuse', times: 1 });
    expect(await program.ask('auth:request-password-recovery', account)).toEqual({
      ok: false,
      error: 'auth_unavailable',
    });
    await program.ask('auth:request-password-recovery', { email: account.email });
    const link = await followToProgram((await newestMail(cloud, account.email)).link);
    // The refusal does not use up the link. After signing out, the same link opens the recovery
    // and returns its `recoveryId`.
    expect(await program.openLink(link)).toMatchObject({ error: 'password_recovery_signout_required' });
    await program.ask('auth:signout');
    const { recoveryId } = (await program.openLink(link)) as { recoveryId: string };
    expect(await program.ask('auth:signin', account)).toMatchObject({ error: 'password_recovery_in_progress' });

    // `more` is spread last, so each call can replace the id or the password, or add a code, while
    // the rest stays valid.
    const complete = (more: object) =>
      program.ask('auth:complete-password-recovery', { recoveryId, newPassword: NEW_PASSWORD, ...more });
    const refused = (error: string) => ({ ok: false, error });
    // None of these refusals ends the recovery: the same `recoveryId` is used for all attempts up
    // to the successful one. An unknown id is refused without disturbing the open recovery.
    expect(await complete({ newPassword: 'short' })).toEqual(refused('invalid_password'));
    expect(await complete({ recoveryId: 'other' })).toEqual(refused('password_recovery_session_required'));
    expect(await complete({})).toEqual(refused('password_recovery_mfa_required'));
    expect(await complete({ mfaCode: '12345' })).toEqual(refused('password_recovery_mfa_code_invalid'));
    expect(await complete({ mfaCode: wrongCode })).toEqual(refused('password_recovery_mfa_code_invalid'));
    // Computed just before use, because a code is valid only for a short time. It serves two
    // calls, so a refusal for reusing the old password must not use up the code.
    const mfaCode = timeCode(secret, Date.now());
    expect(await complete({ mfaCode, newPassword: PASSWORD })).toEqual(refused('password_recovery_same_password'));
    expect(await complete({ mfaCode })).toEqual({ ok: true });
    // Setting the new password does not leave the user signed in; the next sign-in has to use it.
    expect(program.session.getCurrentSession()).toBeNull();
    expect(await program.ask('auth:signin', { ...account, password: NEW_PASSWORD })).toMatchObject({ ok: true });
  });

  it("can't be reset after the link has expired, and canceling then ends the recovery", async () => {
    const account = await createAccount('late');
    await program.ask('auth:request-password-recovery', account);
    const opened = await program.openLink(await followToProgram((await newestMail(cloud, account.email)).link));
    const { recoveryId } = opened as { recoveryId: string };
    // 16 minutes later the recovery has expired, but it still blocks signing in. Only canceling
    // releases it, and canceling twice gives the same answer, so the window may repeat the call.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 16 * 60_000 });
    expect(await program.ask('auth:signin', account)).toMatchObject({ error: 'password_recovery_in_progress' });
    const ended = { ok: true, recoveryEnded: true };
    expect(await program.ask('auth:cancel-password-recovery', { recoveryId })).toEqual(ended);
    expect(await program.ask('auth:cancel-password-recovery', { recoveryId })).toEqual(ended);
    expect(await program.ask('auth:signin', account)).toMatchObject({ ok: true });
  });
});

describe('signing out and deleting the account', () => {
  // Looks only at the encrypted files, so other files in the folder don't affect the checks.
  const savedFiles = () => fs.readdirSync(path.join(userData, 'tarvexboard')).filter((name) => name.endsWith('.enc'));

  it.each([
    ['without a network', { effect: 'refuse' }],
    ['from a server that does not answer', { effect: 'delay', ms: 240_000 }],
  ] as const)('signs out %s, and reports that the server was not informed', async (_case, fault) => {
    await program.ask('auth:signin', await createAccount('out'));
    expect(savedFiles()).toEqual(['session.enc']);
    await cloud.fault({ path: '/auth/v1/logout', times: 1, ...fault });
    expect(await program.ask('auth:signout')).toEqual({ ok: false, error: expect.any(String) });
    // Everything local is cleared although the server was not reached: the window is told, the
    // file is gone, and both the program and the Supabase client have no session. The `ok: false`
    // above reports only the server's part.
    expect(program.told().at(-1)).toEqual({ channel: 'auth:cleanup-local', payload: { reason: 'signout' } });
    expect(savedFiles()).toEqual([]);
    expect(await program.ask('auth:get-session')).toMatchObject({ session: null, reauthRequired: null });
    const { supabase } = await import('../src/main/supabase/client.ts');
    expect((await supabase().auth.getSession()).data.session).toBeNull();
  });

  it.each([
    ['another user', { expectedUserId: 'somebody' }, 'auth_account_changed'],
    ['an earlier sign-in', { expectedSessionIncarnation: 1 }, 'auth_session_changed'],
  ])('refuses a forced sign-out that is meant for %s', async (_case, account, error) => {
    const credentials = await createAccount('meant');
    await program.ask('auth:signin', credentials);
    // The second sign-in raises the incarnation to 2, so a request that expects 1 refers to a
    // session that has been replaced, even though the user is the same.
    await program.ask('auth:signin', credentials);
    expect(await program.ask('auth:force-signout', account)).toEqual({ ok: false, error });
    expect(program.session.isCurrentSessionUsable()).toBe(true);
  });

  it('keeps the session for the next start when the program starts offline', async () => {
    const account = await createAccount('offline');
    await program.ask('auth:signin', account);
    // Without `times`, this fault lasts until `clearFaults`, so retries fail as well and the
    // restore has to give up by itself.
    await cloud.fault({ path: '/auth/v1/', effect: 'refuse' });
    const offline = await startSignInProcess(userData);
    const started = Date.now();
    expect(await offline.restore()).toBeNull();
    // Without a limit, the client would retry for half a minute.
    expect(Date.now() - started).toBeLessThan(20_000);
    // The window learns that a restore failed, rather than that nobody was signed in. The saved
    // session must stay on disk, since the third process restores it from the same folder.
    expect(await offline.ask('auth:get-session')).toMatchObject({
      reauthRequired: { reason: 'session_restore_failed' },
    });
    await cloud.clearFaults();
    const online = await startSignInProcess(userData);
    expect(await online.restore()).toMatchObject({ user: { email: account.email } });
  });

  it('deletes the account once, even if the response is lost', async () => {
    const account = await createAccount('delete');
    await program.ask('auth:signin', account);
    const { runProjectWrite } = await import('../src/main/services/account/accountWriteLeaseExecution.ts');
    // Gives the account an open write lease, so the deletion is tested with one still held.
    await runProjectWrite({
      write: () => ({ success: true }),
      expectedAccountScope: program.session.captureAccountScope(),
    });
    // One key for all attempts lets the server recognize a repeated request. The confirmation is
    // compared exactly, so the lower-case text is refused before anything is deleted.
    const request = { confirmation: 'DELETE MY ACCOUNT', idempotencyKey: randomUUID() };
    expect(
      await program.ask('auth:request-self-delete', { ...request, confirmation: 'delete my account' }),
    ).toMatchObject({ code: 'account_self_delete_request_invalid', status: 400 });
    // The server carries out the request but its answer is lost. The program can't know the
    // outcome, so it keeps the session and asks for a retry with the same key; `replayed: true`
    // then shows that the deletion had already been accepted.
    await cloud.fault({ path: '/api/account/self-delete', effect: 'drop-answer', times: 1 });
    expect(await program.ask('auth:request-self-delete', request)).toEqual({
      ok: false,
      code: 'account_self_delete_request_uncertain',
      status: null,
      mutationUncertain: true,
      retryWithSameIdempotencyKey: true,
    });
    expect(program.session.isCurrentSessionUsable()).toBe(true);
    expect(await program.ask('auth:request-self-delete', request)).toEqual({
      ok: true,
      requestId: request.idempotencyKey,
      status: 'accepted',
      replayed: true,
      reconcileRequired: false,
    });
    expect(program.told().at(-1)?.payload).toEqual({ reason: 'account-deleted' });
    expect(await program.ask('auth:get-session')).toMatchObject({ session: null });
    expect(savedFiles()).toEqual([]);
    expect(await program.ask('auth:signin', account)).toMatchObject({ error: 'Invalid login credentials' });
    // Uses the same name in the same test, so the address and password are the same as before. The
    // deletion must have freed the address for a new account.
    await createAccount('delete');
    expect(await program.ask('auth:signin', account), 'a new account of that address').toMatchObject({ ok: true });
  });
});
