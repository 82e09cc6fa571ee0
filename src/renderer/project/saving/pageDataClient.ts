/**
 * The page's own connection to the hosted back end, used to save boards. It uses the access token of the main process and
 * never refreshes it: if two clients refresh, each one ends the other's session.
 */
import type { BoardDataClient } from '../../../shared/board/saving/boardDataClient.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { parsedJson } from '../../../shared/records/looseValues.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** A token that expires sooner might expire on the way to the server. */
const LEAST_LIFE_MS = 60_000;
const ANSWER_LIMIT_MS = 60_000;

/** Doesn't use the back end's client library, which takes several times longer to convert a large board to JSON. */
export function createPageDataClient({ invoke = invokeMain }: { invoke?: InvokeMain } = {}): BoardDataClient {
  return {
    async rpc(procedure, args) {
      const [{ url, anonKey }, token] = await Promise.all([invoke('supabase:get-config'), readToken(invoke)]);
      if (!url || !anonKey) throw codedError('back_end_unconfigured');
      const response = await fetch(new URL(`/rest/v1/rpc/${procedure}`, url), {
        method: 'POST',
        headers: { apikey: anonKey, authorization: `Bearer ${token}`, 'content-type': 'application/json' },
        body: JSON.stringify(args),
        signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
      });
      const text = await response.text();
      const answer = parsedJson(text);
      // A gateway may answer with a page instead of JSON.
      return response.ok ? { data: answer, error: null } : { data: null, error: answer ?? { message: text } };
    },
  };
}

async function readToken(invoke: InvokeMain): Promise<string> {
  const held = (await invoke('auth:get-session')).session;
  if (held && (held.expires_at ?? Number.POSITIVE_INFINITY) * 1000 - Date.now() > LEAST_LIFE_MS) {
    return held.access_token;
  }
  // The main process refreshes its token before any read of the project store.
  await invoke('project-session:get');
  const { session } = await invoke('auth:get-session');
  if (!session) throw codedError('auth_session_missing');
  return session.access_token;
}

export const pageDataClient = createPageDataClient();
