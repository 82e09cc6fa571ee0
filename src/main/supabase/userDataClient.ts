/** The back end's data client for the signed-in user. */
import type { SupabaseClient } from '@supabase/supabase-js';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as provider } from './auth/authSessionProvider.ts';
import { ensureFreshSession } from './auth/sessionRefresh.ts';
import { createAccountClient } from './client.ts';

export type UserScopedDataContext =
  | {
      client: SupabaseClient;
      userId: string;
      /** Check it after every `await`, because the account may change at any time. */
      expectedAccountScope: AccountScope;
      error?: undefined;
    }
  | { error: 'auth_required' | 'auth_unavailable' };

export async function getUserScopedDataContext(): Promise<UserScopedDataContext> {
  const scope = provider.captureAccountScope();
  if (!scope.userId) return { error: 'auth_required' };
  try {
    const session = await ensureFreshSession();
    if (!provider.isAccountScopeCurrent(scope) || provider.getReauthState()) return { error: 'auth_required' };
    // The session hasn't ended, so the server could not be reached. Users who sign out now could not sign in again.
    if (!session) return { error: 'auth_unavailable' };
  } catch (error) {
    console.warn('[userDataClient] session refresh failed:', messageOf(error));
    return { error: 'auth_unavailable' };
  }
  return { client: accountClient(scope), userId: scope.userId, expectedAccountScope: scope };
}

let current: { scope: AccountScope; retryingClient: SupabaseClient; plainClient: SupabaseClient } | null = null;

/**
 * Returns the data client for this account. A request that is delayed or retried during an account change fails instead
 * of being sent as the next user. Set `retry` to false if you have another source for the data, so that failed reads
 * aren't repeated.
 */
export function accountClient(scope: AccountScope, { retry = true } = {}): SupabaseClient {
  if (!current || current.scope.userId !== scope.userId || current.scope.generation !== scope.generation) {
    const accessToken = () => accessTokenOf(scope);
    const [retryingClient, plainClient] = [
      createAccountClient(accessToken),
      createAccountClient(accessToken, { retry: false }),
    ];
    current = { scope, retryingClient, plainClient };
  }
  return retry ? current.retryingClient : current.plainClient;
}

/**
 * Creates a client with its own realtime connection. On a shared connection, all subscribers of a topic share one
 * channel, and the first one to leave would close it for the others.
 */
export function createRealtimeClient(scope: AccountScope): SupabaseClient {
  return createAccountClient(() => accessTokenOf(scope));
}

async function accessTokenOf(scope: AccountScope): Promise<string> {
  const session = provider.isAccountScopeCurrent(scope) ? await ensureFreshSession() : null;
  if (session && provider.isAccountScopeCurrent(scope)) return session.access_token;
  // The client doesn't retry errors with this name.
  throw Object.assign(codedError('auth_account_changed'), { name: 'AbortError' });
}
