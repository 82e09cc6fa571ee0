/**
 * Whose data an operation works on. It takes its context before its first wait and asks after every one whether that is
 * still current: renewed tokens keep it so, a new sign-in does not, not even one of the same user.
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
  /** Renewing a session may replace its object, but never this number. */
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

/** That of this process. */
export const projectAccount = createProjectAccount();
