import type { SocialProvider } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { i18n } from '../../locales/index.ts';
import { type AuthField, refusalTextOf } from './authRefusals.ts';

export interface AuthErrorFacts {
  error?: string;
  code?: string;
  message?: string;
  retryAfterSeconds?: number;
}

/** Returns the message for an error. A text is returned unchanged. */
export function describeAuthError(
  refusal: string | AuthErrorFacts,
  { provider }: { provider?: SocialProvider | null } = {},
): string {
  if (typeof refusal === 'string') return refusal;
  const { code, detail } = partsOf(refusal);
  const known = refusalTextOf(code) ?? refusalTextOf(detail);
  if (known) {
    const count = refusal.retryAfterSeconds ?? ACCOUNT_PASSWORD_MIN_LENGTH;
    return i18n.t(`auth:${known.text}`, { count });
  }
  if (!isProviderFailure(code)) return withReason(i18n.t('auth:errors.failed'), code || detail);
  const name = i18n.t(`auth:providers.${provider ?? 'any'}`);
  return withReason(i18n.t('auth:errors.oauthProviderFailed', { provider: name }), detail);
}

/** Returns the field that caused the error, or null. */
export function fieldOfAuthError(refusal: AuthErrorFacts): AuthField | null {
  return refusalTextOf(partsOf(refusal).code)?.field ?? null;
}

function partsOf({ error, code, message }: AuthErrorFacts): { code: string; detail: string } {
  return { code: error ?? code ?? '', detail: typeof message === 'string' ? message : '' };
}

function isProviderFailure(code: string): boolean {
  return code === 'oauth_provider_error' || code === 'oauth_failed';
}

/** Adds the technical reason, which support needs. */
function withReason(text: string, reason: string): string {
  const short = reason.trim().slice(0, 120);
  return /\p{L}/u.test(short) ? `${text} (${short})` : text;
}
