/*
 * Checks the path of a link from its text to the message that the page receives. The first two
 * tables test the parsers alone. The other tests build a manager with a fake application, window
 * and sign-in service, hand it links and compare what was sent to the page. Links that arrive
 * through `emit` or the command line wait until `flushPendingDeepLinks`, while `handleDeepLink`
 * works at once and can be awaited.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Application } from '../../desktop/contract.ts';
import { createFakeWindow } from '../services/window/fakeWindow.ts';
import { type ConsumedTokens, createDeepLinkManager } from './deepLinkManager.ts';
import { parseLinkInviteDeepLink, parseOAuthDeepLink } from './deepLinks.ts';

const TOKENS = 'access_token=a&refresh_token=r';
const PAIR = { access_token: 'a', refresh_token: 'r' };
/**
 * Has exactly the 43 characters that the invite pattern demands, so one more "A" makes it invalid.
 */
const INVITE = 'A'.repeat(43);

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue(undefined);
});
afterEach(() => vi.restoreAllMocks());

// The fragment wins as soon as it holds an access token, an error or an error code. In the third
// case it holds just a type, so the tokens come from the query while "recovery" is kept. A
// provider token is read from the fragment alone, so the one in the query disappears.
test.each([
  ['fragment', `tarvexboard://auth/callback#${TOKENS}&type=signup`, { ...PAIR, type: 'signup' }],
  ['query', `tarvexboard://auth/callback?${TOKENS}&type=signup`, { ...PAIR, type: 'signup' }],
  [
    'type in the fragment, tokens in the query',
    `tarvexboard://auth/?${TOKENS}#type=recovery`,
    { ...PAIR, type: 'recovery' },
  ],
  [
    'an error in the fragment hides the query',
    `tarvexboard://auth/?${TOKENS}#error=no`,
    { error: 'no', error_code: null, type: null },
  ],
  ['only one of the two tokens', 'tarvexboard://auth/#access_token=a', null],
  ['a provider token only in the query', `tarvexboard://auth/?${TOKENS}&provider_token=p`, { ...PAIR, type: null }],
  ['another host', `tarvexboard://other/#${TOKENS}`, null],
  ['no address', 'x', null],
])('sign-in callback: %s', (_case, link, expected) => {
  expect(parseOAuthDeepLink(link)).toEqual(expected);
});

// An invite link must match exactly: a trailing slash, a 44th character, a query or a user name
// makes it invalid.
test.each([
  [`tarvexboard://invite/${INVITE}`, true],
  [`tarvexboard://invite/${INVITE}/`, false],
  [`tarvexboard://invite/${INVITE}A`, false],
  [`tarvexboard://invite/${INVITE}?a=1`, false],
  [`tarvexboard://user@invite/${INVITE}`, false],
])('invite link %s', (link, valid) => {
  expect(parseLinkInviteDeepLink(link)).toEqual(valid ? { token: INVITE } : null);
});

function setUp(
  consume: () => Promise<ConsumedTokens>,
  facts: Partial<Application> = {},
  devProfileSuffix?: string,
  pending: 'sign-in' | 'confirmation' | null = null,
) {
  const { window, sent } = createFakeWindow();
  const listeners = new Map<string, (...args: never[]) => void>();
  const application = {
    argv: [],
    ...facts,
    // Keeps one listener per event name, which `emit` calls later as the system would.
    on: (event: string, listener: never) => listeners.set(event, listener),
  } as unknown as Application;
  const consumeOAuthTokens = vi.fn(consume);
  // Index 0 is the cancel button, so by default the user declines.
  const message = vi.fn(async () => 0);
  const manager = createDeepLinkManager({
    application,
    dialogs: { message },
    auth: { consumeOAuthTokens, pendingBrowserSignIn: () => pending },
    linkInvites: { setPendingToken: () => true },
    getMainWindow: () => window,
    devProfileSuffix,
  });
  manager.registerEarlyHandlers();
  return {
    manager,
    sent,
    consumeOAuthTokens,
    message,
    emit: (event: string, argument: unknown) => listeners.get(event)?.(argument as never),
  };
}

// Both links arrive before the flush and must wait. The flush doesn't await its work, hence the
// `waitFor`. The invite is reported at once, the sign-in after its tokens are consumed.
test('delivers waiting links in the order of arrival, the link from the command line last', async () => {
  const { manager, sent, emit } = setUp(async () => ({ ok: true, passwordRecovery: true, recoveryId: 'x' }));
  emit('second-instance', ['app', `tarvexboard://invite/${INVITE}`]);
  manager.handleInitialArgv([`tarvexboard://auth/#${TOKENS}`]);
  expect(manager.hasPendingDeepLinks()).toBe(true);
  expect(sent).toEqual([]);
  manager.flushPendingDeepLinks();
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent.map(({ channel }) => channel)).toEqual(['link-invite:opened', 'auth:oauth-complete']);
});

