import { codedError } from '../../../shared/errors/codedError.ts';
import { isUuid } from '../../../shared/records/shapes.ts';
import { type AccountSessions, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { type RequestJson, requestJson as sendJson } from '../ai/server/paidAiServerClient.ts';

export interface CatalogClientOptions {
  requestJson?: RequestJson;
  sessions?: AccountSessions | undefined;
}

/** Sends requests to a catalog of the API server, each for the account that was signed in when it began. */
export function createCatalogRequest({ requestJson = sendJson, sessions }: CatalogClientOptions = {}) {
  return async (path: string, body?: object): Promise<unknown> => {
    const account = createAccountGuard(sessions && { sessions });
    if (!isUuid(account.scope.userId) || !account.isCurrent()) throw codedError('not_authenticated');
    const request = body ? { method: 'POST', body } : { method: 'GET' };
    return account.run(() => requestJson(path, { ...request, expectedAccountScope: account.scope }));
  };
}
