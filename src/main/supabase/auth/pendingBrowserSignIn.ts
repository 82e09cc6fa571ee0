import { peekPendingReauthOAuth } from './reauthRecords.ts';
import { isSocialSignInPending } from './socialSignInMark.ts';

/** Returns what the user was sent to the browser for, or null. */
export function pendingBrowserSignIn(): 'sign-in' | 'confirmation' | null {
  if (peekPendingReauthOAuth()) return 'confirmation';
  return isSocialSignInPending() ? 'sign-in' : null;
}
