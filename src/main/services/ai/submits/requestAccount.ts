/** A paid request belongs to the account that made it: after a change of account none of its steps may follow. */
import type { AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import {
  type AccountChangedResult,
  capturePaidAiRequestAccountScope,
  createPaidAiAccountChangedError,
} from '../jobs/paidAiRequestAccountScope.ts';

export type AccountSession = Pick<typeof authSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;

export interface RequestAccount {
  userId: string;
  scope: AccountScope;
  /** Stands behind every wait. What it throws ends the request in the answer for a changed account. */
  assertCurrent(): void;
}

export async function withAccountOf<Answer>(
  request: object | undefined,
  session: AccountSession,
  run: (account: RequestAccount) => Answer | Promise<Answer>,
): Promise<Answer | AccountChangedResult> {
  const { ok, isCurrent, errorResult, expectedUserId, expectedAccountScope } = capturePaidAiRequestAccountScope(
    request,
    session,
  );
  if (!ok || !expectedUserId) return errorResult;
  const assertCurrent = () => {
    if (!isCurrent()) throw createPaidAiAccountChangedError();
  };
  try {
    const answer = await run({ userId: expectedUserId, scope: expectedAccountScope, assertCurrent });
    return isCurrent() ? answer : errorResult;
  } catch (error) {
    if (!isCurrent()) return errorResult;
    throw error;
  }
}
