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
  const { database, readCaller } = options;
  const server = new WebSocketServer({ noServer: true });
  const rooms = createRooms();

  function accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const apiKey = new URL(request.url ?? '/', 'http://localhost').searchParams.get('apikey') ?? '';
    server.handleUpgrade(request, socket, head, (client) => serveClient(client, { ...options, apiKey, rooms }));
  }

  const broadcast: Cloud['broadcast'] = (topic, event, payload) =>
    rooms.broadcast(roomOf(topic, true), jsonBroadcast(TOPIC_PREFIX + topic, event, payload), null);

  let checked: { version?: string | undefined; members: Member[] } = { members: [] };

  /**
   * Removes members whose session has ended or who have lost their rights, so that they don't receive messages over an
   * old connection.
   */
  async function checkRights() {
    const all = rooms.members();
    const isKnown = all.every((member) => checked.members.includes(member));
    if (isKnown && (!all.length || (await readVersion(database)) === checked.version)) return;
    const members = all.filter(({ isPrivate }) => isPrivate);
    const asking = members.map((member) => ({ caller: member.caller, topic: member.topic.slice(TOPIC_PREFIX.length) }));
    const { rights, version } = await readRightsOfCallers(database, asking);
    // After the version was read, so that a session that ends meanwhile is noticed in the next check.
    const ended = await endInvalid(all);
    checked = { version, members: all };
    members.forEach((member, index) => {
      // Skip connections that changed to another account meanwhile: their rights were read at that time.
      const isSame = member.caller === asking[index]?.caller;
      if (isSame && !ended.has(member)) member.changeRights(rights[index] ?? { listen: [], send: [] });
    });
  }

  /** Returns the members that were removed. */
  async function endInvalid(members: readonly Member[]): Promise<ReadonlySet<Member>> {
    const ended = new Set<Member>();
    for (const [token, holders] of Map.groupBy(members, (member) => member.token)) {
      const reading = await readCaller(token);
      if (!('refusal' in reading)) continue;
      for (const member of holders) {
        // Skip connections that have received a new token meanwhile.
        if (member.token !== token) continue;
        member.end(`the token is ${reading.refusal}`);
        ended.add(member);
      }
    }
    return ended;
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
