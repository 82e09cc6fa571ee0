/*
 * Checks how recent a sign-in must be to count as a confirmation, and which method an account has
 * to confirm with. The first table builds tokens around a fixed time, the second builds users from
 * their linked providers.
 */
import type { User } from '@supabase/supabase-js';
import { expect, it } from 'vitest';
import { isRecentAuthFreshEnough, linkedSocialProviders, reauthMethodOf } from './reauthRules.ts';

/**
 * In seconds, like the timestamps in the token. The function takes milliseconds, hence the `*
 * 1000` below.
 */
const NOW = 1_800_000_000;
const tokenOf = (claims: object) => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`;
/**
 * A negative number lies in the future: -30 gives `NOW + 30`.
 */
const signedIn = (method: string, secondsAgo: unknown) => ({ method, timestamp: NOW - Number(secondsAgo) });

// Both limits are inclusive: 240 seconds back and 30 ahead pass, one more fails. One recent entry
// is enough beside an old one.
it.each([
  ['240 seconds ago', [signedIn('password', 240)], true],
  ['241 seconds ago', [signedIn('password', 241)], false],
  ['30 seconds ahead of this clock', [signedIn('OAuth', -30)], true],
  ['31 seconds ahead', [signedIn('oauth', -31)], false],
  ['long ago and again just now', [signedIn('password', 9_000), signedIn('totp', 1)], true],
  ['with a code from an e-mail only', [signedIn('otp', 1)], false],
  ['at an unreadable time', [{ method: 'password', timestamp: 'soon' }, null], false],
  ['with an unknown method', undefined, false],
])('a sign-in %s is recent enough: %s', (_case, amr, fresh) => {
  expect(isRecentAuthFreshEnough(tokenOf({ amr }), NOW * 1000)).toBe(fresh);
});

// A password takes precedence over social providers. Their order is fixed and doesn't follow the
// linked order: kakao, google becomes google, kakao.
it.each([
  [['email', 'kakao', 'google'], 'password', ['google', 'kakao']],
  [['apple', 'kakao'], 'kakao', ['kakao', 'apple']],
  [['github'], 'unsupported', []],
])('an account with %j has to confirm with: %s', (linked, method, social) => {
  const user = { identities: linked.map((provider) => ({ provider })) } as unknown as User;
  expect([reauthMethodOf(user), linkedSocialProviders(user)]).toEqual([method, social]);
  const [first] = linked;
  // Without identities, the provider in `app_metadata` decides.
  expect(reauthMethodOf({ app_metadata: { provider: first } } as unknown as User)).toBe(
    first === 'email' ? 'password' : first === 'github' ? 'unsupported' : first,
  );
});
