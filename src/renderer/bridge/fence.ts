import { type AccountScope, currentExpectedUserId } from './account.ts';
import { BRIDGE_MISSING } from './desktopBridge.ts';

/** The user id that a call carries: the caller's own, else who is signed in, else the scope it runs under. */
export function expectedUserIdFor(given?: string | null, scope?: AccountScope): string | null {
  return given ?? currentExpectedUserId() ?? scope?.userId ?? null;
}

/** What the project store's calls answer in a window without the bridge. */
export const REMOTE_UNAVAILABLE = Object.freeze({
  success: false,
  source: 'remote-unavailable',
  error: BRIDGE_MISSING,
} as const);

/** The account changed while the call was on its way: its answer is dropped without a word. */
export function isAccountMismatch(answer: unknown): boolean {
  return (answer as { source?: unknown } | null | undefined)?.source === 'account-mismatch';
}
