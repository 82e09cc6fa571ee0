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

/** One change of who is signed in at a time. A second one is refused at once and never waits: its user may try again. */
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
