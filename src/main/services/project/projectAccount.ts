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
import { supabase } from '../../supabase/client.ts';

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
  dataClient = supabase,
} = {}) {
  function getCurrentAccountIdentity(): AccountIdentity {
    const session = sessions.isCurrentSessionUsable() ? sessions.getCurrentSession() : null;
    return { userId: userIdOf(session), session, sessionIncarnation: sessions.getSessionIncarnation() };
  }

  /** `retry`: reads that break off are sent again for up to seven seconds. Not for readers who know another source. */
  function getUserReadContext({ retry = true } = {}): ProjectUserReadContext | null {
    const { userId, session, sessionIncarnation } = getCurrentAccountIdentity();
    if (!userId || !session) return null;
    const token = () => {
      const held = sessions.getCurrentSession();
      return (userIdOf(held) === userId && held ? held : session).access_token;
    };
    return { userId, client: actingWith(token, dataClient(), { retry }), session, sessionIncarnation };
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

/**
 * The shared client sends whatever session it holds, and none while one is being renewed. Row security answers a request
 * without a token with an empty list, which would read as "everything is deleted"; so the user's own token goes along.
 */
function actingWith(token: () => string, client: SupabaseClient, options: { retry: boolean }): SupabaseClient {
  const authorization = () => `Bearer ${token()}`;
  return Object.create(client, {
    from: {
      value(table: string) {
        const query = client.from(table, options);
        query.headers.set('Authorization', authorization());
        return query;
      },
    },
    rpc: {
      value: (procedure: string, args?: Record<string, unknown>) =>
        client.rpc(procedure, args).setHeader('Authorization', authorization()),
    },
  });
}

/** That of this process. */
export const projectAccount = createProjectAccount();
