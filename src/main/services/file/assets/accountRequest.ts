/** A question to the API server on behalf of one user, who must be the one signed in before it and after it. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJson, requestJson } from '../../ai/server/paidAiServerClient.ts';

export interface AccountRequestOptions {
  requestJsonImpl?: RequestJson;
  accountScopeProviderImpl?: Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
}

export function createAccountRequest({
  requestJsonImpl = requestJson,
  accountScopeProviderImpl: accounts = authSessionProvider,
}: AccountRequestOptions = {}) {
  return async (userId: string, route: string, body: object): Promise<unknown> => {
    // The frozen copy keeps user and generation fixed, so both checks and the request refer to the
    // same sign-in.
    const scope = Object.freeze({ ...accounts.captureAccountScope() });
    const assertCurrent = () => {
      const current = scope.userId === userId && Number.isInteger(scope.generation);
      if (!current || !accounts.isAccountScopeCurrent(scope)) throw codedError('auth_account_changed');
    };
    // If this check fails, nothing has been sent.
    assertCurrent();
    const answer = await requestJsonImpl(route, { method: 'POST', body, expectedAccountScope: scope });
    // The account can change while the request runs. The answer is then dropped and the caller
    // gets auth_account_changed, although the server may already have done the work.
    assertCurrent();
    return answer;
  };
}
