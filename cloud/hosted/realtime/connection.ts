/*
 * Serves one WebSocket client of the realtime protocol. Incoming frames are parsed and queued,
 * then handled in order: a join checks the token and the topic rights and registers a member, and
 * later messages look that member up by topic. Members are entered into the shared rooms, which
 * deliver broadcasts and presence. A member goes when the client leaves, joins the topic again or
 * disconnects, when its token is refused or expires, or when it loses the right to listen.
 */
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import type { ReadCaller } from '../callers.ts';
import type { HostedDatabase } from '../database/database.ts';
import { type Incoming, type Message, readFrame, writeMessage } from './frames.ts';
import { type Member, type RowFilter, sendToMember } from './member.ts';
import { ALL_RIGHTS, readTopicRights, type TopicRights } from './rights.ts';
import { type Rooms, roomOf } from './rooms.ts';
import { readRowFilter } from './rowChanges.ts';

export const TOPIC_PREFIX = 'realtime:';
/**
 * The longest delay that `setTimeout` accepts, almost 25 days. Node.js replaces a longer one with
 * 1 ms, which would end the member at once.
 */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export interface ConnectionOptions {
  database: HostedDatabase;
  readCaller: ReadCaller;
  now: () => number;
  rooms: Rooms;
  /** Identifies the client until it sends an access token. */
  apiKey: string;
}

