/** The state that the sign-in operations share. It is held in memory only. */
import type { User } from '@supabase/supabase-js';
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import type { PasswordRecoveryHandle } from './passwordRecoverySession.ts';

/** All times in this file are in milliseconds since the epoch. */
export interface AuthTransition {
  readonly kind: string;
  readonly nonce: string;
}

export interface PasswordRecovery {
  recoveryId: string;
  handle: PasswordRecoveryHandle;
  user: User;
  expiresAt: number;
  /** True while the password is being changed. */
  inFlight: boolean;
}

/** The user was sent to the browser to confirm their identity, and the result is still awaited. */
export interface PendingReauthOAuth {
  userId: string;
  provider: SocialProvider;
  expiresAt: number;
}

/** Records that the user has confirmed their identity. Contains Apple's token if they did so with Apple. */
export type AppleRevocationGrant = Readonly<
  { userId: string; expiresAt: number } & (
    | { token: string; tokenTypeHint: 'refresh_token' | 'access_token' }
    | { token: null; tokenTypeHint: null }
  )
>;

/** Counts the wrong passwords of one user. */
export interface ReauthFailures {
  userId: string;
  count: number;
  /** 0 if the user isn't blocked. */
  blockedUntil: number;
}

export const authCoordinatorState = {
  activeAuthTransition: null as AuthTransition | null,
  activePasswordRecovery: null as PasswordRecovery | null,
  pendingReauthOAuth: null as PendingReauthOAuth | null,
  appleRevocationGrant: null as AppleRevocationGrant | null,
  reauthFailureState: null as ReauthFailures | null,
};
