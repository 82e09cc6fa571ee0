import { type AccountScope, currentExpectedUserId } from './account.ts';
import { BRIDGE_MISSING } from './desktopBridge.ts';

/**
 * Returns the user id that a call sends: the one that the caller gives, else the signed-in user, else the user of the
 * scope.
 */
export function expectedUserIdFor(given?: string | null, scope?: AccountScope): string | null {
  return given ?? currentExpectedUserId() ?? scope?.userId ?? null;
}

/** The answer of the project store's calls in a window without the desktop bridge. */
export const REMOTE_UNAVAILABLE = Object.freeze({
  success: false,
  source: 'remote-unavailable',
  error: BRIDGE_MISSING,
} as const);

/** Returns true if the account changed during the call. The caller then ignores the answer and shows no error. */
export function isAccountMismatch(answer: unknown): boolean {
  return (answer as { source?: unknown } | null | undefined)?.source === 'account-mismatch';
}
