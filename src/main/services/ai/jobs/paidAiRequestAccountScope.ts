/**
 * Binds a paid AI request to the account that made it. Capture the scope before the first wait, check `isCurrent` after
 * every wait, and return `errorResult` if it is false: a result must never be delivered to the next account.
 */

import { type CodedError, codedError } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { type AccountSessions, isSameAccount } from '../../../supabase/auth/accountGuard.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../supabase/auth/authSessionProvider.ts';

const CODE = 'paid_ai_account_changed';
const MESSAGE = 'The signed-in account changed before the paid AI request could start.';

export interface PaidAiRequestScope {
  ok: boolean;
  expectedUserId: string | null;
  expectedAccountScope: AccountScope;
  isCurrent: () => boolean;
  errorResult: AccountChangedResult;
}

export type AccountChangedResult = ReturnType<typeof accountChangedErrorResult>;

export function capturePaidAiRequestAccountScope(
  payload?: { expectedUserId?: unknown } | null,
  sessions: AccountSessions = authSessionProvider,
): PaidAiRequestScope {
  const expectedUserId = textOf(payload?.expectedUserId) || null;
  const expectedAccountScope = sessions.captureAccountScope();
  const isCurrent = () => isPaidAiAccountScopeCurrent(expectedUserId, expectedAccountScope, sessions);
  return { ok: isCurrent(), expectedUserId, expectedAccountScope, isCurrent, errorResult: accountChangedErrorResult() };
}

export function isPaidAiAccountScopeCurrent(
  expectedUserId: unknown,
  scope: AccountScope | null | undefined,
  sessions?: Pick<AuthSessionProvider, 'isAccountScopeCurrent'>,
): boolean {
  return isSameAccount(textOf(expectedUserId), scope, sessions);
}

export function accountChangedErrorResult() {
  return { success: false as const, error: CODE, code: CODE, message: MESSAGE };
}

/** For code that can't return a result object; the caller catches it and returns `accountChangedErrorResult`. */
export function createPaidAiAccountChangedError(): CodedError {
  return codedError(CODE, { message: MESSAGE, status: 409 });
}
