/** Keeps the latest requests for tests. Only in memory, because they contain tokens. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { LoggedRequest, RequestFilter } from '../contract.ts';
import { headersOf } from './request.ts';

export type RequestLog = ReturnType<typeof createRequestLog>;

const MAX_REQUESTS = 5_000;
const MAX_BODY_BYTES = 64 * 1024 * 1024;

export function createRequestLog(now: () => number) {
  const entries: { request: LoggedRequest; bodyBytes: number }[] = [];

  function forgetOldest(): void {
    let bodyBytes = entries.reduce((sum, entry) => sum + entry.bodyBytes, 0);
    while (entries.length > MAX_REQUESTS || bodyBytes > MAX_BODY_BYTES) bodyBytes -= entries.shift()?.bodyBytes ?? 0;
  }

  return {
    /** Without `response`, the caller must set the status. */
    record(request: IncomingMessage, response?: ServerResponse): LoggedRequest {
      const logged: LoggedRequest = {
        method: request.method ?? '',
        path: request.url ?? '',
        headers: headersOf(request),
        body: null,
        status: null,
        time: now(),
      };
      const entry = { request: logged, bodyBytes: 0 };
      entries.push(entry);
      response?.once('finish', () => {
        logged.status = response.statusCode;
      });
      if (isText(request)) {
        onBody(request, (body) => {
          logged.body = parse(body.toString('utf8'));
          entry.bodyBytes = body.length;
          forgetOldest();
        });
      }
      forgetOldest();
      return logged;
    },

    list(filter: RequestFilter = {}): LoggedRequest[] {
      return entries.flatMap(({ request }) => (matches(filter, request) ? [{ ...request }] : []));
    },
  };
}

export function matches(filter: RequestFilter, request: { method: string; path: string }): boolean {
  return request.path.startsWith(filter.path ?? '') && (!filter.method || filter.method === request.method);
}

/**
 * Copies the body while the handler reads it. A separate listener would start the stream before the handler is ready.
 */
function onBody(request: IncomingMessage, done: (body: Buffer) => void): void {
  const pieces: Buffer[] = [];
  const emit = request.emit.bind(request);
  request.emit = (event: string | symbol, ...values: unknown[]) => {
    if (event === 'data' && values[0] instanceof Buffer) pieces.push(values[0]);
    if (event === 'end' && pieces.length > 0) done(Buffer.concat(pieces));
    return emit(event, ...values);
  };
}

function isText(request: IncomingMessage): boolean {
  return /^(application\/([\w.+-]+\+)?json|application\/x-www-form-urlencoded|text\/)/.test(
    request.headers['content-type'] ?? '',
  );
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
