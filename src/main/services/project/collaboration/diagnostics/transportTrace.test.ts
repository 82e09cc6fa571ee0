import { once } from 'node:events';
import fs from 'node:fs';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { createBoardCollaborationTransportTrace } from './transportTrace.ts';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'transport-trace-'));
const filePath = path.join(folder, 'trace.jsonl');
let server: WebSocketServer;

beforeAll(async () => {
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
});
afterAll(() => {
  server.close();
  fs.rmSync(folder, { recursive: true });
});

const connect = () => new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
const lines = (file = filePath) =>
  fs
    .readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as Record<string, unknown>);

it('logs the events of a socket, and restores its methods', async () => {
  fs.writeFileSync(filePath, '{"event":"of the last run"}\n');
  const trace = createBoardCollaborationTransportTrace({ filePath });
  const socket = connect();
  trace.observeSocket(socket, 3);
  trace.observeSocket(socket, 3);
  await once(socket, 'open');
  trace.bindServerSocket(socket, '0b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c');
  socket.close(1000);
  await once(socket, 'close');
  expect([Object.hasOwn(socket, 'emit'), Object.hasOwn(socket, 'close')]).toEqual([false, false]);
  await trace.stop();
  const events = lines().map(({ event }) => event);
  expect(events).toEqual(expect.arrayContaining(['created', 'upgraded', 'opened', 'server-socket', 'close-request']));
  expect([events[0], events.filter((event) => event === 'created').length, events.at(-1)]).toEqual([
    'started',
    1,
    'stopped',
  ]);
  expect(lines().find(({ event }) => event === 'closed')).toMatchObject({ socket: 1, generation: 3, code: 1000 });
  expect(lines(`${filePath}.previous`)).toEqual([{ event: 'of the last run' }]);
  expect(fs.statSync(filePath).mode & 0o777).toBe(0o600);
});

it.each([
  ['byte-limit', { maxBytes: 300 }],
  [
    'duration-limit',
    {
      clock: (() => {
        let now = 0;
        return () => (now += 1_000_000);
      })(),
    },
  ],
])('stops at the %s', async (reason, limits) => {
  const trace = createBoardCollaborationTransportTrace({ filePath, ...limits });
  const socket = connect();
  trace.observeSocket(socket, 1);
  for (let attempt = 0; attempt < 9; attempt += 1) {
    trace.reconnect({ event: 'start', attempt, generation: 1, durationMs: 0, reason: 'forced' });
  }
  await trace.flush();
  expect(lines().at(-1)).toMatchObject({ event: 'stopped', reason });
  socket.on('error', () => {}).terminate();
});
