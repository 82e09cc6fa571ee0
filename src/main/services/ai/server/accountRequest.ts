/** Requests to the API server on behalf of one user, who must be signed in from the first step to the answer. */
import { type AccountSessions, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJson, type RequestJsonOptions, requestJson } from './paidAiServerClient.ts';

export interface AccountRequestOptions {
  requestJsonImpl?: RequestJson;
  accountScopeProviderImpl?: AccountSessions;
}

/** Sends a POST with a body and a GET without one. Throws "auth_account_changed" when somebody else has signed in. */
export function createAccountRequest({
  requestJsonImpl = requestJson,
  accountScopeProviderImpl: sessions = authSessionProvider,
}: AccountRequestOptions = {}) {
  return async (
    expectedUserId: string,
    route: string,
    body?: object,
    options?: Pick<RequestJsonOptions, 'timeoutMs' | 'headers'>,
  ): Promise<unknown> => {
    const account = createAccountGuard({ expectedUserId, sessions });
    const method = body ? 'POST' : 'GET';
    return account.run(() => requestJsonImpl(route, { ...options, method, body, expectedAccountScope: account.scope }));
  };
}
