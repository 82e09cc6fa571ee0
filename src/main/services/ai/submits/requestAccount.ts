/** Runs a paid request for the account that made it, and stops when the account changes. */
import { type AccountSessions, runWhileCurrent } from '../../../supabase/auth/accountGuard.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import {
  type AccountChangedResult,
  capturePaidAiRequestAccountScope,
  createPaidAiAccountChangedError,
} from '../jobs/paidAiRequestAccountScope.ts';

export interface RequestAccount {
  userId: string;
  scope: AccountScope;
  /** Call this after every `await`. It throws an error that ends the request with the answer for a changed account. */
  assertCurrent(): void;
}

export async function withAccountOf<Answer>(
  request: object | undefined,
  sessions: AccountSessions,
  run: (account: RequestAccount) => Answer | Promise<Answer>,
): Promise<Answer | AccountChangedResult> {
  const { isCurrent, errorResult, expectedUserId, expectedAccountScope } = capturePaidAiRequestAccountScope(
    request,
    sessions,
  );
  const assertCurrent = () => {
    if (!isCurrent()) throw createPaidAiAccountChangedError();
  };
  const account = { userId: expectedUserId ?? '', scope: expectedAccountScope, assertCurrent };
  return runWhileCurrent(
    isCurrent,
    () => run(account),
    () => errorResult,
  );
}
