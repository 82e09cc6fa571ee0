import { randomUUID } from 'node:crypto';
import { authCoordinatorState as state } from './authCoordinatorState.ts';

export type AuthTransitionKind =
  | 'signup'
  | 'signin'
  | 'signin-google'
  | 'signin-kakao'
  | 'signin-apple'
  | 'consume-oauth-tokens'
  | 'change-password'
  | 'reauthenticate-password'
  | 'reauthenticate-oauth'
  | 'complete-password-recovery'
  | 'cancel-password-recovery'
  | 'restore-session'
  | 'signout';

const BUSY = Object.freeze({ ok: false, error: 'auth_transition_in_progress' } as const);

/**
 * Runs an operation that changes who is signed in. If another one is running, it is rejected immediately instead of
 * queued, because the user can try again.
 */
export async function runAuthTransition<Answer>(
  kind: AuthTransitionKind,
  operation: () => Promise<Answer>,
): Promise<Answer | typeof BUSY> {
  if (state.activeAuthTransition) return BUSY;
  const transition = Object.freeze({ kind, nonce: randomUUID() });
  state.activeAuthTransition = transition;
  try {
    return await operation();
  } finally {
    if (state.activeAuthTransition === transition) state.activeAuthTransition = null;
  }
}
