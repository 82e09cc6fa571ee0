import type { IncomingMessage } from 'node:http';
import { isRecord, parsedJson } from '../../src/shared/records/looseValues.ts';

/** Longer than programs keep idle connections (one minute), so that they never use one that was just closed. */
export const KEEP_ALIVE_MS = 75_000;

/** Returns the headers with lower-case names. Repeated headers are joined to one text. */
export function headersOf(request: IncomingMessage): Record<string, string> {
  return Object.fromEntries(Object.entries(request.headers).map(([name, value]) => [name, String(value)]));
}

export function bearerToken(headers: Record<string, string>): string | null {
  return /^Bearer\s+(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? null;
}

/** Reads the rest of the body. A client that is still sending would miss the response. */
export async function drain(request: IncomingMessage): Promise<void> {
  for await (const _rest of request);
}

/** Returns the whole body, or null if it exceeds the limit. */
export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer | null> {
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of request) {
    length += piece.length;
    if (length <= limit) pieces.push(piece);
  }
  return length <= limit ? Buffer.concat(pieces) : null;
}

/** Pages can have 500 blocks inside each other, with two levels each. */
const MAX_JSON_DEPTH = 2_000;

/**
 * Returns whether JSON has more levels than any program sends. The database can store a few thousand, but the next copy of
 * such a document uses up its stack, and it then rejects the queries of everybody.
 */
export function isTooDeep(json: string): boolean {
  let depth = 0;
  for (let at = 0; at < json.length; at += 1) {
    const mark = json[at];
    if (mark === '"') at = endOfText(json, at);
    else if (mark === '[' || mark === '{') depth += 1;
    else if (mark === ']' || mark === '}') depth -= 1;
    if (depth > MAX_JSON_DEPTH) return true;
  }
  return false;
}

/**
 * Returns the values of a JSON record as text, or null if the text isn't a record. Lists and records in it are not parsed,
 * because that would take most of the time that saving a large board takes in this process.
 */
export function fieldsOfJson(json: string): Map<string, string> | null {
  const nested: string[] = [];
  let outline = '';
  let start = 0;
  let depth = 0;
  for (let at = 0; at < json.length; at += 1) {
    const mark = json[at];
    if (mark === '"') at = endOfText(json, at);
    else if (mark === '[' || mark === '{') {
      depth += 1;
      if (depth !== 2) continue;
      outline += json.slice(start, at);
      start = at;
    } else if (mark === ']' || mark === '}') {
      depth -= 1;
      if (depth !== 1) continue;
      outline += `[${nested.length}]`;
      nested.push(json.slice(start, at + 1));
      start = at + 1;
    }
  }
  const fields = parsedJson(outline + json.slice(start));
  if (!isRecord(fields)) return null;
  const textOf = (value: unknown) => (Array.isArray(value) ? String(nested[value[0]]) : JSON.stringify(value));
  return new Map(Object.entries(fields).map(([name, value]) => [name, textOf(value)]));
}

/** `start` is the position of the first quotation mark. */
function endOfText(json: string, start: number): number {
  for (let end = json.indexOf('"', start + 1); end !== -1; end = json.indexOf('"', end + 1)) {
    let escapes = 0;
    while (json[end - 1 - escapes] === '\\') escapes += 1;
    if (escapes % 2 === 0) return end;
  }
  return json.length;
}

/** Returns the session id of a token that the router has verified, or null if it has none. */
export function sessionOf(headers: Record<string, string>): string | null {
  const [, payload] = bearerToken(headers)?.split('.') ?? [];
  if (!payload) return null;
  const { session_id: sessionId } = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'));
  return typeof sessionId === 'string' ? sessionId : null;
}
