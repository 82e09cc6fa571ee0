/**
 * Decides whether and how users have to confirm their identity. The server checks this again; asking first only avoids
 * an error.
 */
import type { User } from '@supabase/supabase-js';
import type { ReauthState, SocialProvider } from '../../../shared/channels/auth.ts';
import { newestSignInSeconds } from '../../../shared/records/newestSignIn.ts';
import { serverNow } from '../../utils/serverClock.ts';
import { decodeAccessTokenPayload } from './accessTokenPayload.ts';

/** The server allows one more minute, which leaves time for the request. */
const RECENT_AUTH_PROMPT_MAX_AGE_SECONDS = 240;
/** Tolerates a server clock that is ahead of this computer's. */
const CLOCK_ALLOWANCE_SECONDS = 30;
const SOCIAL_PROVIDERS: readonly SocialProvider[] = ['google', 'kakao', 'apple'];

export function isRecentAuthFreshEnough(accessToken: string, now = serverNow()): boolean {
  const age = recentAuthAgeSeconds(accessToken, now);
  return age !== null && age <= RECENT_AUTH_PROMPT_MAX_AGE_SECONDS && age >= -CLOCK_ALLOWANCE_SECONDS;
}

function recentAuthAgeSeconds(accessToken: string, now: number): number | null {
  const signedInAt = newestSignInSeconds(decodeAccessTokenPayload(accessToken)?.amr);
  return signedInAt === null ? null : Math.floor(now / 1000) - signedInAt;
}

export function linkedSocialProviders(user: User): SocialProvider[] {
  const linked = linkedProviders(user);
  return SOCIAL_PROVIDERS.filter((provider) => linked.includes(provider));
}

/** Prefers the password if the account has one, otherwise the first linked provider. */
export function reauthMethodOf(user: User): ReauthState['method'] {
  if (linkedProviders(user).includes('email')) return 'password';
  return linkedSocialProviders(user)[0] ?? 'unsupported';
}

function linkedProviders({ identities, app_metadata: account }: User): string[] {
  const providers = Array.isArray(identities) ? identities.map(({ provider }) => provider) : [account?.provider];
  return providers.map((provider) => String(provider ?? '').toLowerCase());
}
