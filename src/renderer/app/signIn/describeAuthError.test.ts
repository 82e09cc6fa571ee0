// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest';
import { i18n, startTexts } from '../../locales/index.ts';
import { languageSetting } from '../../platform/language.ts';
import type { AuthErrorFacts } from './authRefusals.ts';
import { describeAuthError } from './describeAuthError.ts';

// The order matters: the language is chosen before the texts start, and the 'auth' texts must be
// loaded before a message is looked up.
beforeAll(async () => {
  languageSetting.choose('en');
  await startTexts(languageSetting);
  await i18n.loadNamespaces('auth');
});

// The 'oauth_failed' row shows that a known message wins over the general provider text. The
// 'toString' row fails if the lookup also finds inherited properties. The 8 comes from the minimum
// password length, as no waiting time is given.
test.each<[string | AuthErrorFacts, string]>([
  ['Already said', 'Already said'],
  [{ error: 'Invalid login credentials', code: 'invalid_credentials' }, 'Incorrect email or password.'],
  [{ code: 'password_too_short' }, 'Use at least 8 characters.'],
  [
    { error: 'oauth_failed', message: 'account_switch_requires_signout' },
    'You’re already signed in. Sign out and try again.',
  ],
  [
    { error: 'oauth_provider_error', message: 'server_error' },
    'Couldn’t sign in with Google. Try again. (server_error)',
  ],
  [{ error: 'toString' }, 'Something went wrong. Try again in a moment. (toString)'],
])('%j has the message "%s"', (refusal, text) => {
  expect(describeAuthError(refusal, { provider: 'google' })).toBe(text);
});
