/**
 * Finds the current address of the collaboration server by asking the API server. Installed programs only know the
 * address of the API server, and the collaboration server can be moved to another one.
 */

import { withDeadline } from '../../../../../shared/async/deadline.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { httpFetch } from '../../../../utils/http.ts';
import {
  addressOverride,
  apiAddresses,
  type Environment,
  httpBaseUrlFromWebSocketUrl,
  normalizeExplicitWebSocketUrl,
  resolveBoardCollaborationWebSocketUrl,
} from './serverAddress.ts';

const ENDPOINT_PATH = '/api/collaboration/endpoint';
const ANSWER_TTL_MS = 60_000;
const MIN_REFRESH_INTERVAL_MS = 10_000;
const REQUEST_TIMEOUT_MS = 5_000;

interface BoardCollaborationEndpointAnswer {
  /** Null if it has the same address as the API server. */
  webSocketUrl: string | null;
  checkedAt: number;
}

export interface EndpointResolverOptions {
  env?: Environment;
  fetchImpl?: typeof fetch;
  now?: () => number;
  timeoutMs?: number;
}

export type BoardCollaborationEndpointResolver = ReturnType<typeof createBoardCollaborationEndpointResolver>;

export function createBoardCollaborationEndpointResolver({
  env = process.env,
  fetchImpl = httpFetch as typeof fetch,
  now = Date.now,
  timeoutMs = REQUEST_TIMEOUT_MS,
}: EndpointResolverOptions = {}) {
  let answer: BoardCollaborationEndpointAnswer | null = null;
  let askedAt = Number.NEGATIVE_INFINITY;
  let asking: Promise<void> | null = null;

  const isFresh = () => answer !== null && now() - answer.checkedAt < ANSWER_TTL_MS;
  const mayAsk = () => now() - askedAt >= MIN_REFRESH_INTERVAL_MS;

  function refresh(): Promise<void> {
    asking ??= ask().finally(() => {
      asking = null;
    });
    return asking;
  }

  async function ask(): Promise<void> {
    askedAt = now();
    const apiBase = resolveApiBaseUrl(env);
    if (!apiBase) return;
    try {
      const webSocketUrl = await withDeadline(
        (signal) => readEndpoint(`${apiBase}${ENDPOINT_PATH}`, fetchImpl, signal),
        {
          ms: timeoutMs,
          code: 'board_collaboration_endpoint_timeout',
        },
      );
      answer = { webSocketUrl, checkedAt: now() };
    } catch {
      // Keep the last known address, or the default one: the collaboration server may work although the API does not.
    }
  }

  function refreshSoon(): boolean {
    if (addressOverride(env) || asking || !mayAsk()) return false;
    void refresh();
    return true;
  }

  return Object.freeze({
    refreshSoon,
    currentWebSocketUrl(): string {
      if (!addressOverride(env) && !isFresh()) refreshSoon();
      return (!addressOverride(env) && answer?.webSocketUrl) || resolveBoardCollaborationWebSocketUrl(env);
    },
    /** Returns null if no server is configured. */
    async resolveHttpBaseUrl(): Promise<string | null> {
      if (addressOverride(env)) return resolveApiBaseUrl(env);
      if (!isFresh() && (asking || mayAsk())) await refresh();
      return answer?.webSocketUrl ? httpBaseUrlFromWebSocketUrl(answer.webSocketUrl) : resolveApiBaseUrl(env);
    },
  });
}

let resolver: BoardCollaborationEndpointResolver | null = null;

/** Shared by all connections, so that sockets and requests use the same server. */
export function getBoardCollaborationEndpointResolver(): BoardCollaborationEndpointResolver {
  resolver ??= createBoardCollaborationEndpointResolver();
  return resolver;
}

function resolveApiBaseUrl(env: Environment): string | null {
  const address = apiAddresses(env).find((value) => /^https?:\/\//i.test(value));
  return address?.replace(/\/+$/, '') ?? null;
}

async function readEndpoint(url: string, fetchImpl: typeof fetch, signal: AbortSignal): Promise<string | null> {
  const response = await fetchImpl(url, { headers: { Accept: 'application/json' }, signal });
  if (response.status === 404) {
    // Read the body, otherwise the HTTP connection cannot be reused.
    await response.arrayBuffer();
    return null;
  }
  if (!response.ok) throw new Error(`The server answered ${response.status}.`);
  return normalizeExplicitWebSocketUrl(recordOf(await response.json()).webSocketUrl);
}
