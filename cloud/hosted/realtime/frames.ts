/*
 * Converts between WebSocket frames and the values that the realtime code works with. Text frames
 * hold JSON lists, binary frames hold broadcasts whose content is passed on as bytes. The two
 * directions use different binary headers: one from a client has five lengths, one to a client has
 * three. Reading returns null for a frame it can't use, so callers have to check for that.
 */
import { recordOf } from '../../../src/shared/records/looseValues.ts';

/** A message of the realtime protocol, version 2: a JSON list of these five values. */
export interface Message {
  /**
   * Reference of the join to which the message belongs, repeated in messages to the member.
   */
  joinRef: string | null;
  ref: string | null;
  topic: string;
  event: string;
  payload: Record<string, unknown>;
}

/** Broadcasts are binary messages with a short header, so that their content needn't be parsed. */
export interface Broadcast {
  topic: string;
  event: string;
  /** 0 for bytes, 1 for JSON. */
  encoding: number;
  /**
   * After reading, this is a view into the received frame, not a copy.
   */
  content: Uint8Array;
}

export type Incoming = { kind: 'message'; message: Message } | { kind: 'broadcast'; ref: string; broadcast: Broadcast };

const CLIENT_BROADCAST = 3;
const SERVER_BROADCAST = 4;
const JSON_ENCODING = 1;

export function readFrame(data: Buffer, isBinary: boolean): Incoming | null {
  return isBinary ? readBroadcast(data) : readMessage(data.toString('utf8'));
}

function readMessage(text: string): Incoming | null {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch {
    return null;
  }
  if (!Array.isArray(frame)) return null;
  const [joinRef, ref, topic, event, payload] = frame as unknown[];
  // Topic and event are required, while references that aren't strings become null.
  if (typeof topic !== 'string' || typeof event !== 'string') return null;
  const message = { joinRef: textOrNull(joinRef), ref: textOrNull(ref), topic, event, payload: recordOf(payload) };
  return { kind: 'message', message };
}

/** Format: kind, five lengths, encoding, then join reference, reference, topic, event, options and content. */
function readBroadcast(data: Buffer): Incoming | null {
  // The fixed header takes 7 bytes: the kind, five lengths and the encoding.
  if (data.length < 7 || data[0] !== CLIENT_BROADCAST) return null;
  const lengths = data.subarray(1, 6);
  // Running sums give the end of each text. Lengths 1, 2, 14, 6 and 0 give the ends 8, 10, 24, 30
  // and 30, so the content starts at byte 30.
  const ends = Array.from(lengths, (_, index) =>
    lengths.subarray(0, index + 1).reduce((sum, length) => sum + length, 7),
  );
  // The first text has no predecessor and starts right after the header, at byte 7.
  const texts = ends.map((end, index) => data.toString('utf8', ends[index - 1] ?? 7, end));
  // The join reference is skipped, and the options are ignored.
  const [, ref = '', topic = '', event = ''] = texts;
  return {
    kind: 'broadcast',
    ref,
    broadcast: { topic, event, encoding: data[6] ?? 0, content: data.subarray(ends.at(-1)) },
  };
}

export function writeMessage({ joinRef, ref, topic, event, payload }: Message): string {
  return JSON.stringify([joinRef, ref, topic, event, payload]);
}

export function jsonBroadcast(topic: string, event: string, payload: unknown): Broadcast {
  // A missing payload becomes an empty object, because `JSON.stringify(undefined)` returns no
  // string for the buffer.
  return { topic, event, encoding: JSON_ENCODING, content: Buffer.from(JSON.stringify(payload ?? {})) };
}

/**
 * Lengths count UTF-8 bytes, not characters: "김" takes 3. Each is stored in one byte, so topic and
 * event may have at most 255 bytes.
 */
export function writeBroadcast({ topic, event, encoding, content }: Broadcast): Buffer {
  const [topicBytes, eventBytes] = [Buffer.from(topic), Buffer.from(event)];
  const head = Buffer.from([SERVER_BROADCAST, topicBytes.length, eventBytes.length, 0, encoding]);
  return Buffer.concat([head, topicBytes, eventBytes, content]);
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
