/**
 * Remembers that a user was sent to the browser to confirm their identity, and that they have done so. The second
 * record contains Apple's token, which is needed to unlink Apple when the account is deleted. Both are held in memory
 * only.
 */
import type { User } from '@supabase/supabase-js';
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import {
  type AppleRevocationGrant,
  type PendingReauthOAuth,
  authCoordinatorState as state,
} from './authCoordinatorState.ts';
import { type AccountScope, authSessionProvider as provider } from './authSessionProvider.ts';

export type AppleRevocation = Readonly<{ token: string; tokenTypeHint: 'refresh_token' | 'access_token' }>;

interface ProviderTokens {
  provider_token?: string;
  provider_refresh_token?: string;
}

const REAUTH_OAUTH_PENDING_MAX_AGE_MS = 5 * 60_000;
const APPLE_REVOCATION_GRANT_MAX_AGE_MS = 10 * 60_000;
const APPLE_SIGN_IN_MATCH_MS = 60_000;

export function setPendingReauthOAuth(userId: string, socialProvider: SocialProvider): void {
  const expiresAt = Date.now() + REAUTH_OAUTH_PENDING_MAX_AGE_MS;
  state.pendingReauthOAuth = { userId, provider: socialProvider, expiresAt };
  state.appleRevocationGrant = null;
}

/** Returns the pending confirmation and removes it, so that it can be used only once. */
export function consumePendingReauthOAuth(): PendingReauthOAuth | null {
  const pending = state.pendingReauthOAuth;
  state.pendingReauthOAuth = null;
  return pending && Date.now() <= pending.expiresAt ? pending : null;
}

export function clearPendingReauthOAuth(): void {
  state.pendingReauthOAuth = null;
  state.appleRevocationGrant = null;
}

/**
 * Returns whether the user has just signed in with Apple. The back end updates the identity that was used at each
 * sign-in. This detects a sign-in with another provider, for example from a browser window that was opened earlier.
 */
export function isFreshAppleSignIn(user: User): boolean {
  const identities = user.identities ?? [];
  const apple = identities.find((identity) => identity.provider === 'apple');
  const usedAt = Date.parse(apple?.updated_at ?? '');
  const isNow = Math.abs(usedAt - Date.parse(user.last_sign_in_at ?? '')) <= APPLE_SIGN_IN_MATCH_MS;
  return isNow && !identities.some((other) => other !== apple && Date.parse(other.updated_at ?? '') > usedAt);
}

export function rememberAppleRevocationGrant(userId: string | null, tokens: ProviderTokens = {}): void {
  const expiresAt = Date.now() + APPLE_REVOCATION_GRANT_MAX_AGE_MS;
  state.appleRevocationGrant = userId ? Object.freeze({ userId, expiresAt, ...appleTokenOf(tokens) }) : null;
}

/** Keeps an existing Apple token, because it is still valid. */
export function rememberReauthWithoutAppleToken(userId: string): void {
  if (grantOf(userId)?.token) return;
  rememberAppleRevocationGrant(userId);
}

export function hasAppleRevocationGrant(userId: string | null): boolean {
  return grantOf(userId) !== null;
}

/** Returns Apple's token without removing it, because deleting the account may need a second attempt. */
export function peekAppleRevocationGrant(expectedAccountScope: AccountScope): AppleRevocation | null {
  const grant = grantOf(expectedAccountScope.userId);
  if (!grant?.token || !provider.isAccountScopeCurrent(expectedAccountScope)) return null;
  return Object.freeze({ token: grant.token, tokenTypeHint: grant.tokenTypeHint });
}

function grantOf(userId: string | null): AppleRevocationGrant | null {
  const grant = state.appleRevocationGrant;
  return grant && grant.userId === userId && Date.now() <= grant.expiresAt ? grant : null;
}

function appleTokenOf({ provider_token: accessToken, provider_refresh_token: refreshToken }: ProviderTokens) {
  if (refreshToken) return { token: refreshToken, tokenTypeHint: 'refresh_token' } as const;
  if (accessToken) return { token: accessToken, tokenTypeHint: 'access_token' } as const;
  return { token: null, tokenTypeHint: null } as const;
}
