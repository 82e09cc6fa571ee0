/** Asks the API server which collaboration server handles a board, if there are several. */

import { z } from 'zod';
import { withDeadline } from '../../../../../shared/async/deadline.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { httpFetch } from '../../../../utils/http.ts';
import { serverNow } from '../../../../utils/serverClock.ts';
import { protocolError } from '../inputs.ts';
import {
  apiAddresses,
  canSendTokenTo,
  type Environment,
  hasLogin,
  normalizeIssuedBoardCollaborationWebSocketUrl,
  parseUrl,
} from './serverAddress.ts';

const ROUTE_PATH = '/api/collaboration/route';
const REQUEST_TIMEOUT_MS = 10_000;

export interface BoardCollaborationRoute {
  readonly webSocketUrl: string;
  readonly expiresAt: string;
}

export interface RouteRequest {
  boardId: ProjectId;
  accessToken: string;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
  env?: Environment;
  now?: () => number;
}

const routeAnswer = z.strictObject({ webSocketUrl: z.string(), expiresAt: z.string().min(1) });

export function isBoardCollaborationShardRoutingEnabled(env: Environment = process.env): boolean {
  return env.BOARD_COLLABORATION_SHARD_ROUTING_ENABLED === '1';
}

export async function requestBoardCollaborationRoute({
  boardId,
  accessToken,
  fetchImpl = httpFetch as typeof fetch,
  timeoutMs = REQUEST_TIMEOUT_MS,
  env = process.env,
  now = serverNow,
}: RouteRequest): Promise<BoardCollaborationRoute> {
  if (!boardId || boardId.trim() !== boardId) throw protocolError('board_collaboration_board_id_invalid');
  if (!accessToken.trim()) throw protocolError('board_collaboration_auth_unavailable');
  const apiBase = resolveRouteBase(env);
  if (!apiBase) throw protocolError('board_collaboration_route_unavailable');
  const ask = async (signal: AbortSignal) => {
    const response = await fetchImpl(`${apiBase}${ROUTE_PATH}`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${accessToken}`,
        'Content-Type': 'application/json',
        Accept: 'application/json',
      },
      body: JSON.stringify({ boardId }),
      signal,
    });
    return readRoute(response, now());
  };
  try {
    return await withDeadline(ask, { ms: timeoutMs, code: 'board_collaboration_route_timeout' });
  } catch (error) {
    throw codeOf(error)?.startsWith('board_collaboration_')
      ? error
      : protocolError('board_collaboration_route_unavailable');
  }
}

async function readRoute(response: Response, now: number): Promise<BoardCollaborationRoute> {
  const payload: unknown = await response.json().catch((error) => {
    throw error instanceof SyntaxError ? protocolError('board_collaboration_route_invalid') : error;
  });
  if (!response.ok) {
    const { error } = recordOf(payload);
    const isKnown = typeof error === 'string' && error.startsWith('board_collaboration_');
    throw protocolError(isKnown ? error : 'board_collaboration_route_unavailable');
  }
  const answer = routeAnswer.safeParse(payload);
  const expiresAt = Date.parse(answer.data?.expiresAt ?? '');
  if (!answer.success || !(expiresAt > now)) throw protocolError('board_collaboration_route_invalid');
  return Object.freeze({
    webSocketUrl: normalizeIssuedBoardCollaborationWebSocketUrl(answer.data.webSocketUrl),
    expiresAt: new Date(expiresAt).toISOString(),
  });
}

/** Skips invalid addresses. */
function resolveRouteBase(env: Environment): string | null {
  for (const value of apiAddresses(env)) {
    const url = parseUrl(value);
    if (url && canSendTokenTo(value) && !hasLogin(url)) return (url.origin + url.pathname).replace(/\/+$/, '');
  }
  return null;
}