// A development run without a suffix still passes an argument, which names the primary profile.
// Outside development a suffix has no effect.
test.each([
  [true, undefined, ['--tarvexbrd-dev-profile=__tarvexbrd_primary__']],
  [true, 'second', ['--tarvexbrd-dev-profile=second']],
  [false, 'second', []],
])(
  'passes the profile of this run to links (development: %s, profile: %s)',
  async (developmentLaunch, profile, args) => {
    const registerProtocol = vi.fn(async () => true);
    const { manager } = setUp(async () => ({ ok: false }), { developmentLaunch, registerProtocol }, profile);
    await manager.registerProtocolClient();
    expect(registerProtocol).toHaveBeenCalledExactlyOnceWith('tarvexboard', args);
  },
);

test('handles a callback once, but accepts it again after a refusal that did not use up the token', async () => {
  const spent = setUp(async () => ({ ok: false, error: 'account_banned' }));
  // The second call starts while the first still waits for the service. It is ignored because the
  // token is claimed before that wait.
  await Promise.all([1, 2].map(() => spent.manager.handleDeepLink(`tarvexboard://auth/#${TOKENS}`)));
  expect(spent.consumeOAuthTokens).toHaveBeenCalledTimes(1);
  expect(spent.sent.at(-1)?.payload).toEqual({ error: 'account_banned', reauth: false });

  const refused = setUp(async () => ({ ok: false, error: 'account_switch_requires_signout' }));
  // Here the calls run one after the other, since the claim is released when the refusal arrives.
  // The page has no text for this code, so it gets `oauth_failed` with the code as message.
  for (const _ of [1, 2]) await refused.manager.handleDeepLink(`tarvexboard://auth/#${TOKENS}`);
  expect(refused.consumeOAuthTokens).toHaveBeenCalledTimes(2);
  expect(refused.sent.at(-1)?.payload).toEqual({
    error: 'oauth_failed',
    message: 'account_switch_requires_signout',
    reauth: false,
  });
});

test('uses the link of an unexpected account only if the user agrees', async () => {
  const unexpected = { ok: false, error: 'signin_link_unexpected', unexpectedEmail: 'evil@example.com' } as const;
  const { manager, sent, message, consumeOAuthTokens } = setUp(async () => unexpected);
  const open = () => manager.handleDeepLink(`tarvexboard://auth/#${TOKENS}&type=signup`);
  await open();
  expect(message).toHaveBeenCalledWith(
    expect.objectContaining({ message: expect.stringContaining('evil@example.com'), defaultId: 0, cancelId: 0 }),
  );
  expect([consumeOAuthTokens.mock.calls.length, sent]).toEqual([1, []]);

  // Now the user agrees. Opening the same link again works because declining released the claim.
  // The service is then asked twice: the first answer names the account, the second call carries
  // the confirmed address.
  message.mockResolvedValue(1);
  consumeOAuthTokens
    .mockResolvedValueOnce(unexpected)
    .mockResolvedValueOnce({ ok: true, passwordRecovery: true, recoveryId: 'x' });
  await open();
  expect(consumeOAuthTokens).toHaveBeenLastCalledWith(expect.objectContaining({ confirmedEmail: 'evil@example.com' }));
  expect(sent.map(({ channel }) => channel)).toEqual(['auth:oauth-complete']);
});

// An expired email link is reported even if no sign-in is pending; other errors are then dropped,
// so `undefined` means that nothing was sent. The error code is preferred to the error, as with
// `user_banned`, and an unknown text such as "Call us" becomes an empty message.
test.each([
  [null, 'error=access_denied&error_code=otp_expired', { error: 'auth_email_link_invalid_or_expired', reauth: false }],
  [
    'confirmation',
    'error=access_denied&error_code=otp_expired',
    { error: 'auth_email_link_invalid_or_expired', reauth: false },
  ],
  [null, 'error=access_denied&error_description=Call+us', undefined],
  [
    'sign-in',
    'error=access_denied&error_description=Call+us',
    { error: 'oauth_provider_error', message: 'access_denied', reauth: false },
  ],
  [
    'sign-in',
    'error=access_denied&error_code=user_banned',
    { error: 'oauth_provider_error', message: 'user_banned', reauth: false },
  ],
  ['confirmation', 'error=Call+us', { error: 'oauth_provider_error', message: '', reauth: true }],
] as const)('shows no text of an error link (pending: %s, %s)', async (pending, fields, expected) => {
  const { manager, sent } = setUp(async () => ({ ok: false }), {}, undefined, pending);
  await manager.handleDeepLink(`tarvexboard://auth/#${fields}`);
  expect(sent[0]?.payload).toEqual(expected);
});
