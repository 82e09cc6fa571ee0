import type { IncomingMessage, ServerResponse } from 'node:http';
import { type HostedAnswer, type HostedService, readRequest, sendAnswer } from './http.ts';

/** Passes each request to the service for its path prefix. Returns false if there is none. */
export function createServiceRouter(services: Record<string, HostedService>, address: () => string) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<boolean> => {
    const url = new URL(request.url ?? '/', address());
    const found = Object.entries(services).find(([start]) => `${url.pathname}/`.startsWith(`${start}/`));
    if (!found) return false;
    const [prefix, service] = found;
    if (isOwnHost(request, address())) sendAnswer(response, await answerOf(service, request, url, prefix));
    else sendAnswer(response, { status: 421, body: { message: 'This server answers under its own address only' } });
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
    return read ? await service(read) : { status: 413, body: { message: 'The request is too large' } };
  } catch (error) {
    console.error(`[cloud] ${request.method} ${url.pathname} failed:`, error);
    return {
      status: 500,
      body: { code: 'unexpected_failure', message: 'Unexpected failure, please check server logs' },
    };
  }
}

/**
 * Returns whether the request uses an address of this server. Prevents DNS rebinding: a foreign website could point its
 * own name to this computer and read the responses.
 */
export function isOwnHost(request: IncomingMessage, address: string): boolean {
  const target = URL.parse(`http://${request.headers.host}`);
  return target !== null && [new URL(address).hostname, 'localhost', '127.0.0.1', '[::1]'].includes(target.hostname);
}
