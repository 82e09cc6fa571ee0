/** Sends requests to the API server for one user, who must stay signed in until the answer arrives. */
import { type AccountSessions, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJson, type RequestJsonOptions, requestJson } from './paidAiServerClient.ts';

export interface AccountRequestOptions {
  requestJsonImpl?: RequestJson;
  accountScopeProviderImpl?: AccountSessions;
}

/**
 * Sends a POST request if there is a body, otherwise GET. Throws "auth_account_changed" if another user has signed in.
 */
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
