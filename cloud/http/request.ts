import type { IncomingMessage } from 'node:http';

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

/** Returns the session id of a token that the router has verified, or null if it has none. */
export function sessionOf(headers: Record<string, string>): string | null {
  const [, payload] = bearerToken(headers)?.split('.') ?? [];
  if (!payload) return null;
  const { session_id: sessionId } = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'));
  return typeof sessionId === 'string' ? sessionId : null;
}
