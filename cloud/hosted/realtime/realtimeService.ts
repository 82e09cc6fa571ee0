import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import type { Cloud } from '../../contract.ts';
import { type ConnectionOptions, serveClient, TOPIC_PREFIX } from './connection.ts';
import { jsonBroadcast } from './frames.ts';
import { createRooms, roomOf } from './rooms.ts';
import { announceRowChange, type RowChange } from './rowChanges.ts';

export interface RealtimeService {
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  broadcast: Cloud['broadcast'];
  close(): Promise<void>;
}

/** Channels with broadcasts, presence and notices of changed rows, in the protocol of the official client. */
export async function createRealtimeService(
  options: Omit<ConnectionOptions, 'apiKey' | 'rooms'>,
): Promise<RealtimeService> {
  const { database } = options;
  const server = new WebSocketServer({ noServer: true });
  const rooms = createRooms();

  function accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const apiKey = new URL(request.url ?? '/', 'http://localhost').searchParams.get('apikey') ?? '';
    server.handleUpgrade(request, socket, head, (client) => serveClient(client, { ...options, apiKey, rooms }));
  }

  const broadcast: Cloud['broadcast'] = (topic, event, payload) =>
    rooms.broadcast(roomOf(topic, true), jsonBroadcast(TOPIC_PREFIX + topic, event, payload), null);

  /** What transactions left to be told, in their order. One pass at a time keeps it. */
  async function tellOutgoing() {
    const outgoing = await database.sql<{ kind: string; body: Record<string, unknown> }>(
      'with taken as (delete from realtime.outgoing returning *) select kind, body from taken order by id',
    );
    for (const { kind, body } of outgoing) {
      if (kind === 'change') await announceRowChange(database, rooms.members(), body as unknown as RowChange);
      else {
        const { topic, event, payload, private: isPrivate } = body;
        const message = jsonBroadcast(`${TOPIC_PREFIX}${topic}`, String(event), payload);
        rooms.broadcast(roomOf(String(topic), Boolean(isPrivate)), message, null);
      }
    }
  }
  let telling = Promise.resolve();
  await database.listen('realtime_outgoing', () => {
    telling = telling.then(tellOutgoing).catch((error) => console.error('[cloud] realtime notices:', error));
  });

  return {
    accept,
    broadcast,
    async close() {
      for (const client of server.clients) client.terminate();
      server.close();
      await telling;
    },
  };
}
