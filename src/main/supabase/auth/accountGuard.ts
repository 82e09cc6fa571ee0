/**
 * Protects work from account changes while it waits.
 *
 * Create a guard before the first `await` and check it after every one. Otherwise the response to the previous user's
 * request could be shown to the user who has signed in since.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { type AccountScope, type AuthSessionProvider, authSessionProvider, userIdOf } from './authSessionProvider.ts';

export type AccountSessions = Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;

export interface AccountGuardOptions {
  /** The user that a window sent along, trimmed. Omit it to use the signed-in user. */
  expectedUserId?: string | null;
  /** The scope to check. Defaults to the current one. */
  expectedAccountScope?: AccountScope;
  /** Creates the error that is thrown after an account change. Defaults to "auth_account_changed". */
  accountChanged?: () => Error;
  sessions?: AccountSessions;
}

export interface AccountGuard {
  /** Pass it with every request to the API server, as `expectedAccountScope`. */
  readonly scope: AccountScope;
  isCurrent(): boolean;
  assertCurrent(): void;
  /** Runs the operation. Throws if the account has changed by the time it is done. */
  run<Result>(operation: () => Result | Promise<Result>): Promise<Result>;
}

/** Never throws. For a user who isn't signed in, `isCurrent` always returns false. */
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

/** Returns whether the scope belongs to this user and the user has stayed signed in since it was captured. */
export function isSameAccount(
  userId: string | null | undefined,
  scope: AccountScope | null | undefined,
  sessions: Pick<AuthSessionProvider, 'isAccountScopeCurrent'> = authSessionProvider,
): boolean {
  return Boolean(userId) && scope?.userId === userId && sessions.isAccountScopeCurrent(scope);
}

/**
 * Runs the operation. If the account has changed by the time it is done, returns `accountChanged()` instead of the
 * result or error.
 */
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

/** Identifies one sign-in of one user. */
export interface SignIn {
  userId: string;
  sessionIncarnation: number;
}

/**
 * Stricter than a guard: returns false if the same user has signed in again, or if the session can't be used. Refreshed
 * tokens make no difference.
 */
export function isSameSignIn(
  { userId, sessionIncarnation }: SignIn,
  sessions: Pick<AuthSessionProvider, 'getCurrentSession' | 'getSessionIncarnation' | 'isCurrentSessionUsable'>,
  { allowUnusable = false }: { allowUnusable?: boolean } = {},
): boolean {
  if (!allowUnusable && !sessions.isCurrentSessionUsable()) return false;
  return userId === userIdOf(sessions.getCurrentSession()) && sessionIncarnation === sessions.getSessionIncarnation();
}
