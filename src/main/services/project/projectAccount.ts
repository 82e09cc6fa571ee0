/**
 * Whose data an operation works on. It takes its context before its first wait and asks after every one whether that is
 * still current: renewed tokens keep it so, a new sign-in does not, not even one of the same user.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import {
  type AccountScope,
  type AuthSession,
  type AuthSessionProvider,
  authSessionProvider,
  userIdOf,
} from '../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../supabase/userDataClient.ts';

export interface AccountIdentity {
  userId: string | null;
  session: AuthSession | null;
  sessionIncarnation: number;
}

export interface ProjectUserReadContext {
  userId: string;
  client: SupabaseClient;
  session: AuthSession;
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
  function getCurrentAccountIdentity(): AccountIdentity {
    const session = sessions.isCurrentSessionUsable() ? sessions.getCurrentSession() : null;
    return { userId: userIdOf(session), session, sessionIncarnation: sessions.getSessionIncarnation() };
  }

  function getUserReadContext(options?: { retry: boolean }): ProjectUserReadContext | null {
    const { userId, session, sessionIncarnation } = getCurrentAccountIdentity();
    if (!userId || !session) return null;
    return { userId, client: dataClient(sessions.captureAccountScope(), options), session, sessionIncarnation };
  }

  return Object.freeze({
    getCurrentUserId: () => getCurrentAccountIdentity().userId,
    getCurrentAccountIdentity,
    captureAccountScope: sessions.captureAccountScope,
    getUserReadContext,
    getUserWriteContext(): ProjectUserWriteContext | null {
      const context = getUserReadContext();
      return context && { ...context, expectedAccountScope: sessions.captureAccountScope() };
    },
    isContextCurrent(context: Pick<ProjectUserReadContext, 'userId' | 'sessionIncarnation'>): boolean {
      const { userId, sessionIncarnation } = getCurrentAccountIdentity();
      return userId !== null && userId === context.userId && sessionIncarnation === context.sessionIncarnation;
    },
  });
}

/** That of this process. */
export const projectAccount = createProjectAccount();
