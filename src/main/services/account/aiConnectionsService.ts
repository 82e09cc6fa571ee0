/** Lists the AI programs that are connected to the account, and disconnects them. The server stores the connections. */
import type { AiConnection, AiConnectionsAnswer, AiConnectionsCalls } from '../../../shared/channels/aiConnections.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { type AccountSessions, createAccountGuard, runWhileCurrent } from '../../supabase/auth/accountGuard.ts';
import { type RequestJson, type RequestJsonOptions, requestJson as sendJson } from '../ai/server/paidAiServerClient.ts';

export const AI_CONNECTIONS_ROUTE = '/api/account/ai-connections';
/**
 * Used both when the page belongs to another account and when the account changes while a request
 * is running, so the page handles one code for the two cases.
 */
const ACCOUNT_CHANGED: AiConnectionsAnswer = { success: false, error: 'project_write_account_changed' };

export interface AiConnectionsOptions {
  accountProvider?: AccountSessions;
  requestJson?: RequestJson;
}

export function register(channels: AppChannels, options?: AiConnectionsOptions): void {
  const { list, revoke } = createAiConnectionsHandlers(options);
  channels.handle(IPC_CHANNELS.AI_CONNECTIONS.LIST, list);
  channels.handle(IPC_CHANNELS.AI_CONNECTIONS.REVOKE, revoke);
}

export function createAiConnectionsHandlers({
  accountProvider: sessions,
  requestJson = sendJson,
}: AiConnectionsOptions = {}) {
  // Both handlers go through here. The method and body differ, but the account checks, the reading
  // of the answer and the error codes are the same, and failures of the exchange come back as an
  // answer and not as a rejection.
  async function request(
    userId: string | undefined,
    exchange: Pick<RequestJsonOptions, 'method' | 'body'>,
  ): Promise<AiConnectionsAnswer> {
    // The guard is made anew for each request, so the scope is that of the account signed in when
    // the request starts.
    const { scope, isCurrent } = createAccountGuard({ sessions });
    const signedInUserId = scope.userId;
    if (!signedInUserId) return { success: false, error: 'ai_connections_auth_required' };
    // An undefined userId skips the comparison, and the request then applies to the signed-in
    // account. Only list can get here without one.
    if (userId !== undefined && userId !== signedInUserId) return ACCOUNT_CHANGED;
    const send = async (): Promise<AiConnectionsAnswer> => {
      const answer = await requestJson(AI_CONNECTIONS_ROUTE, { ...exchange, expectedAccountScope: scope });
      const { connections } = (answer ?? {}) as { connections?: AiConnection[] };
      // A missing or malformed list becomes an empty one and still counts as success. The entries
      // themselves aren't checked.
      return { success: true, userId: signedInUserId, connections: Array.isArray(connections) ? connections : [] };
    };
    try {
      return await runWhileCurrent(isCurrent, send, () => ACCOUNT_CHANGED);
    } catch (error) {
      // Prefers the error's code, then its message. An empty string falls through to the next
      // choice, so the page gets a non-empty error.
      return { success: false, error: codeOf(error) || messageOf(error) || 'ai_connections_request_failed' };
    }
  }

  return Object.freeze({
    list: (payload: AiConnectionsCalls['ai-connections:list']['argument']) =>
      request(payload?.userId, { method: 'GET' }),

    /** Rejects requests from a page that was opened for another account. */
    async revoke(payload: AiConnectionsCalls['ai-connections:revoke']['argument']): Promise<AiConnectionsAnswer> {
      // This has to come before request, which accepts an undefined userId. Without it, a revoke
      // that names no account would disconnect a program from whichever account is signed in.
      if (typeof payload?.userId !== 'string') return ACCOUNT_CHANGED;
      if (typeof payload.name !== 'string') return { success: false, error: 'ai_connections_payload_invalid' };
      return request(payload.userId, { method: 'POST', body: { revoke: payload.name } });
    },
  });
}
