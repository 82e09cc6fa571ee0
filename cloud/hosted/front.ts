import type { IncomingMessage, ServerResponse } from 'node:http';
import { type HostedAnswer, type HostedService, readRequest, sendAnswer } from './http.ts';

/** Leads each request to the service whose path it begins with; answers false for every other path. */
export function createFront(services: Record<string, HostedService>, address: () => string) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<boolean> => {
    const url = new URL(request.url ?? '/', address());
    const prefix = Object.keys(services).find(
      (start) => url.pathname === start || url.pathname.startsWith(`${start}/`),
    );
    const service = prefix === undefined ? undefined : services[prefix];
    if (prefix === undefined || !service) return false;
    if (!isOwnHost(request, address())) {
      sendAnswer(response, { status: 421, body: { message: 'This server answers under its own address only' } });
      return true;
    }
    if (request.method === 'OPTIONS') {
      sendAnswer(response, { status: 204, headers: crossOriginHeaders(request) });
      return true;
    }
    const answer = await answerOf(service, request, url, prefix);
    sendAnswer(response, isForPrograms(answer) ? withHeaders(answer, crossOriginHeaders(request)) : answer);
    return true;
  };
}

async function answerOf(
  service: HostedService,
  request: IncomingMessage,
  url: URL,
  prefix: string,
): Promise<HostedAnswer> {
  try {
    const read = await readRequest(request, url.pathname.slice(prefix.length), url.searchParams);
    if (!read) return { status: 413, headers: { connection: 'close' }, body: { message: 'The request is too large' } };
    return await service(read);
  } catch (error) {
    console.error(`[cloud] ${request.method} ${url.pathname} failed:`, error);
    return {
      status: 500,
      body: { code: 'unexpected_failure', message: 'Unexpected failure, please check server logs' },
    };
  }
}

/** A web page elsewhere can lead its own name to this computer; it must not read the answers as if they were its own. */
export function isOwnHost(request: IncomingMessage, address: string): boolean {
  const asked = `http://${request.headers.host}`;
  if (!URL.canParse(asked)) return false;
  const { hostname } = new URL(asked);
  return [new URL(address).hostname, 'localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

/** Pages and redirects are for the browser's own window; a script of another origin must not read them. */
function isForPrograms({ status, headers }: HostedAnswer): boolean {
  return status !== 303 && !headers?.['content-type']?.startsWith('text/html');
}

/** The window pages and the main process call from other origins; the token, not the origin, decides what they may. */
function crossOriginHeaders(request: IncomingMessage): Record<string, string> {
  return {
    'access-control-allow-origin': '*',
    'access-control-allow-methods': 'GET, HEAD, POST, PUT, PATCH, DELETE, OPTIONS',
    'access-control-allow-headers': String(request.headers['access-control-request-headers'] ?? '*'),
    'access-control-expose-headers': 'content-range, x-supabase-api-version',
    'access-control-max-age': '3600',
  };
}

function withHeaders(answer: HostedAnswer, headers: Record<string, string>): HostedAnswer {
  return { ...answer, headers: { ...headers, ...answer.headers } };
}
