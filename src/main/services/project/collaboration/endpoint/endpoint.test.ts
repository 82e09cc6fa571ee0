import { expect, it, vi } from 'vitest';
import { createBoardCollaborationEndpointResolver } from './collaborationEndpoint.ts';
import { requestBoardCollaborationRoute } from './collaborationRoute.ts';
import { resolveBoardCollaborationWebSocketUrl } from './serverAddress.ts';

const API = { PUBLIC_API_BASE_URL: 'https://api.example/v1/' };

it.each([
  [{ BOARD_COLLABORATION_WEBSOCKET_URL: 'ws://localhost:81/api/collaboration' }, 'ws://localhost:81/api/collaboration'],
  [{ BOARD_COLLABORATION_WEBSOCKET_URL: 'ws://rooms.example/api/collaboration' }, null],
  [{ BOARD_COLLABORATION_WEBSOCKET_URL: 'wss://rooms.example/api/collaboration/' }, null],
  [{ BOARD_COLLABORATION_WEBSOCKET_URL: 'wss://rooms.example/api/collaboration?' }, null],
  [{ BOARD_COLLABORATION_WEBSOCKET_URL: 'wss://a:b@rooms.example/api/collaboration' }, null],
  [{ PAID_AI_SERVER_BASE_URL: ' ', ...API }, 'wss://api.example/api/collaboration'],
  [{ PAID_AI_SERVER_BASE_URL: 'http://api.example', ...API }, null],
  [{}, null],
])('resolves %j to %s', (env, address) => {
  const resolve = () => resolveBoardCollaborationWebSocketUrl(env);
  if (address) expect(resolve()).toBe(address);
  else expect(resolve).toThrow('board_collaboration_server_not_configured');
});

it('follows a server that moved, limits its requests, and keeps the last address if the request fails', async () => {
  const clock = { now: 0 };
  const moved = { webSocketUrl: 'wss://rooms.example/api/collaboration' };
  const fetchImpl = vi.fn(async () => Response.json(moved));
  const resolver = createBoardCollaborationEndpointResolver({ env: API, fetchImpl, now: () => clock.now });
  expect(resolver.currentWebSocketUrl()).toBe('wss://api.example/api/collaboration');
  expect(await resolver.resolveHttpBaseUrl()).toBe('https://rooms.example');
  expect(resolver.currentWebSocketUrl()).toBe(moved.webSocketUrl);
  expect(resolver.refreshSoon()).toBe(false);
  clock.now = 70_000;
  fetchImpl.mockRejectedValueOnce(new Error('down'));
  expect(await resolver.resolveHttpBaseUrl()).toBe('https://rooms.example');
  clock.now = 80_000;
  fetchImpl.mockResolvedValueOnce(new Response('', { status: 404 }) as never);
  expect(await resolver.resolveHttpBaseUrl()).toBe('https://api.example/v1');
  expect(fetchImpl).toHaveBeenCalledTimes(3);
});

const route = { webSocketUrl: 'wss://rooms.example/api/collaboration?route=t', expiresAt: '2030-01-01T00:00:00Z' };

it.each([
  ['a good answer', Response.json(route), '2030-01-01T00:00:00.000Z'],
  ['an unknown key', Response.json({ ...route, more: 1 }), 'board_collaboration_route_invalid'],
  ['an expired route', Response.json({ ...route, expiresAt: '2020-01-01' }), 'board_collaboration_route_invalid'],
  [
    'two tokens',
    Response.json({ ...route, webSocketUrl: `${route.webSocketUrl}&route=u` }),
    'board_collaboration_route_invalid',
  ],
  [
    'a refusal',
    Response.json({ error: 'board_collaboration_board_gone' }, { status: 403 }),
    'board_collaboration_board_gone',
  ],
  ['a page of a proxy', new Response('<html>', { status: 502 }), 'board_collaboration_route_invalid'],
  ['no line', new Error('offline'), 'board_collaboration_route_unavailable'],
])('requests the route of a board: %s', async (_case, answer, outcome) => {
  const fetchImpl = async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const request = { boardId: 'b', accessToken: 't', env: API, fetchImpl, now: () => Date.parse('2026-01-01') };
  expect(
    await requestBoardCollaborationRoute(request).then(
      ({ expiresAt }) => expiresAt,
      ({ code }) => code,
    ),
  ).toBe(outcome);
});
