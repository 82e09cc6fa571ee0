import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import type { Cloud } from '../../contract.ts';
import { type ConnectionOptions, serveClient, TOPIC_PREFIX } from './connection.ts';
import { jsonBroadcast } from './frames.ts';
import type { Member } from './member.ts';
import { readRightsOfCallers, readVersion } from './rights.ts';
import { createRooms, roomOf } from './rooms.ts';
import { announceRowChange, type RowChange } from './rowChanges.ts';

/**
 * Interval for checking access rights, which change in the database. Most changes also send a notification, which
 * starts a check immediately.
 */
const CHECK_INTERVAL_MS = 2_000;

export interface RealtimeService {
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  broadcast: Cloud['broadcast'];
  close(): Promise<void>;
}

/** Realtime channels with broadcasts, presence and row changes, compatible with the official client library. */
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

  let checked: { version?: string | undefined; members: Member[] } = { members: [] };

  /** Removes members who have lost their rights, so that they don't receive messages over an old connection. */
  async function checkRights() {
    const members = rooms.members().filter(({ isPrivate }) => isPrivate);
    const isKnown = members.every((member) => checked.members.includes(member));
    if (isKnown && (!members.length || (await readVersion(database)) === checked.version)) return;
    const asking = members.map((member) => ({ caller: member.caller, topic: member.topic.slice(TOPIC_PREFIX.length) }));
    const { rights, version } = await readRightsOfCallers(database, asking);
    checked = { version, members };
    members.forEach((member, index) => {
      // Skip connections that changed to another account meanwhile: their rights were read at that time.
      if (member.caller === asking[index]?.caller) member.changeRights(rights[index] ?? { listen: [], send: [] });
    });
  }

  /**
   * Sends the events that transactions have queued. Must not run twice at the same time, or events could change their
   * order.
   */
  async function sendOutgoing() {
    const outgoing = await database.sql<{ kind: string; body: Record<string, unknown> }>(
      'with taken as (delete from realtime.outgoing returning *) select kind, body from taken order by id',
    );
    if (outgoing.some(({ kind }) => kind === 'message')) await checkRights();
    for (const { kind, body } of outgoing) {
      if (kind === 'change') await announceRowChange(database, rooms.members(), body as unknown as RowChange);
      else {
        const { topic, event, payload, private: isPrivate } = body;
        const message = jsonBroadcast(`${TOPIC_PREFIX}${topic}`, String(event), payload);
        rooms.broadcast(roomOf(String(topic), Boolean(isPrivate)), message, null);
      }
    }
  }
  let queue = Promise.resolve();
  const enqueue = (work: () => Promise<void>) => {
    queue = queue.then(work).catch((error) => console.error('[cloud] realtime:', error));
  };
  await database.listen('realtime_outgoing', () => enqueue(sendOutgoing));
  const checks = setInterval(() => enqueue(checkRights), CHECK_INTERVAL_MS).unref();

  return {
    accept,
    broadcast,
    async close() {
      clearInterval(checks);
      for (const client of server.clients) client.terminate();
      server.close();
      await queue;
    },
  };
}
