import type { IncomingMessage, ServerResponse } from 'node:http';

/** A request to one of the hosted services; `path` begins behind the service's own prefix. */
export interface HostedRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  /** Names in lower case. */
  headers: Record<string, string>;
  body: string;
}

export interface HostedAnswer {
  status: number;
  headers?: Record<string, string>;
  /** A text is sent as it stands, anything else as JSON. */
  body?: unknown;
}

export type HostedService = (request: HostedRequest) => Promise<HostedAnswer>;

/** Boards travel whole, and the largest hold tens of megabytes. */
const MAX_BODY_BYTES = 128 * 1024 * 1024;

export async function readRequest(request: IncomingMessage, path: string, query: URLSearchParams) {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > MAX_BODY_BYTES) return null;
    pieces.push(piece);
  }
  const headers = Object.fromEntries(
    Object.entries(request.headers).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.join(', ') : (value ?? ''),
    ]),
  );
  const body = Buffer.concat(pieces).toString('utf8');
  return { method: request.method ?? 'GET', path, query, headers, body } satisfies HostedRequest;
}

export function sendAnswer(response: ServerResponse, { status, headers = {}, body }: HostedAnswer): void {
  const text = body === undefined ? '' : typeof body === 'string' ? body : JSON.stringify(body);
  response.writeHead(status, {
    ...(text ? { 'content-type': 'application/json; charset=utf-8' } : {}),
    'content-length': Buffer.byteLength(text),
    ...headers,
  });
  response.end(response.req.method === 'HEAD' ? undefined : text);
}

export function bearerToken(headers: Record<string, string>): string | null {
  return /^Bearer\s+(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? null;
}
