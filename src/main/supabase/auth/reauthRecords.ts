/**
 * What is remembered of a re-authentication: that one is awaited from the browser, and that one took place. The second
 * lets a deleted account end its link with Apple; both live in memory alone.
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

export function expectReauthOAuth(userId: string, socialProvider: SocialProvider): void {
  const expiresAt = Date.now() + REAUTH_OAUTH_PENDING_MAX_AGE_MS;
  state.pendingReauthOAuth = { userId, provider: socialProvider, expiresAt };
  state.appleRevocationGrant = null;
}

/** Whoever reads the expectation ends it. */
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
 * Whether it was Apple that just signed the user in: the back end moves the used identity to the moment of the sign-in,
 * which tells it from a browser window that was opened for another provider earlier.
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

/** A token that Apple gave earlier still holds. */
export function rememberReauthWithoutAppleToken(userId: string): void {
  if (grantOf(userId)?.token) return;
  rememberAppleRevocationGrant(userId);
}

export function hasAppleRevocationGrant(userId: string | null): boolean {
  return grantOf(userId) !== null;
}

/** Reading does not use the grant up: a deletion may have to be asked for again. */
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
