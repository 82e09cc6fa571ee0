import { authCoordinatorState as state } from './authCoordinatorState.ts';
import { isSocialSignInPending } from './socialSignInMark.ts';

/** Returns what the user was sent to the browser for, or null. */
export function pendingBrowserSignIn(): 'sign-in' | 'confirmation' | null {
  // An expired confirmation counts too. Without an error, its dialog would wait for the browser forever.
  if (state.pendingReauthOAuth) return 'confirmation';
  return isSocialSignInPending() ? 'sign-in' : null;
}
