/**
 * Keys for requests that create something. If the answer is lost, the user sends the same request again. The server then
 * recognizes its key and does not create a second item.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { SupabaseClient } from '@supabase/supabase-js';
import type { LooseRecord } from '../../shared/records/looseValues.ts';

/** Later, the user has probably seen the first item and wants another one. */
const REPEAT_MS = 10 * 60_000;

interface RequestKey {
  key: string;
  createdAt: number;
}

export function createRequestKeys() {
  const failed = new Map<string, RequestKey>();

  /** `send` must throw if there was no answer. Two requests at the same time get different keys. */
  return async function withRequestKey<Answer>(request: object, send: (key: string) => Promise<Answer>) {
    // The request may contain a password.
    const name = createHash('sha256').update(JSON.stringify(request)).digest('hex');
    const earlier = failed.get(name);
    failed.delete(name);
    const isRepeated = earlier !== undefined && Date.now() - earlier.createdAt < REPEAT_MS;
    const current = isRepeated ? earlier : { key: randomUUID(), createdAt: Date.now() };
    try {
      return await send(current.key);
    } catch (error) {
      failed.set(name, current);
      throw error;
    }
  };
}

/** Calls a procedure of the back end. Older back ends don't know the parameter `p_key`, so they get the call without it. */
export async function callWithKey(client: Pick<SupabaseClient, 'rpc'>, procedure: string, parameters: LooseRecord) {
  const answer = await client.rpc(procedure, parameters);
  const { p_key, ...others } = parameters;
  return p_key !== undefined && answer.error?.code === 'PGRST202' ? client.rpc(procedure, others) : answer;
}
