/** Keeps the latest requests for tests. Only in memory, because they contain tokens. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { LoggedRequest, RequestFilter } from '../contract.ts';
import { headersOf } from './request.ts';

export type RequestLog = ReturnType<typeof createRequestLog>;

const MAX_REQUESTS = 5_000;
const MAX_BODY_BYTES = 64 * 1024 * 1024;

export function createRequestLog(now: () => number) {
  /** Bodies are only parsed when somebody reads the log: boards can have megabytes. */
  const entries: { request: LoggedRequest; text: Buffer | null }[] = [];

  function forgetOldest(): void {
    let bytes = entries.reduce((sum, { text }) => sum + (text?.length ?? 0), 0);
    while (entries.length > MAX_REQUESTS || bytes > MAX_BODY_BYTES) bytes -= entries.shift()?.text?.length ?? 0;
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
      const entry: (typeof entries)[number] = { request: logged, text: null };
      entries.push(entry);
      response?.once('finish', () => {
        logged.status = response.statusCode;
      });
      if (isText(request)) {
        onBody(request, (body) => {
          entry.text = body;
          forgetOldest();
        });
      }
      forgetOldest();
      return logged;
    },

    list(filter: RequestFilter = {}): LoggedRequest[] {
      return entries.flatMap(({ request, text }) =>
        matches(filter, request) ? [{ ...request, body: text && parse(text.toString('utf8')) }] : [],
      );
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
