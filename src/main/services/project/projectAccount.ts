/**
 * The account whose data an operation uses. The operation captures a context before its first wait and checks after
 * every wait that it is still current. It stays valid after a token refresh, but not after a new sign-in, even by the
 * same user.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import { isSameSignIn } from '../../supabase/auth/accountGuard.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
  userIdOf,
} from '../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../supabase/userDataClient.ts';

export interface ProjectUserReadContext {
  userId: string;
  client: SupabaseClient;
  /** Refreshing a session may replace its object, but never changes this number. */
  sessionIncarnation: number;
}

export interface ProjectUserWriteContext extends ProjectUserReadContext {
  expectedAccountScope: AccountScope;
}

export type ProjectSessions = Pick<
  AuthSessionProvider,
  | 'getCurrentSession'
  | 'isCurrentSessionUsable'
  | 'getSessionIncarnation'
  | 'captureAccountScope'
  | 'isAccountScopeCurrent'
>;

export type ProjectAccount = ReturnType<typeof createProjectAccount>;

export function createProjectAccount({
  sessions = authSessionProvider as ProjectSessions,
  dataClient = accountClient,
} = {}) {
  const getCurrentUserId = () => (sessions.isCurrentSessionUsable() ? userIdOf(sessions.getCurrentSession()) : null);

  function getUserReadContext(options?: { retry: boolean }): ProjectUserReadContext | null {
    const userId = getCurrentUserId();
    if (!userId) return null;
    const client = dataClient(sessions.captureAccountScope(), options);
    return { userId, client, sessionIncarnation: sessions.getSessionIncarnation() };
  }

  return Object.freeze({
    captureAccountScope: sessions.captureAccountScope,
    getUserReadContext,
    getUserWriteContext(): ProjectUserWriteContext | null {
      const context = getUserReadContext();
      return context && { ...context, expectedAccountScope: sessions.captureAccountScope() };
    },
    isContextCurrent: (context: ProjectUserReadContext): boolean => isSameSignIn(context, sessions),
  });
}

/** The instance that the whole process shares. */
export const projectAccount = createProjectAccount();
