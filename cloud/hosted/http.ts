import type { IncomingMessage, ServerResponse } from 'node:http';
import { cleanJsonText } from '../../src/shared/records/cleanText.ts';
import { parsedJson } from '../../src/shared/records/looseValues.ts';
import { headersOf, isTooDeep, readBody } from '../http/request.ts';

/** A request to one of the hosted services. `path` doesn't include the prefix of the service. */
export interface HostedRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  /** Names are in lower case. */
  headers: Record<string, string>;
  body: string;
}

export interface HostedAnswer {
  status: number;
  headers?: Record<string, string>;
  /** Text is sent unchanged, everything else as JSON. */
  body?: unknown;
}

export type HostedService = (request: HostedRequest) => Promise<HostedAnswer>;

/** Boards are sent as a whole, and the largest have tens of megabytes. */
const MAX_BODY_BYTES = 128 * 1024 * 1024;
/** May also match inside a text. */
const HUGE_NUMBER = /[:,[\s]-?\d(?:\d{399}|[\d.]*[eE][+-]?\d{4})/;

/** Returns null if the body is too large or too deeply nested. */
export async function readRequest(
  request: IncomingMessage,
  path: string,
  query: URLSearchParams,
): Promise<HostedRequest | null> {
  const body = await readBody(request, MAX_BODY_BYTES);
  if (!body) return null;
  const json = cleanJsonText(body.toString('utf8'));
  if (isTooDeep(json)) return null;
  const text = withoutHugeNumbers(json);
  return { method: request.method ?? 'GET', path, query, headers: headersOf(request), body: text };
}

/**
 * Replaces numbers that no program can send. Postgres stores them in JSON, but can't read them: one in a document of a
 * colleague would prevent the owner from copying the whole project.
 */
function withoutHugeNumbers(json: string): string {
  const value = HUGE_NUMBER.test(json) ? parsedJson(json) : undefined;
  return value === undefined ? json : JSON.stringify(value);
}

export function sendAnswer(response: ServerResponse, { status, headers = {}, body }: HostedAnswer): void {
  const text = body === undefined ? '' : typeof body === 'string' ? body : JSON.stringify(body);
  // Pages contain mails and accounts, so scripts of other websites must not read them.
  if (headers['content-type']?.startsWith('text/html')) response.removeHeader('access-control-allow-origin');
  response.writeHead(status, {
    ...(text ? { 'content-type': 'application/json; charset=utf-8' } : {}),
    'content-length': Buffer.byteLength(text),
    ...headers,
  });
  response.end(response.req.method === 'HEAD' ? undefined : text);
}
