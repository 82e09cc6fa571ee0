/**
 * The page's own connection to the hosted back end, used to save boards. It uses the access token of the main process and
 * never refreshes it: if two clients refresh, each one ends the other's session.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import type { BoardDataClient } from '../../../shared/board/saving/boardDataClient.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** A token that expires sooner might expire on the way to the server. */
const LEAST_LIFE_MS = 60_000;
const ANSWER_LIMIT_MS = 60_000;

export function createPageDataClient({ invoke = invokeMain }: { invoke?: InvokeMain } = {}): BoardDataClient {
  let client: Promise<SupabaseClient> | null = null;

  async function connect(): Promise<SupabaseClient> {
    const [{ createClient }, { url, anonKey }] = await Promise.all([
      import('@supabase/supabase-js'),
      invoke('supabase:get-config'),
    ]);
    if (!url || !anonKey) throw codedError('back_end_unconfigured');
    return createClient(url, anonKey, { accessToken: () => readToken(invoke) });
  }

  return {
    async rpc(procedure, args) {
      client ??= connect().catch((error) => {
        client = null;
        throw error;
      });
      const connected = await client;
      return connected.rpc(procedure, args).abortSignal(AbortSignal.timeout(ANSWER_LIMIT_MS));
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
