/**
 * Calls the hosted back end for the account that made the request, and discards answers that arrive after an account
 * change.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { errorTextForPage } from '../../../bridge/channelFailures.ts';
import { type AccountSessions, isSameAccount } from '../../../supabase/auth/accountGuard.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext, type UserScopedDataContext } from '../../../supabase/userDataClient.ts';
import { callWithKey } from '../../../utils/requestKeys.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import { ACCOUNT_CHANGED, SERVER_TIMEOUT, SERVER_UNAVAILABLE } from './syncCodes.ts';

const CALL_DEADLINE = { ms: 10_000, code: SERVER_TIMEOUT };

export interface ServerCallOptions {
  getContext?: () => Promise<UserScopedDataContext>;
  sessions?: Pick<AccountSessions, 'isAccountScopeCurrent'>;
}

export interface CallContext {
  client: Pick<SupabaseClient, 'rpc'>;
  userId: string;
  expectedAccountScope: AccountScope;
  scoped: ScopedDrawingRepository;
}

export type ServerCalls = ReturnType<typeof createServerCalls>;

export function createServerCalls({ getContext = getUserScopedDataContext, sessions }: ServerCallOptions) {
  async function contextFor(scoped: ScopedDrawingRepository): Promise<CallContext> {
    // Refreshing the session needs a connection too, so it has the same deadline.
    const account = await withDeadline(getContext, CALL_DEADLINE);
    if (account.error !== undefined) throw codedError(account.error);
    const context = { ...account, scoped };
    assertContextCurrent(context);
    return context;
  }

  /** Call this after every wait, and before server data is written to local files. */
  function assertContextCurrent({ expectedAccountScope, scoped }: CallContext): void {
    if (!isSameAccount(scoped.scope?.userId, expectedAccountScope, sessions)) throw codedError(ACCOUNT_CHANGED);
  }

  async function rpc(context: CallContext, procedure: string, parameters: LooseRecord = {}): Promise<LooseRecord> {
    return callProcedure(context.client, procedure, parameters, () => assertContextCurrent(context));
  }

  /** Throws the error in the answer if the call did not succeed. */
  async function rpcOrThrow(context: CallContext, procedure: string, parameters: LooseRecord): Promise<LooseRecord> {
    const answer = await rpc(context, procedure, parameters);
    if (answer.success !== true) throw codedError(serverError(answer));
    return answer;
  }

  return { contextFor, assertContextCurrent, rpc, rpcOrThrow };
}

/**
 * Throws if the call takes too long, but does not abort it: a large document may still arrive, and the next attempt
 * then finds it on the server.
 */
export async function callProcedure(
  client: Pick<SupabaseClient, 'rpc'>,
  procedure: string,
  parameters: LooseRecord,
  assertAccountCurrent: () => void,
): Promise<LooseRecord> {
  const { data, error } = await withDeadline(() => callWithKey(client, procedure, parameters), CALL_DEADLINE);
  assertAccountCurrent();
  if (error) throw codedError(errorTextForPage(error, SERVER_UNAVAILABLE));
  return recordOf(data);
}

export function serverError({ error }: LooseRecord, fallback = SERVER_UNAVAILABLE): string {
  return typeof error === 'string' && error ? error : fallback;
}
