/** The hosted back end's data client, acting as the signed-in user. */
import type { SupabaseClient } from '@supabase/supabase-js';
import { messageOf } from '../../shared/errors/codedError.ts';
import { type AccountScope, authSessionProvider as provider } from './auth/authSessionProvider.ts';
import { ensureFreshSession } from './auth/sessionRefresh.ts';
import { supabase } from './client.ts';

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
  return { client: supabase(), userId: scope.userId, expectedAccountScope: scope };
}
