/** What the sign-in flows remember from one call to the next. It starts empty at every start of the program. */
import type { User } from '@supabase/supabase-js';
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import type { PasswordRecoveryHandle } from './passwordRecoverySession.ts';

/** All times are in milliseconds since the epoch. */
export interface AuthTransition {
  readonly kind: string;
  readonly nonce: string;
}

export interface PasswordRecovery {
  recoveryId: string;
  handle: PasswordRecoveryHandle;
  user: User;
  expiresAt: number;
  /** A completion is running. */
  inFlight: boolean;
}

/** The signed-in user went to the browser to prove who they are. */
export interface PendingReauthOAuth {
  userId: string;
  provider: SocialProvider;
  expiresAt: number;
}

/** A re-authentication took place; with Apple's token when it was done with Apple. */
export type AppleRevocationGrant = Readonly<
  { userId: string; expiresAt: number } & (
    | { token: string; tokenTypeHint: 'refresh_token' | 'access_token' }
    | { token: null; tokenTypeHint: null }
  )
>;

/** Wrong passwords of one user. */
export interface ReauthFailures {
  userId: string;
  count: number;
  /** 0 while not blocked. */
  blockedUntil: number;
}

export const authCoordinatorState = {
  activeAuthTransition: null as AuthTransition | null,
  activePasswordRecovery: null as PasswordRecovery | null,
  pendingReauthOAuth: null as PendingReauthOAuth | null,
  appleRevocationGrant: null as AppleRevocationGrant | null,
  reauthFailureState: null as ReauthFailures | null,
};
