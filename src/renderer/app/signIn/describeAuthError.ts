/*
 * Turns a refusal into the sentence that the user reads, and tells which field it belongs to.
 * Known refusals get their text from the table behind `refusalTextOf`. The rest become a provider
 * failure or a general failure, with the technical reason in brackets where it helps.
 */
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { type AuthErrorFacts, type AuthField, refusalTextOf } from './authRefusals.ts';

/** Returns the message for an error. A text is returned unchanged. */
export function describeAuthError(
  refusal: string | AuthErrorFacts,
  { provider }: { provider?: SocialProvider | null } = {},
): string {
  if (typeof refusal === 'string') return refusal;
  const known = refusalTextOf(refusal);
  if (known) {
    // One placeholder serves two kinds of text: the seconds to wait if they are given, otherwise
    // the minimum password length.
    const count = refusal.retryAfterSeconds ?? ACCOUNT_PASSWORD_MIN_LENGTH;
    return i18n.t(`auth:${known.text}`, { count });
  }
  // Only refusals without an entry in the table get here. Unlike in the table lookup, `error` now
  // comes before `code`.
  const code = refusal.error ?? refusal.code ?? '';
  const detail = refusal.message ?? '';
  if (!isProviderFailure(code)) {
    return commonFailureTextOr({ code, message: detail }, withReason(i18n.t('auth:errors.failed'), code || detail));
  }
  const name = i18n.t(`auth:providers.${provider ?? 'any'}`);
  return withReason(i18n.t('auth:errors.oauthProviderFailed', { provider: name }), detail);
}

/** Returns the field that caused the error, or null. */
export function fieldOfAuthError(refusal: AuthErrorFacts): AuthField | null {
  return refusalTextOf(refusal)?.field ?? null;
}

function isProviderFailure(code: string): boolean {
  return code === 'oauth_provider_error' || code === 'oauth_failed';
}

/** Adds the technical reason, which support needs. */
function withReason(text: string, reason: string): string {
  // A reason without any letter, such as '' or '500', is left out.
  const short = reason.trim().slice(0, 120);
  return /\p{L}/u.test(short) ? `${text} (${short})` : text;
}
