/**
 * Shared code for reading who is currently connected. Only the collaboration service knows this, and it is asked only
 * when a user opens such a list.
 */
import type { z } from 'zod';
import { type RequestDependencies, requestCollaborationServer, requestingAccount } from './collaborationRequests.ts';

const REQUEST_TIMEOUT_MS = 10_000;

export interface PresenceRequest<Answer> {
  path: string;
  expectedUserId: unknown;
  /** Null if no request is needed. */
  body: object | null;
  answer: z.ZodType<Answer>;
}

/** Returns an error code instead of throwing, because screens then simply show nobody and ask again later. */
export async function readPresence<Answer>(
  { path, expectedUserId, body, answer }: PresenceRequest<Answer>,
  surroundings?: RequestDependencies,
): Promise<{ data: Answer | null } | { failure: string }> {
  const account = requestingAccount(expectedUserId, surroundings);
  if (!account) return { failure: 'auth_unavailable' };
  if (!body) return { data: null };
  const { accessToken } = account;
  const received = await requestCollaborationServer(
    { path, accessToken, body, timeoutMs: REQUEST_TIMEOUT_MS },
    surroundings,
  );
  if (received.kind === 'unconfigured') return { failure: 'server_unconfigured' };
  if (received.kind === 'timeout') return { failure: 'timeout' };
  if (received.kind === 'failed') return { failure: 'transport_failed' };
  if (!account.isStillSignedIn()) return { failure: 'account_changed' };
  if (!received.ok) return { failure: `http_${received.status}` };
  const { data, success } = answer.safeParse(received.body);
  return success ? { data } : { failure: 'receipt_invalid' };
}
