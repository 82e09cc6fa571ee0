/** The hosted back end's data client, acting as the signed-in user. */
import type { SupabaseClient } from '@supabase/supabase-js';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as provider } from './auth/authSessionProvider.ts';
import { ensureFreshSession } from './auth/sessionRefresh.ts';
import { createAccountClient } from './client.ts';

export type UserScopedDataContext =
  | {
      client: SupabaseClient;
      userId: string;
      /** To be tested after every wait: an account switch may happen at any time. */
      expectedAccountScope: AccountScope;
      error?: undefined;
    }
  | { error: 'auth_required' | 'auth_unavailable' };

export async function getUserScopedDataContext(): Promise<UserScopedDataContext> {
  const scope = provider.captureAccountScope();
  if (!scope.userId) return { error: 'auth_required' };
  try {
    const session = await ensureFreshSession();
    if (!session || !provider.isAccountScopeCurrent(scope)) return { error: 'auth_required' };
  } catch (error) {
    console.warn('[userDataClient] session refresh failed:', messageOf(error));
    return { error: 'auth_unavailable' };
  }
  return { client: accountClient(scope), userId: scope.userId, expectedAccountScope: scope };
}

let held: { scope: AccountScope; patient: SupabaseClient; prompt: SupabaseClient } | null = null;

/**
 * Made for each account: a request that waits, or is tried again, while the account changes never goes out as the next.
 * Without `retry`, for those who know another source, a read that breaks off has failed at once.
 */
export function accountClient(scope: AccountScope, { retry = true } = {}): SupabaseClient {
  if (!held || held.scope.userId !== scope.userId || held.scope.generation !== scope.generation) {
    const accessToken = () => accessTokenOf(scope);
    const [patient, prompt] = [createAccountClient(accessToken), createAccountClient(accessToken, { retry: false })];
    held = { scope, patient, prompt };
  }
  return retry ? held.patient : held.prompt;
}

/**
 * With a realtime connection of its own. On one connection the same topic is one channel, whoever asks for it, and whoever
 * leaves it ends it for the others.
 */
export function createRealtimeClient(scope: AccountScope): SupabaseClient {
  return createAccountClient(() => accessTokenOf(scope));
}

async function accessTokenOf(scope: AccountScope): Promise<string> {
  const session = provider.isAccountScopeCurrent(scope) ? await ensureFreshSession() : null;
  if (session && provider.isAccountScopeCurrent(scope)) return session.access_token;
  // By this name the client knows that trying again is of no use.
  throw Object.assign(codedError('auth_account_changed'), { name: 'AbortError' });
}
