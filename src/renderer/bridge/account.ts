/**
 * Who is signed in, as this page knows it. Account-bound work captures the scope before its first wait, asks after
 * every wait whether it still holds, and drops its result when it does not.
 */
export interface AccountScope {
  readonly userId: string | null;
  /** This page's own count of account changes; the main process keeps another. */
  readonly generation: number;
}

export interface PageAccount extends AccountScope {
  /** False while the user has to sign in again: the work in this window stays theirs, but nothing can be sent for it. */
  readonly signedIn: boolean;
  /** Rises in the main process with every sign-in, also of the same user. */
  readonly sessionIncarnation: number;
}

let account: PageAccount = Object.freeze({ userId: null, signedIn: false, generation: 0, sessionIncarnation: 0 });
const listeners = new Set<() => void>();

export function currentAccount(): PageAccount {
  return account;
}

/** The fence that rides on nearly every call. */
export function currentExpectedUserId(): string | null {
  return account.userId;
}

export function captureAccountScope(): AccountScope {
  return Object.freeze({ userId: account.userId, generation: account.generation });
}

export function isAccountScopeCurrent(scope: AccountScope): boolean {
  return scope.userId === account.userId && scope.generation === account.generation;
}

/** Told whenever somebody signs in or out, or has to sign in again. */
export function subscribeAccount(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Only the sign-in of the window calls this. */
export function setCurrentAccount(next: {
  userId: string | null;
  signedIn?: boolean;
  sessionIncarnation: number;
}): void {
  const userId = next.userId?.trim() || null;
  const signedIn = userId !== null && next.signedIn !== false;
  const { sessionIncarnation } = next;
  const userChanged = userId !== account.userId;
  const isSame = signedIn === account.signedIn && sessionIncarnation === account.sessionIncarnation;
  if (!userChanged && isSame) return;
  const generation = account.generation + (userChanged ? 1 : 0);
  account = Object.freeze({ userId, signedIn, generation, sessionIncarnation });
  for (const listener of [...listeners]) listener();
}
