/**
 * Keeps work with the account that it was started for.
 *
 * Create a guard before the first `await` and ask it after every one. Without it, the answer to the previous user's
 * request reaches the user who has signed in since.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { type AccountScope, type AuthSessionProvider, authSessionProvider, userIdOf } from './authSessionProvider.ts';

export type AccountSessions = Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;

export interface AccountGuardOptions {
  /** The user that a window names, trimmed. Leave it out to work for whoever is signed in. */
  expectedUserId?: string | null;
  /** Captured now unless the caller did so earlier. */
  expectedAccountScope?: AccountScope;
  /** Creates the error that `assertCurrent` throws; "auth_account_changed" by default. */
  accountChanged?: () => Error;
  sessions?: AccountSessions;
}

export interface AccountGuard {
  /** Goes along with every request to the API server, as `expectedAccountScope`. */
  readonly scope: AccountScope;
  isCurrent(): boolean;
  assertCurrent(): void;
  /** Runs an operation, and throws instead of returning its result if the account has changed meanwhile. */
  run<Result>(operation: () => Result | Promise<Result>): Promise<Result>;
}

/** Does not throw: a guard for a user who is not signed in is simply never current. */
export function createAccountGuard({
  expectedUserId,
  expectedAccountScope,
  accountChanged = () => codedError('auth_account_changed'),
  sessions = authSessionProvider,
}: AccountGuardOptions = {}): AccountGuard {
  const scope = Object.freeze({ ...(expectedAccountScope ?? sessions.captureAccountScope()) });
  const userId = expectedUserId === undefined ? scope.userId : expectedUserId;
  const isCurrent = () => isSameAccount(userId, scope, sessions);
  const assertCurrent = () => {
    if (!isCurrent()) throw accountChanged();
  };
  return Object.freeze({
    scope,
    isCurrent,
    assertCurrent,
    run: <Result>(operation: () => Result | Promise<Result>) =>
      runWhileCurrent<Result, never>(isCurrent, operation, () => {
        throw accountChanged();
      }),
  });
}

/** Whether the scope was captured for this user, who has stayed signed in since. */
export function isSameAccount(
  userId: string | null | undefined,
  scope: AccountScope | null | undefined,
  sessions: Pick<AuthSessionProvider, 'isAccountScopeCurrent'> = authSessionProvider,
): boolean {
  return Boolean(userId) && scope?.userId === userId && sessions.isAccountScopeCurrent(scope);
}

/** Returns `accountChanged()` in place of a result, or an error, that belongs to an account that is gone. */
export async function runWhileCurrent<Result, Changed>(
  isCurrent: () => boolean,
  operation: () => Result | Promise<Result>,
  accountChanged: () => Changed,
): Promise<Result | Changed> {
  if (!isCurrent()) return accountChanged();
  let result: Result;
  try {
    result = await operation();
  } catch (error) {
    if (!isCurrent()) return accountChanged();
    throw error;
  }
  return isCurrent() ? result : accountChanged();
}

/** One sign-in of one user. */
export interface SignIn {
  userId: string;
  sessionIncarnation: number;
}

/**
 * Stricter than a guard: a second sign-in of the same user does not count as the same one, and the session must be
 * usable. Renewed tokens change nothing.
 */
export function isSameSignIn(
  { userId, sessionIncarnation }: SignIn,
  sessions: Pick<AuthSessionProvider, 'getCurrentSession' | 'getSessionIncarnation' | 'isCurrentSessionUsable'>,
  { allowUnusable = false }: { allowUnusable?: boolean } = {},
): boolean {
  if (!allowUnusable && !sessions.isCurrentSessionUsable()) return false;
  return userId === userIdOf(sessions.getCurrentSession()) && sessionIncarnation === sessions.getSessionIncarnation();
}
