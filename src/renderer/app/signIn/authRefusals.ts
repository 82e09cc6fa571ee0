/** Maps the errors of the server and the main process to the messages of the sign-in screens. */
import type { ParseKeys } from 'i18next';

export type AuthTextKey = Extract<ParseKeys<['auth']>, `errors.${string}`>;
/** The field with the wrong input, which shows the message. */
export type AuthField = 'email' | 'password' | 'code';

export interface AuthRefusalText {
  text: AuthTextKey;
  field?: AuthField;
}

const email = (text: AuthTextKey): AuthRefusalText => ({ text, field: 'email' });
const password = (text: AuthTextKey): AuthRefusalText => ({ text, field: 'password' });
const code = (text: AuthTextKey): AuthRefusalText => ({ text, field: 'code' });
const general = (text: AuthTextKey): AuthRefusalText => ({ text });

const BY_CODE: Readonly<Record<string, AuthRefusalText>> = {
  access_denied: general('errors.oauthCancelled'),
  account_banned: general('errors.banned'),
  account_switch_requires_signout: general('errors.signOutFirst'),
  auth_account_changed: general('errors.accountChanged'),
  auth_email_link_invalid_or_expired: general('errors.linkExpired'),
  auth_main_window_only: general('errors.mainWindowOnly'),
  auth_required: general('errors.signInAgain'),
  auth_session_changed: general('errors.accountChanged'),
  auth_transition_in_progress: general('errors.busy'),
  auth_unavailable: general('errors.offline'),
  external_open_failed: general('errors.browserMissing'),
  invalid_current_password: password('errors.currentPassword'),
  invalid_email: email('errors.emailInvalid'),
  invalid_input: general('errors.inputInvalid'),
  invalid_password: password('errors.passwordTooShort'),
  not_authenticated: general('errors.signInAgain'),
  password_recovery_in_progress: general('errors.recoveryBusy'),
  password_recovery_mfa_code_invalid: code('errors.codeInvalid'),
  password_recovery_mfa_required: code('errors.codeRequired'),
  password_recovery_mfa_unavailable: general('errors.codeUnavailable'),
  password_recovery_same_password: password('errors.samePassword'),
  password_recovery_session_required: general('errors.recoveryEnded'),
  password_recovery_signout_required: general('errors.signOutFirst'),
  password_recovery_update_failed: general('errors.passwordNotChanged'),
  password_too_short: password('errors.passwordTooShort'),
  reauth_account_mismatch: general('errors.accountMismatch'),
  reauth_rate_limited: password('errors.pause'),
  reauth_unavailable: general('errors.offline'),
  social_signin_not_started: general('errors.linkForeign'),
  update_failed: general('errors.passwordNotChanged'),
};

/** The server returns no codes for these errors, and its messages differ slightly between versions. */
const BY_WORDS: readonly [RegExp, AuthRefusalText][] = [
  [/invalid login credentials/i, password('errors.credentials')],
  [/email not confirmed/i, general('errors.unconfirmed')],
  [/user (is )?banned/i, general('errors.banned')],
  [/already registered/i, email('errors.emailTaken')],
  [/(validate|invalid) email|email address .* invalid/i, email('errors.emailInvalid')],
  [/should be different from the old password/i, password('errors.samePassword')],
  [/password should be at least|weak/i, password('errors.passwordWeak')],
  [/aal2/i, general('errors.needsSecondFactor')],
  [/rate limit|for security purposes|http_429/i, general('errors.rateLimited')],
  [/signups? not allowed|provider is not enabled/i, general('errors.notOffered')],
  [/fetch failed|network|timed? ?out|econn|socket/i, general('errors.offline')],
  [/no oauth url|oauth tokens/i, general('errors.linkBroken')],
  [/sign-in was cancelled/i, general('errors.oauthCancelled')],
];

export function refusalTextOf(refusal: string): AuthRefusalText | null {
  if (Object.hasOwn(BY_CODE, refusal)) return BY_CODE[refusal] ?? null;
  return BY_WORDS.find(([words]) => words.test(refusal))?.[1] ?? null;
}
