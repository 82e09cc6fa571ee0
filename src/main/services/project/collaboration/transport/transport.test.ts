/*
 * Runs the transport against a real WebSocket server on this computer, and the attempt manager
 * against a plain owner object. Each transport test calls connected, which opens the first socket
 * and collects the server's sockets, the transport's reports and the hook calls for the
 * assertions. It also leaves a cleanup function in a shared list that is emptied after each test.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, it, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { createBoardCollaborationConnectionAttemptManager } from './connectAttempts.ts';
import { CollaborationTransport, type TransportReport } from './transport.ts';

const ending: (() => void)[] = [];
afterEach(() => {
  // Emptying the list with splice keeps a cleanup from running again after the next test.
  for (const end of ending.splice(0)) end();
});

/**
 * The first silentSockets sockets get no message from the server; each later one gets a single
 * message at once. With 1, the first socket stays silent and the second is answered.
 */
async function connected({
  silentSockets = 0,
  ...settings
}: {
  silentSockets?: number;
  messageReconnectTimeout?: number;
} = {}) {
  // Port 0 lets the system pick a free port, which is read from the server's address below.
  const server = new WebSocketServer({ port: 0 });
  const sockets: WebSocket[] = [];
  server.on('connection', (socket) => {
    sockets.push(socket);
    if (sockets.length > silentSockets) socket.send(new Uint8Array([9]));
  });
  await once(server, 'listening');
  const reports: TransportReport[] = [];
  const hooks = { onTransport: (event: TransportReport) => void reports.push(event), beforeSocket: vi.fn() };
  const url = `ws://localhost:${(server.address() as AddressInfo).port}`;
  const configuration = { url, WebSocketPolyfill: WebSocket, delay: 10, minDelay: 1, ...settings };
  const transport = new CollaborationTransport(configuration, hooks);
  ending.push(() => {
    transport.destroy();
    for (const socket of sockets) socket.terminate();
    server.close();
  });
  await transport.connect();
  return { transport, sockets, reports, hooks };
}

it('opens the next socket only after the previous one has closed', async () => {
  const { transport, sockets, reports, hooks } = await connected();
  const [first] = sockets;
  // A server that has stopped reading never answers the close.
  (first as unknown as { _socket: { pause(): void } })._socket.pause();
  transport.cleanupWebSocket();
  // Set by hand, because the library's connect returns early while its status is still connected.
  transport.status = 'disconnected' as never;
  await transport.connect();
  // The close goes unanswered for a second, then the socket is terminated, and only then does the
  // next one open.
  expect(reports).toEqual(['retiring-socket', 'retired-socket-timeout', 'retired-socket-closed']);
  expect([sockets.length, hooks.beforeSocket.mock.calls]).toEqual([2, [[1], [2]]]);
});

it('opens another socket if the first one never receives a message', async () => {
  const { sockets } = await connected({ silentSockets: 1, messageReconnectTimeout: 200 });
  expect(sockets.length).toBeGreaterThan(1);
});

it('opens no socket after it was retired', async () => {
  const { transport, sockets } = await connected();
  transport.cleanupWebSocket();
  transport.retire();
  // Called directly, because connect returns false for a retired transport before it gets this
  // far.
  await expect(transport.createWebSocketConnection()).rejects.toThrow('board_collaboration_provider_stale');
  expect([await transport.connect(), sockets.length]).toEqual([false, 1]);
});

it('settles an attempt once, and ignores attempts of older generations', async () => {
  const { createAttempt, settleAttempt } = createBoardCollaborationConnectionAttemptManager<string>({
    connectTimeoutMs: 5,
  });
  const owner = { providerGeneration: 1, connectAttempt: null };
  const first = createAttempt(owner, 'initial', 1);
  await expect(first.promise).rejects.toThrow('board_collaboration_connect_timed_out');
  // The timeout has already settled this attempt, so a late success changes nothing.
  expect(settleAttempt(owner, first, true, 'late')).toBe(false);
  const second = createAttempt(owner, 'initial', 1);
  owner.providerGeneration = 2;
  // The attempt belongs to generation 1, but its owner has moved on to 2.
  expect(settleAttempt(owner, second, true, 'old')).toBe(false);
  const third = createAttempt(owner, 'reconnect', 2);
  expect([settleAttempt(owner, third, true, 'ready'), await third.promise]).toEqual([true, 'ready']);
});
