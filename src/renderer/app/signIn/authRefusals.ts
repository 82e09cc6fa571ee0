/** Maps the errors of the server and the main process to the messages of the sign-in screens. */
import type { ParseKeys } from 'i18next';

/**
 * Limits the table below to existing keys of the 'auth' texts that start with `errors.`. A
 * misspelled key does not compile.
 */
export type AuthTextKey = Extract<ParseKeys<['auth']>, `errors.${string}`>;
/** The field with the wrong input, which shows the message. */
export type AuthField = 'email' | 'password' | 'code';

/**
 * `authViewModel` shows the text at `field` if there is one, and otherwise as the error of the
 * whole view, never in both places.
 */
export interface AuthRefusalText {
  text: AuthTextKey;
  field?: AuthField;
}

/**
 * Everything is optional because failures differ in shape. An answer may have `error` and `code`,
 * while a failed call may leave only a `message`. `retryAfterSeconds` becomes the `count` in the
 * text.
 */
export interface AuthErrorFacts {
  error?: string;
  code?: string;
  message?: string;
  retryAfterSeconds?: number;
}

/**
 * The first three helpers also name the field at fault. `general` names none, so its message
 * belongs to the whole view.
 */
const email = (text: AuthTextKey): AuthRefusalText => ({ text, field: 'email' });
const password = (text: AuthTextKey): AuthRefusalText => ({ text, field: 'password' });
const code = (text: AuthTextKey): AuthRefusalText => ({ text, field: 'code' });
const general = (text: AuthTextKey): AuthRefusalText => ({ text });

/**
 * The keys may be codes, error words or whole messages, and must match exactly, including upper
 * and lower case. Other code compares the resulting texts, not the keys, so changing an entry can
 * change behaviour. For example, `over_request_rate_limit` gives 'errors.rateLimited', which lets
 * the wait for a confirmation go on, while `invalid_credentials` gives 'errors.credentials', which
 * ends it. In the same way, 'errors.unconfirmed' is what makes the form offer to send the email
 * again.
 */
const TEXTS: Readonly<Record<string, AuthRefusalText>> = {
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
  reauth_expired: general('errors.confirmationExpired'),
  reauth_rate_limited: password('errors.pause'),
  reauth_unavailable: general('errors.offline'),
  social_signin_not_started: general('errors.linkForeign'),
  update_failed: general('errors.passwordNotChanged'),

  // The codes of the sign-in service.
  email_address_invalid: email('errors.emailInvalid'),
  email_exists: email('errors.emailTaken'),
  email_not_confirmed: general('errors.unconfirmed'),
  email_provider_disabled: general('errors.notOffered'),
  insufficient_aal: general('errors.needsSecondFactor'),
  invalid_credentials: password('errors.credentials'),
  over_email_send_rate_limit: general('errors.rateLimited'),
  over_request_rate_limit: general('errors.rateLimited'),
  provider_disabled: general('errors.notOffered'),
  same_password: password('errors.samePassword'),
  signup_disabled: general('errors.notOffered'),
  user_already_exists: email('errors.emailTaken'),
  user_banned: general('errors.banned'),
  // The address is the only input that this program doesn't check itself.
  validation_failed: email('errors.emailInvalid'),
  weak_password: password('errors.passwordWeak'),

  http_429: general('errors.rateLimited'),
  network_unavailable: general('errors.offline'),

  // Errors of sign-in links that have no codes.
  'Failed to restore session from OAuth tokens': general('errors.linkBroken'),
  'Invalid OAuth tokens': general('errors.linkBroken'),
  'No OAuth URL returned': general('errors.linkBroken'),
};

/** Returns null for errors that only newer versions of the server know. */
export function refusalTextOf({ code, error, message }: AuthErrorFacts): AuthRefusalText | null {
  // Takes the first of the three words that has an entry, and skips unknown ones. With the error
  // 'oauth_failed' and the message 'account_switch_requires_signout', the error has no entry, so
  // the message decides. `Object.hasOwn` keeps a word such as 'toString' from matching an
  // inherited property.
  const known = [code, error, message].find((word) => word && Object.hasOwn(TEXTS, word));
  return (known && TEXTS[known]) || null;
}
