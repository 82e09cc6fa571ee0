/**
 * This page's own connection to the hosted back end, for the bodies of boards. It acts with the token that the main
 * process holds and never renews one: two who renew would end each other's session.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import type { BoardDataClient } from '../../../shared/board/saving/boardDataClient.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** A token that ends sooner may not live until the server reads it. */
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
  // Any read of the project store has the main process renew its session first.
  await invoke('project-session:get');
  const { session } = await invoke('auth:get-session');
  if (!session) throw codedError('auth_session_missing');
  return session.access_token;
}

export const pageDataClient = createPageDataClient();
