/**
 * Stores the token of the invite link that last opened the program, until a window has processed it. The token is never
 * logged or written to disk.
 */
const TOKEN = /^[\w-]{43}$/;

let pending: string | null = null;

export const pendingInviteLink = Object.freeze({
  setPendingToken(value: unknown): boolean {
    pending = typeof value === 'string' && TOKEN.test(value) ? value : null;
    return pending !== null;
  },
  peekPendingToken: (): string | null => pending,
  /** Clears the token only if it is still this one, so that a newer link is kept. */
  clearPendingToken(value: unknown): boolean {
    if (typeof value !== 'string' || value === pending) pending = null;
    return true;
  },
});