/** Handles one WebSocket: joining topics, broadcasts and presence. */
export function serveClient(client: WebSocket, { database, readCaller, now, rooms, apiKey }: ConnectionOptions): void {
  // By topic with its prefix, as the client sends it. A connection has at most one member per
  // topic.
  const members = new Map<string, Member>();
  // Holds the timer that ends each member whose token has an expiry time.
  const expiries = new Map<Member, NodeJS.Timeout>();
  // Messages are handled one after the other, because joining a topic waits for the database.
  let queue = Promise.resolve();

  client.on('message', (data, isBinary) => {
    // Frames that can't be read are dropped without an answer.
    const incoming = readFrame(data as Buffer, isBinary);
    // Errors are caught per message, so that a failed one doesn't keep the later ones from being
    // handled.
    if (incoming)
      queue = queue.then(() => handle(incoming)).catch((error) => console.error('[cloud] realtime:', error));
  });
  client.on('error', () => {}); // The client sent an invalid frame, or its connection broke. "close" follows.
  client.on('close', () => {
    // Queued as well, so that a join still waiting for the database registers its member first and
    // the member is then removed here. Removed directly, it would be missed and stay in its room.
    queue = queue.then(() => {
      for (const member of members.values()) remove(member);
    });
  });

  async function handle(incoming: Incoming) {
    if (incoming.kind === 'broadcast') return forwardBroadcast(incoming);
    const { message } = incoming;
    const member = members.get(message.topic);
    // Answered before the member check, because a heartbeat doesn't belong to a joined topic.
    if (message.event === 'heartbeat') return reply(message, 'ok');
    if (message.event === 'phx_join') return join(message);
    if (!member) return reply(message, 'error', { reason: 'unmatched topic' });
    if (message.event === 'phx_leave') {
      remove(member);
      return reply(message, 'ok');
    }
    if (message.event === 'access_token') return renew(member, String(message.payload.access_token ?? ''));
    if (message.event === 'presence') return showPresence(member, message);
  }

  // Everything that can refuse the request comes before the old member is replaced, so a refused
  // join leaves an existing member of the topic as it was.
  async function join(message: Message) {
    const { config: given, access_token: accessToken } = message.payload;
    const config = recordOf(given);
    const token = typeof accessToken === 'string' ? accessToken : apiKey;
    const reading = await readCaller(token);
    if ('refusal' in reading)
      return reply(message, 'error', { reason: `InvalidJWTToken: the token is ${reading.refusal}` });
    const topic = topicOf(message);
    const isPrivate = Boolean(config.private);
    // Public topics skip the database and grant every right. They are kept apart from private ones
    // by `roomOf`, which also gets `isPrivate`.
    const rights = isPrivate ? await readTopicRights(database, reading.caller, topic) : ALL_RIGHTS;
    if (!rights.listen.length)
      return reply(message, 'error', {
        reason: `Unauthorized: You do not have permissions to read from this Channel topic: ${topic}`,
      });
    const filters = Array.isArray(config.postgres_changes) ? config.postgres_changes.map(readRowFilter) : [];
    const rowFilters = filters.filter((filter): filter is RowFilter => filter !== null);
    // One unreadable filter refuses the whole join, rather than leaving the client waiting for
    // changes that won't be reported.
    if (rowFilters.length < filters.length) return reply(message, 'error', { reason: 'Error parsing `filter` params' });

    // Must happen before the new member is registered, since `remove` deletes by topic and would
    // otherwise delete the new entry.
    const replaced = members.get(message.topic);
    if (replaced) remove(replaced);
    const [broadcast, presence] = [recordOf(config.broadcast), recordOf(config.presence)];
    const member: Member = {
      topic: message.topic,
      room: roomOf(topic, isPrivate),
      isPrivate,
      joinRef: message.joinRef,
      token,
      caller: reading.caller,
      rights,
      hearsItself: broadcast.self === true,
      wantsReceipts: broadcast.ack === true,
      presence: { key: String(presence.key || randomUUID()), enabled: presence.enabled === true, shown: null },
      rowFilters,
      // These three functions let code that only has the member, such as the rooms, write to this
      // connection or end the membership.
      transmit: (frame) => client.send(frame),
      changeRights: (changed) => changeRights(member, changed),
      end: (reason) => end(member, reason),
    };
    members.set(message.topic, member);
    endWithToken(member);
    // Sent before entering the room, so that the client gets the answer to its join ahead of
    // anything from the room. The IDs let it match later changes to its filters.
    reply(message, 'ok', { postgres_changes: rowFilters.map(({ id, asked }) => ({ ...asked, id })) });
    rooms.enter(member);
  }

  // Broadcasts to a topic that wasn't joined are dropped silently. Without the right to send, the
  // member gets an error receipt, but only if it asked for receipts when joining.
  function forwardBroadcast({ ref, broadcast }: Extract<Incoming, { kind: 'broadcast' }>) {
    const member = members.get(broadcast.topic);
    if (!member) return;
    const allowed = member.rights.send.includes('broadcast');
    if (allowed) rooms.broadcast(member.room, broadcast, member);
    if (member.wantsReceipts)
      sendToMember(member, 'phx_reply', { status: allowed ? 'ok' : 'error', response: {} }, ref);
  }

  function showPresence(member: Member, message: Message) {
    if (!member.rights.send.includes('presence')) return reply(message, 'error', { reason: 'Unauthorized' });
    // Any event other than "track" takes the shown presence away.
    rooms.show(member, message.payload.event === 'track' ? recordOf(message.payload.payload) : null);
    reply(message, 'ok');
  }

  // Replaces the token of a joined member. A refused token ends the membership instead of leaving
  // the old token in force.
  async function renew(member: Member, token: string) {
    const reading = await readCaller(token);
    if ('refusal' in reading) return end(member, `the token is ${reading.refusal}`);
    Object.assign(member, { token, caller: reading.caller });
    // The connection may now belong to another account, which needs its own rights for private topics.
    if (member.isPrivate) changeRights(member, await readTopicRights(database, reading.caller, topicOf(member)));
    // The member may have been ended by the new rights or while waiting for the database. A timer
    // set now would later act on a member that is gone.
    if (members.get(member.topic) === member) endWithToken(member);
  }

  function changeRights(member: Member, rights: TopicRights) {
    member.rights = rights;
    if (!rights.listen.length) end(member, 'the account may not read from this topic');
  }

  // Replaces an earlier timer, so a renewed token extends the membership. A token without a
  // numeric "exp" sets none.
  function endWithToken(member: Member) {
    clearTimeout(expiries.get(member));
    const expiresAt = member.caller.claims.exp;
    if (typeof expiresAt !== 'number') return;
    // "exp" is in seconds and the clock in milliseconds: with exp 1000 and a clock at 940000,
    // 60000 ms are left.
    const rest = Math.min(expiresAt * 1000 - now(), LONGEST_TIMER_MS);
    const timer = setTimeout(() => end(member, 'the token has expired'), rest);
    // Without `unref`, a waiting timer would keep the process from exiting.
    expiries.set(member, timer.unref());
  }

  // Tells the client the reason first, then closes the channel with the reference of its join, and
  // removes the member last.
  function end(member: Member, reason: string) {
    sendToMember(member, 'system', { extension: 'system', status: 'error', message: reason, channel: topicOf(member) });
    sendToMember(member, 'phx_close', {}, member.joinRef);
    remove(member);
  }

  function remove(member: Member) {
    clearTimeout(expiries.get(member));
    expiries.delete(member);
    members.delete(member.topic);
    rooms.leave(member);
  }

  // Repeats the references and the topic of the request, by which the client finds the request
  // that was answered.
  function reply({ joinRef, ref, topic }: Message, status: 'ok' | 'error', response: Record<string, unknown> = {}) {
    client.send(writeMessage({ joinRef, ref, topic, event: 'phx_reply', payload: { status, response } }));
  }
}

/**
 * Cuts by length without checking the prefix: "realtime:inbox:7" becomes "inbox:7".
 */
function topicOf({ topic }: { topic: string }): string {
  return topic.slice(TOPIC_PREFIX.length);
}
