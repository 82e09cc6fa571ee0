/** Sends error rows of a signed-in account to the telemetry route. */
import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import { readReceipt } from '../../../shared/records/exactRecord.ts';
import { uuid, wholeNumber } from '../../../shared/records/shapes.ts';
import { type AccountSessions, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import type { RequestJson } from '../ai/server/paidAiServerClient.ts';

export const ERROR_LOG_INGEST_ROUTE = '/api/telemetry/error-logs';

export interface ErrorLogServerClient {
  insert(entry: { id: string; [detail: string]: unknown }): Promise<ErrorCount>;
  increment(id: string): Promise<ErrorCount>;
}

type ErrorCount = Readonly<{ id: string; count: number }>;

const signedInScope = z.object({ userId: uuid, generation: wholeNumber() });
const receiptShape = z.strictObject({
  success: z.literal(true),
  operation: z.enum(['insert', 'increment']),
  id: z.string(),
  count: wholeNumber(1),
});

export function createErrorLogServerClient({
  requestJsonImpl,
  accountScopeProviderImpl: sessions,
}: {
  requestJsonImpl: RequestJson;
  accountScopeProviderImpl: AccountSessions;
}): ErrorLogServerClient {
  async function send(operation: 'insert' | 'increment', entry: { id: string }): Promise<ErrorCount> {
    const account = createAccountGuard({ sessions });
    const { scope: expectedAccountScope } = account;
    const isSignedIn = signedInScope.safeParse(expectedAccountScope).success && account.isCurrent();
    if (!isSignedIn) throw codedError('not_authenticated');
    const body = { operation, ...entry };
    const answer = await account.run(() =>
      requestJsonImpl(ERROR_LOG_INGEST_ROUTE, { method: 'POST', body, expectedAccountScope }),
    );
    const { id, count } = readReceipt(receiptShape, answer, { operation, id: entry.id }, () =>
      codedError('error_log_response_invalid'),
    );
    return Object.freeze({ id, count });
  }

  return Object.freeze<ErrorLogServerClient>({
    insert: (entry) => send('insert', entry),
    increment: (id) => send('increment', { id }),
  });
}
