import type { ParseKeys } from 'i18next';
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { i18n } from '../../locales/index.ts';

type AuthTextKey = Extract<ParseKeys<['auth']>, `errors.${string}`>;

/** Codes of the sign-in channels, and the words in which the sign-in service refuses. */
const AUTH_ERROR_TEXTS: Readonly<Record<string, AuthTextKey>> = {
  'Invalid login credentials': 'errors.credentials',
  'Email not confirmed': 'errors.unconfirmed',
  'Unable to validate email address: invalid format': 'errors.emailInvalid',
  'fetch failed': 'errors.offline',
  access_denied: 'errors.oauthCancelled',
  account_banned: 'errors.banned',
  account_switch_requires_signout: 'errors.signOutFirst',
  auth_email_link_invalid_or_expired: 'errors.linkExpired',
  auth_transition_in_progress: 'errors.busy',
  invalid_email: 'errors.emailInvalid',
  invalid_password: 'errors.passwordTooShort',
  over_email_send_rate_limit: 'errors.rateLimited',
  over_request_rate_limit: 'errors.rateLimited',
  password_recovery_in_progress: 'errors.recoveryBusy',
  password_recovery_mfa_code_invalid: 'errors.codeInvalid',
  password_recovery_mfa_required: 'errors.codeRequired',
  password_recovery_mfa_unavailable: 'errors.codeUnavailable',
  password_recovery_same_password: 'errors.samePassword',
  password_recovery_session_required: 'errors.recoveryEnded',
  password_recovery_signout_required: 'errors.signOutFirst',
  password_recovery_update_failed: 'errors.passwordNotChanged',
  password_too_short: 'errors.passwordTooShort',
  reauth_account_mismatch: 'errors.accountMismatch',
};

export interface AuthErrorFacts {
  error?: string;
  code?: string;
  message?: string;
}

/** What the sign-in screens say to a refusal. A text is already what to say. */
export function describeAuthError(
  refusal: string | AuthErrorFacts,
  { provider }: { provider?: SocialProvider | null } = {},
): string {
  if (typeof refusal === 'string') return refusal;
  const code = refusal.error ?? refusal.code ?? '';
  const detail = typeof refusal.message === 'string' ? refusal.message : '';
  const known = knownText(code);
  if (known) return known;
  if (code === 'oauth_provider_error' || code === 'oauth_failed') {
    const name = i18n.t(`auth:providers.${provider ?? 'any'}`);
    return knownText(detail) ?? withReason(i18n.t('auth:errors.oauthProviderFailed', { provider: name }), detail);
  }
  return withReason(i18n.t('auth:errors.signInFailed'), code || detail);
}

function knownText(code: string): string | null {
  const key = Object.hasOwn(AUTH_ERROR_TEXTS, code) ? AUTH_ERROR_TEXTS[code] : undefined;
  return key ? i18n.t(`auth:${key}`, { count: ACCOUNT_PASSWORD_MIN_LENGTH }) : null;
}

/** Support needs the reason, though it helps nobody else. */
function withReason(text: string, reason: string): string {
  const short = reason.trim().slice(0, 120);
  return short ? `${text} (${short})` : text;
}
