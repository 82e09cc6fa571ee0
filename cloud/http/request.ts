import type { IncomingMessage } from 'node:http';

/** Programs keep idle connections for up to a minute and must not meet one that just closed. */
export const KEEP_ALIVE_MS = 75_000;

/** Names are lower-case already; a header that came twice is one text. */
export function headersOf(request: IncomingMessage): Record<string, string> {
  return Object.fromEntries(Object.entries(request.headers).map(([name, value]) => [name, String(value)]));
}

export function bearerToken(headers: Record<string, string>): string | null {
  return /^Bearer\s+(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? null;
}

/** Reads the rest of the body: a client that is still sending would miss the answer. */
export async function drain(request: IncomingMessage): Promise<void> {
  for await (const _rest of request);
}

/** The whole body, or null when it is longer than the limit. */
export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer | null> {
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of request) {
    length += piece.length;
    if (length <= limit) pieces.push(piece);
  }
  return length <= limit ? Buffer.concat(pieces) : null;
}
