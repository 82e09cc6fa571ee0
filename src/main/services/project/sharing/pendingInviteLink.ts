/** The token of the invite link that last opened the program, until a window has dealt with it. Never logged or stored. */
const TOKEN = /^[\w-]{43}$/;

let pending: string | null = null;

export const pendingInviteLink = Object.freeze({
  setPendingToken(value: unknown): boolean {
    pending = typeof value === 'string' && TOKEN.test(value) ? value : null;
    return pending !== null;
  },
  peekPendingToken: (): string | null => pending,
  /** The token of a newer link stays. */
  clearPendingToken(value: unknown): boolean {
    if (typeof value !== 'string' || value === pending) pending = null;
    return true;
  },
});
