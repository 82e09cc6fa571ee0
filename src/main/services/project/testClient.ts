/** For tests: the real client of the back end with prepared answers, so that its behavior is tested too. */
import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import type { AuthSession } from '../../supabase/auth/authSessionProvider.ts';
import { createProjectAccount, type ProjectSessions } from './projectAccount.ts';
import type { ProjectParts } from './projectParts.ts';

export interface TestCall {
  /** The name of a table or procedure. */
  name: string;
  query: URLSearchParams;
  body: Record<string, unknown> | null;
}

/** An array is sent with its count, like the server does. Everything else is sent unchanged. */
export type TestAnswer = readonly object[] | Response | Record<string, unknown>;

export function clientAnswering(answer: (call: TestCall) => TestAnswer): { client: SupabaseClient; calls: TestCall[] } {
  const calls: TestCall[] = [];
  const fetch = async (input: URL | RequestInfo, init?: RequestInit) => {
    const { pathname, searchParams } = new URL(String(input));
    const call = {
      name: pathname.replace(/^.*\/(?=\w+$)/, ''),
      query: searchParams,
      body: init?.body ? JSON.parse(String(init.body)) : null,
    };
    calls.push(call);
    const answered = answer(call);
    if (answered instanceof Response) return answered;
    const range = Array.isArray(answered) ? `*/${answered.length}` : '*/*';
    return Response.json(answered, { headers: { 'content-range': range } });
  };
  const client = createClient('http://back-end.test', 'key', { auth: { persistSession: false }, global: { fetch } });
  return { client, calls };
}

export function refusal(message: string, code = 'P0001'): Response {
  return Response.json({ message, code, details: null, hint: null }, { status: 400 });
}

/** Creates a signed-in user who can sign in again. */
export function createTestSessions(userId = 'user-1') {
  const sessionOf = (token: string) => ({ access_token: token, user: { id: userId } }) as AuthSession;
  const held = { session: sessionOf('first') as AuthSession | null, usable: true, incarnation: 1, generation: 0 };
  const sessions: ProjectSessions = {
    getCurrentSession: () => held.session,
    isCurrentSessionUsable: () => held.usable && held.session !== null,
    getSessionIncarnation: () => held.incarnation,
    captureAccountScope: () => ({ userId: held.session?.user.id ?? null, generation: held.generation }),
    isAccountScopeCurrent: (scope) => scope?.generation === held.generation,
  };
  return {
    held,
    sessions,
    /** Replaces the session object, as a token refresh does. */
    renew: () => {
      held.session = sessionOf('renewed');
    },
    signInAgain: () => {
      held.session = sessionOf('again');
      held.incarnation += 1;
    },
  };
}

export function testParts(answer: (call: TestCall) => TestAnswer) {
  const { client, calls } = clientAnswering(answer);
  const signedIn = createTestSessions();
  const account = createProjectAccount({ sessions: signedIn.sessions, dataClient: () => client });
  const runRemoteProjectWrite: ProjectParts['runRemoteProjectWrite'] = async ({ write }) => write();
  return { ...signedIn, account, runRemoteProjectWrite, calls };
}
