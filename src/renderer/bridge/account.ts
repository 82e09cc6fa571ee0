/**
 * The account that is signed in, as this page knows it. Account-bound work captures the scope before its first await,
 * checks after every await that the scope is still current, and discards its result if it is not.
 */
export interface AccountScope {
  readonly userId: string | null;
  /** Counts the account changes of this page. The main process has a counter of its own. */
  readonly generation: number;
}

export interface PageAccount extends AccountScope {
  /**
   * False while the user has to sign in again. The unsaved work in this window is kept, but cannot be sent until then.
   */
  readonly signedIn: boolean;
  /** Increases in the main process with every sign-in, even if the same user signs in again. */
  readonly sessionIncarnation: number;
}

let account: PageAccount = Object.freeze({ userId: null, signedIn: false, generation: 0, sessionIncarnation: 0 });
const listeners = new Set<() => void>();

export function currentAccount(): PageAccount {
  return account;
}

/**
 * The user id that nearly every call sends as `expectedUserId`, so that the main process can refuse calls of another
 * account.
 */
export function currentExpectedUserId(): string | null {
  return account.userId;
}

export function captureAccountScope(): AccountScope {
  return Object.freeze({ userId: account.userId, generation: account.generation });
}

export function isAccountScopeCurrent(scope: AccountScope): boolean {
  return scope.userId === account.userId && scope.generation === account.generation;
}

/** Calls the listener whenever a user signs in or out, or has to sign in again. Returns the unsubscribe function. */
export function subscribeAccount(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Only `platform/session` calls this. */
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
