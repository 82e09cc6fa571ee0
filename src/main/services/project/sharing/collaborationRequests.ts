/** Sends requests to the collaboration service, each for the sign-in that made it. */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { type AuthSessionProvider, authSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import { httpFetch } from '../../../utils/http.ts';
import { getBoardCollaborationEndpointResolver } from '../collaboration/endpoint/collaborationEndpoint.ts';
import { canSendTokenTo } from '../collaboration/endpoint/serverAddress.ts';

export interface RequestDependencies {
  session?: Pick<AuthSessionProvider, 'getCurrentSession' | 'isCurrentSessionUsable' | 'getSessionIncarnation'>;
  fetchImpl?: typeof fetch;
  resolveBaseUrl?: () => Promise<string | null>;
  /**
   * Takes precedence over the timeout in the request: with 20 here and 5000 there, the deadline is
   * 20 ms.
   */
  timeoutMs?: number;
}

export interface RequestingAccount {
  accessToken: string;
  /** Returns false after any sign-in or sign-out. Refreshed tokens change nothing. */
  isStillSignedIn(): boolean;
}

/**
 * Callers must tell these outcomes apart before they repeat a request: after 'unconfigured' a
 * repeat cannot do anything twice, but after 'timeout' it can.
 */
export type ServerAnswer =
  | { kind: 'answered'; status: number; ok: boolean; isJson: boolean; body: unknown }
  /** Nothing was sent. */
  | { kind: 'unconfigured' }
  /** The server may have carried out the request. */
  | { kind: 'timeout' }
  | { kind: 'failed' };

export interface CollaborationRequest {
  path: string;
  accessToken: string;
  /** Without a body, the request uses GET. */
  body?: object;
  timeoutMs: number;
}

/** Returns null unless the page's account is signed in. */
export function requestingAccount(
  expectedUserId: unknown,
  { session = authSessionProvider }: RequestDependencies = {},
): RequestingAccount | null {
  // The user and the incarnation are captured together now, so that isStillSignedIn can compare
  // later sessions with this moment.
  const held = session.getCurrentSession();
  const userId = userIdOf(held);
  const incarnation = session.getSessionIncarnation();
  // A blank token counts as signed out. The expected user is unchecked input, and the strict
  // comparison with a non-empty id also refuses undefined and null.
  if (!session.isCurrentSessionUsable() || !userId || userId !== expectedUserId || !held?.access_token.trim()) {
    return null;
  }
  return {
    accessToken: held.access_token,
    // Reads the session anew on every call. The user id alone is not enough, because the same user
    // can sign out and in again, which changes the incarnation. Ask this after each wait, before
    // using an answer.
    isStillSignedIn: () =>
      userIdOf(session.getCurrentSession()) === userId && session.getSessionIncarnation() === incarnation,
  };
}

export async function requestCollaborationServer(
  { path, accessToken, body, timeoutMs }: CollaborationRequest,
  {
    fetchImpl = httpFetch as typeof fetch,
    resolveBaseUrl = () => getBoardCollaborationEndpointResolver().resolveHttpBaseUrl(),
    timeoutMs: ms = timeoutMs,
  }: RequestDependencies = {},
): Promise<ServerAnswer> {
  // A resolver that rejects is treated like one that has no address. The deadline starts only
  // after this step.
  const base = await resolveBaseUrl().catch(() => null);
  // The address is checked before the token is put into any header, so a refused address never
  // receives it.
  if (!base || !canSendTokenTo(base)) return { kind: 'unconfigured' };
  const ask = async (signal: AbortSignal): Promise<ServerAnswer> => {
    const headers = { Authorization: `Bearer ${accessToken}`, Accept: 'application/json' };
    const response = await fetchImpl(base + path, {
      signal,
      ...(body
        ? { method: 'POST', headers: { ...headers, 'Content-Type': 'application/json' }, body: JSON.stringify(body) }
        : { headers }),
    });
    const { status, ok } = response;
    // A body that is not JSON still counts as an answer, because the status tells the caller
    // something. Other errors, such as an abort while the body is being read, are passed on so
    // that the outer catch can classify them.
    try {
      return { kind: 'answered', status, ok, isJson: true, body: await response.json() };
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      return { kind: 'answered', status, ok, isJson: false, body: null };
    }
  };
  try {
    // An error status such as 500 does not throw. It comes back as 'answered' with ok false, so
    // 'failed' means that no complete answer arrived.
    return await withDeadline(ask, { ms, code: 'timeout' });
  } catch (error) {
    return { kind: codeOf(error) === 'timeout' ? 'timeout' : 'failed' };
  }
}
