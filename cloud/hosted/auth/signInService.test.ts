/*
 * Runs the sign-in service as a whole, through its client, its mails and its pages, with one back
 * end for all tests. The clock is shared as well: it stands still until a test moves it forward,
 * and it is never set back. Later tests therefore start at a later time, and each test uses
 * addresses of its own to stay independent of the others. Most expectations compare error codes,
 * because clients depend on them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startForTest, type TestBackEnd } from '../testing.ts';
import { timeCode } from './secondFactors.ts';

let cloud: TestBackEnd;
let clock = Date.now();

beforeAll(async () => {
  // The function reads the variable at each call, so a later change of clock reaches the running
  // back end.
  cloud = await startForTest({ now: () => clock });
});
afterAll(() => cloud.stop());

test('requires a confirmation by mail, and responds the same way if the address has an account', async () => {
  const client = cloud.client();
  // The capitals check that addresses are stored and compared in lower case.
  const first = await client.auth.signUp({ email: 'New@Example.com', password: 'secret-1' });
  expect(first.data).toMatchObject({ session: null, user: { email: 'new@example.com' } });
  expect(first.data.user?.identities).toHaveLength(1);
  // The password is right, so the refusal comes from the missing confirmation alone.
  const early = await client.auth.signInWithPassword({ email: 'new@example.com', password: 'secret-1' });
  expect(early.error?.code).toBe('email_not_confirmed');

  const handedOn = await cloud.follow((await cloud.lastMail('new@example.com')).link);
  expect(handedOn).toMatchObject({ page: '/auth/callback', type: 'signup', token_type: 'bearer' });
  // Opens the same mail a second time. Its token was deleted at first use, so the link now reports
  // otp_expired.
  const used = await cloud.follow((await cloud.lastMail('new@example.com')).link);
  expect(used).toMatchObject({ error: 'access_denied', error_code: 'otp_expired' });

  // Signing up again must not reveal the account: there is no error, and the user looks new, with
  // a different id. The empty identities are the one hint in the response.
  const again = await client.auth.signUp({ email: 'new@example.com', password: 'other-secret' });
  expect(again).toMatchObject({ error: null, data: { session: null, user: { identities: [] } } });
  expect(again.data.user?.id).not.toBe(first.data.user?.id);
  // The first password still works, so the repeated sign-up hasn't replaced it.
  const signedIn = await client.auth.signInWithPassword({ email: 'new@example.com', password: 'secret-1' });
  expect(signedIn.data.user).toMatchObject({ id: first.data.user?.id, app_metadata: { provider: 'email' } });
});

test.each([
  ['first', 0],
  ['second', 1],
])(
  'keeps no password of two different sign-ups with the same address, whichever mail is opened: the %s',
  async (name, index) => {
    // The name is part of the address, so the two cases don't share an account.
    const [email, client] = [`waited-for-${name}@example.com`, cloud.client()];
    const links: string[] = [];
    // Neither sign-up is confirmed before the other. Each link is collected at once, because
    // lastMail returns just the latest mail.
    for (const password of ['of a stranger', 'of the owner']) {
      await client.auth.signUp({ email, password });
      links.push((await cloud.lastMail(email)).link);
    }
    const handedOn = await cloud.follow(links[index] ?? '');
    // Although the mails belong to sign-ups, the link leads to a recovery: its reader owns the
    // address but may not know which password was set.
    expect(handedOn).toMatchObject({ type: 'recovery', token_type: 'bearer' });
    const { access_token = '', refresh_token = '' } = handedOn;
    const owner = cloud.client();
    await owner.auth.setSession({ access_token, refresh_token });
    expect((await owner.auth.updateUser({ password: 'chosen now' })).error).toBeNull();
    const codes = [];
    for (const password of ['of a stranger', 'of the owner', 'chosen now']) {
      codes.push((await client.auth.signInWithPassword({ email, password })).error?.code);
    }
    // In the order of the loop: both earlier passwords fail, and undefined means that the newly
    // chosen one signs in.
    expect(codes).toEqual(['invalid_credentials', 'invalid_credentials', undefined]);
  },
);

// Opening the recovery mail proves who owns the address, but not who chose the password. The old
// one must therefore stop working even before a new one is set.
test('keeps no password of a sign-up that was never confirmed when its address is recovered', async () => {
  const [email, client] = ['recovered-first@example.com', cloud.client()];
  await client.auth.signUp({ email, password: 'of a stranger' });
  await client.auth.resetPasswordForEmail(email);
  expect(await cloud.follow((await cloud.lastMail(email)).link)).toMatchObject({ type: 'recovery' });
  const signedIn = await client.auth.signInWithPassword({ email, password: 'of a stranger' });
  expect(signedIn.error?.code).toBe('invalid_credentials');
});

test('returns the error codes and texts that clients compare', async () => {
  const { client, email } = await cloud.signUp('codes@example.com', 'secret-1');
  // The requests start together while the array is built, and the loop below awaits them in turn.
  // The foreign token has 70 characters, the length of a real one, so it passes the length check
  // and fails at the seal.
  const cases: [string, Promise<{ error: unknown }>, object][] = [
    [
      'wrong password',
      client.auth.signInWithPassword({ email, password: 'nope' }),
      { code: 'invalid_credentials', status: 400, message: 'Invalid login credentials' },
    ],
    [
      'unknown address',
      client.auth.signInWithPassword({ email: 'x@example.com', password: 'nope' }),
      { code: 'invalid_credentials' },
    ],
    [
      'short password',
      client.auth.signUp({ email: 'y@example.com', password: '12345' }),
      { code: 'weak_password', reasons: ['length'] },
    ],
    ['no address', client.auth.signUp({ email: 'nobody', password: '123456' }), { code: 'email_address_invalid' }],
    ['unchanged password', client.auth.updateUser({ password: 'secret-1' }), { code: 'same_password' }],
    [
      'foreign token',
      client.auth.refreshSession({ refresh_token: 'A'.repeat(70) }),
      { code: 'refresh_token_not_found' },
    ],
    [
      'unknown provider',
      fetch(cloud.withPass(`${cloud.address}/auth/v1/authorize?provider=other`)).then(async (r) => ({
        error: await r.json(),
      })),
      { code: 'validation_failed' },
    ],
  ];
  // Compares only the listed fields. The name appears in the message if a case fails.
  for (const [name, result, expected] of cases) expect((await result).error, name).toMatchObject(expected);
});

test('accepts a refresh token once and for a short time after that, and ends the session on later reuse', async () => {
  const { client, email } = await cloud.signUp('turns@example.com');
  const { data } = await client.auth.signInWithPassword({ email, password: 'correct horse' });
  const first = data.session!.refresh_token;
  // Uses a new client each time, like another window, and returns either the new refresh token or
  // the error code, so one comparison covers both outcomes.
  const refresh = async (refresh_token: string) => {
    const answer = await cloud.client().auth.refreshSession({ refresh_token });
    return answer.data.session?.refresh_token ?? answer.error?.code;
  };
  const second = await refresh(first);
  expect(second).not.toBe(first);
  // The first token is one turn behind, so the current token comes back unchanged and no new turn
  // begins.
  expect(await refresh(first), 'the answer may have been lost').toBe(second);
  const third = await refresh(second!);
  // Now two turns behind, but the clock hasn't moved since it was replaced.
  expect(await refresh(first), 'within the grace').toBe(third);
  // One second more than the grace of ten.
  clock += 11_000;
  // This late reuse deletes the session, which is why the newest token fails next, and the access
  // token after it.
  expect(await refresh(first)).toBe('refresh_token_already_used');
  expect(await refresh(third!)).toBe('refresh_token_not_found');
  expect(await cloud.backEnd.verifyToken(data.session!.access_token)).toBeNull();
});

test('renews an expired access token with the refresh token', async () => {
  const { client } = await cloud.signUp('expiry@example.com');
  const held = (await client.auth.getSession()).data.session!;
  // Two hours outlast the access token. The newest refresh token has no age limit of its own, so
  // it still works.
  clock += 2 * 3_600_000;
  expect(await cloud.backEnd.verifyToken(held.access_token)).toBeNull();
  const renewed = await cloud.client().auth.refreshSession({ refresh_token: held.refresh_token });
  expect(await cloud.backEnd.verifyToken(renewed.data.session!.access_token)).toMatchObject({
    email: 'expiry@example.com',
  });
});

// Access to the mailbox alone must not be enough to take over an account with a second factor. The
// recovery link opens a session at aal1, which can't change the password until a code raises it.
test('requires the second factor for password recovery', async () => {
  const { client, email } = await cloud.signUp('factor@example.com');
  const enrolled = await client.auth.mfa.enroll({ factorType: 'totp', friendlyName: 'Phone' });
  const { id: factorId, totp } = enrolled.data as { id: string; totp: { secret: string; qr_code: string } };
  expect(totp.qr_code).toMatch(/^data:image\/svg\+xml;utf-8,<svg /);
  // A wrong code leaves the factor unverified, and the next attempt opens a challenge of its own.
  const wrong = await client.auth.mfa.challengeAndVerify({ factorId, code: '000000' });
  expect(wrong.error?.code).toBe('mfa_verification_failed');
  // Computes the code as an authenticator would, from the secret that enroll returned and the back
  // end's own time.
  const right = await client.auth.mfa.challengeAndVerify({ factorId, code: timeCode(totp.secret, clock) });
  expect(right.error).toBeNull();
  expect((await client.auth.mfa.getAuthenticatorAssuranceLevel()).data).toMatchObject({ currentLevel: 'aal2' });

  await client.auth.resetPasswordForEmail(email, { redirectTo: `${cloud.address}/auth/callback` });
  const handedOn = await cloud.follow((await cloud.lastMail(email)).link);
  expect(handedOn.type).toBe('recovery');
  const recovery = cloud.client();
  await recovery.auth.setSession({ access_token: handedOn.access_token!, refresh_token: handedOn.refresh_token! });
  // The link was valid and the session works, but its level is too low for a new password.
  expect((await recovery.auth.updateUser({ password: 'brand new' })).error?.code).toBe('insufficient_aal');
  // A session at aal1 may list the factors, since the client needs the id to ask for a code.
  const factors = await recovery.auth.mfa.listFactors();
  expect(factors.data?.all).toMatchObject([{ factor_type: 'totp', status: 'verified' }]);
  await recovery.auth.mfa.challengeAndVerify({ factorId, code: timeCode(totp.secret, clock) });
  expect((await recovery.auth.updateUser({ password: 'brand new' })).error).toBeNull();
  // This client had passed the second factor itself, and the new password ends its session all the
  // same.
  expect((await client.auth.getUser()).error, 'the old password’s sessions are over').not.toBeNull();
  expect((await client.auth.signInWithPassword({ email, password: 'brand new' })).error).toBeNull();
});

test('links social sign-ins by address, without keeping a password that somebody else has set', async () => {
  const client = cloud.client();
  // Plays the user at the provider: fetches the sign-in page, takes the state from its form and
  // sends it back with the chosen address. The name contains Korean letters and markup to show
  // that both arrive unchanged.
  const choose = async (email: string, options: { redirectTo?: string } = {}) => {
    const { data } = await client.auth.signInWithOAuth({
      provider: 'google',
      options: { ...options, skipBrowserRedirect: true },
    });
    const page = await (await fetch(cloud.withPass(data.url!))).text();
    const state = /name="state" value="([^"]+)"/.exec(page)![1]!;
    return cloud.follow(`${cloud.address}/auth/v1/callback`, { state, email, name: '김 <b>' });
  };
  // Somebody sets a password for an address without confirming it. The sign-in through the
  // provider must take over the account without that password.
  await client.auth.signUp({ email: 'social@example.com', password: 'planted' });
  // The path is right but the host is foreign, so the tokens go to the cloud's own callback page
  // instead.
  const handedOn = await choose('social@example.com', { redirectTo: 'https://evil.example/auth/callback' });
  expect(handedOn).toMatchObject({ page: '/auth/callback', provider_token: expect.any(String) });
  const { data } = await client.auth.setSession({
    access_token: handedOn.access_token!,
    refresh_token: handedOn.refresh_token!,
  });
  // The list of providers holds google alone, so the unconfirmed sign-up by mail has left no
  // second way in.
  expect(data.user).toMatchObject({
    app_metadata: { provider: 'google', providers: ['google'] },
    user_metadata: { iss: 'https://accounts.google.com', full_name: '김 <b>' },
  });
  const planted = await client.auth.signInWithPassword({ email: 'social@example.com', password: 'planted' });
  expect(planted.error?.code).toBe('invalid_credentials');

  // This account is confirmed, so the social sign-in joins it: the token belongs to the same user
  // id.
  const owner = await cloud.signUp('owner@example.com');
  const linked = await choose('owner@example.com');
  expect(await cloud.backEnd.verifyToken(linked.access_token!)).toMatchObject({ id: owner.userId });
});

test('invalidates tokens after a sign-out, a ban or a deletion', async () => {
  const { client, userId, email } = await cloud.signUp('leaving@example.com');
  // A second session of the same account shows how far each step reaches: the local sign-out ends
  // one session, the ban and the deletion affect the other as well.
  const elsewhere = cloud.client();
  const other = (await elsewhere.auth.signInWithPassword({ email, password: 'correct horse' })).data.session!;
  const own = (await client.auth.getSession()).data.session!;
  await client.auth.signOut({ scope: 'local' });
  expect(await cloud.backEnd.verifyToken(own.access_token)).toBeNull();
  expect(await cloud.backEnd.verifyToken(other.access_token)).toMatchObject({ id: userId });

  // Sets the ban directly in the database, about 17 minutes ahead of the shared clock.
  await cloud.backEnd.database.sql('update auth.users set banned_until = $2 where id = $1', [
    userId,
    new Date(clock + 1e6),
  ]);
  expect(await cloud.backEnd.verifyToken(other.access_token)).toBeNull();
  // The password is right, and the response still carries the user, from which the client can read
  // when the ban ends.
  const banned = await client.auth.signInWithPassword({ email, password: 'correct horse' });
  expect(banned.data.user, 'the record tells the client why').toHaveProperty('banned_until');

  await cloud.backEnd.database.sql('delete from auth.users where id = $1', [userId]);
  expect((await elsewhere.auth.getUser()).error).not.toBeNull();
});

test('shows mails and the social sign-in only to the browser that the program has opened', async () => {
  await cloud.signUp('reader@example.com');
  const outbox = `${cloud.address}/outbox?to=reader@example.com`;
  // No pass, a guessed pass and the provider's page without a pass are refused alike.
  for (const page of [outbox, `${outbox}&pass=guessed`, `${cloud.address}/auth/v1/authorize?provider=google`])
    expect((await fetch(page)).status, page).toBe(403);

  const address = cloud.withPass(outbox);
  const shown = await fetch(address, { headers: { 'accept-language': 'en' } });
  expect(await shown.text()).toContain('/auth/v1/verify?token=');
  // Keeps the name and value, because the attributes after the first semicolon don't belong in a
  // request.
  const cookie = shown.headers.get('set-cookie')?.split(';')[0] ?? '';
  expect((await fetch(address, { headers: { cookie } })).status, 'the same browser loads it again').toBe(200);
  // The pass in the address worked for the first browser. From then on the cookie is needed, so a
  // copied address opens nothing.
  expect((await fetch(address)).status, 'somebody else has read the address').toBe(403);
  // After an hour the cookie is no longer accepted either.
  clock += 3_600_000;
  expect((await fetch(address, { headers: { cookie } })).status).toBe(403);

  // node:http lets the test send a Host header that differs from the address it connects to.
  const { request } = await import('node:http');
  const status = await new Promise((resolve) => {
    request(cloud.withPass(outbox), { headers: { host: 'rebound.example' } }, (answer) =>
      resolve(answer.statusCode),
    ).end();
  });
  // This is what a browser would send if a foreign name resolved to this machine. The pass is
  // valid, so the name alone causes the refusal.
  expect(status, 'a web page cannot lead its own name here').toBe(421);
});

test('blocks passwords and codes after ten wrong attempts, regardless of the client', async () => {
  const { client, email } = await cloud.signUp('guessed@example.com');
  const signIn = async (address: string, password: string) =>
    (await cloud.client().auth.signInWithPassword({ email: address, password })).error?.code;
  // The unknown address is limited in the same way, otherwise the limit would reveal which
  // accounts exist.
  for (const address of [email, 'nobody@example.com']) {
    // Twelve guesses at once, each from a new client. Exactly ten may be compared, so the count
    // has to hold for simultaneous requests too.
    const codes = await Promise.all(Array.from({ length: 12 }, (_, guess) => signIn(address, `guess ${guess}`)));
    expect(
      codes.filter((code) => code === 'invalid_credentials'),
      address,
    ).toHaveLength(10);
    // Even the right password is refused while the limit applies.
    expect(await signIn(address, 'correct horse')).toBe('over_request_rate_limit');
  }
  // After 15 minutes the right password works again.
  clock += 15 * 60_000;
  expect(await signIn(email, 'correct horse')).toBeUndefined();

  const { data } = await client.auth.mfa.enroll({ factorType: 'totp' });
  const factorId = data?.id ?? '';
  const tryCode = async () => (await client.auth.mfa.challengeAndVerify({ factorId, code: 'wrong' })).error?.code;
  // One after another this time: ten wrong codes are compared, and the eleventh is refused before
  // that.
  for (let guess = 0; guess < 10; guess += 1) expect(await tryCode()).toBe('mfa_verification_failed');
  expect(await tryCode()).toBe('over_request_rate_limit');
});

test('requires the second factor for adding another one', async () => {
  const { client, email } = await cloud.signUp('two-factors@example.com');
  // The thief knows the password and enrolls a factor while the account has no verified one, which
  // is allowed at that point.
  const thief = cloud.client();
  await thief.auth.signInWithPassword({ email, password: 'correct horse' });
  const early = await thief.auth.mfa.enroll({ factorType: 'totp', friendlyName: 'Thief' });
  const own = await client.auth.mfa.enroll({ factorType: 'totp', friendlyName: 'Phone' });
  // The check of the type narrows the union, since only a totp factor has a secret here.
  const code = (factor: typeof own) => timeCode(factor.data?.type === 'totp' ? factor.data.totp.secret : '', clock);
  await client.auth.mfa.challengeAndVerify({ factorId: own.data?.id ?? '', code: code(own) });

  // Verifying the owner's factor ended the thief's first session, so another sign-in is needed. It
  // reaches aal1 only.
  await thief.auth.signInWithPassword({ email, password: 'correct horse' });
  const late = await thief.auth.mfa.enroll({ factorType: 'totp', friendlyName: 'Another' });
  expect(late.error?.code).toBe('insufficient_aal');
  // The code is correct for the factor enrolled earlier. verify refuses it all the same, because
  // an unverified factor needs a session at aal2 once another one is verified.
  const verified = await thief.auth.mfa.challengeAndVerify({ factorId: early.data?.id ?? '', code: code(early) });
  expect(verified.error?.code).toBe('insufficient_aal');
});
