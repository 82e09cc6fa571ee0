/**
 * Runs before every request handler of the cloud: adds the CORS headers, logs the request and applies simulated
 * failures.
 */
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import type { RequestFilter } from '../contract.ts';
import { applyFault, type Faults } from './faults.ts';
import { matches, type RequestLog } from './requestLog.ts';

export interface Observers {
  log: RequestLog;
  faults: Faults;
}

type Handler = (request: IncomingMessage, response: ServerResponse) => Promise<void>;
type Upgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

export function observeRequests({ log, faults }: Observers, handle: Handler): RequestListener {
  async function pass(request: IncomingMessage, response: ServerResponse): Promise<void> {
    allowPages(request, response);
    if (request.method === 'OPTIONS') return void response.writeHead(204).end();
    const logged = log.record(request, response);
    const fault = faults.take(logged);
    if (!fault || (await applyFault(fault, request, response, faults.pause))) await handle(request, response);
  }

  return (request, response) => {
    pass(request, response).catch((error: unknown) => {
      // The client disconnected during the request, which is not an error of the cloud.
      if (request.destroyed && !request.complete) return;
      if (response.destroyed) return;
      console.error(`[cloud] ${request.method} ${pathForLog(request.url)} failed:`, error);
      if (response.headersSent) return void response.destroy();
      response.writeHead(500, { 'content-type': 'application/json' }).end('{"error":"internal_error"}');
    });
  };
}

/** Removes tokens, which some URLs contain. */
function pathForLog(url = ''): string {
  return (url.split('?')[0] ?? '').replace(/[\w-]{43,}/g, '…');
}

/** Like `observeRequests`, for WebSockets. Every fault except a delay closes the connection. */
export function observeUpgrades({ log, faults }: Observers, handle: Upgrade) {
  const open = new Map<Duplex, { method: string; path: string }>();
  let isEnding = false;
  return {
    accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
      if (isEnding) return void socket.destroy();
      const logged = log.record(request);
      open.set(socket, logged);
      socket.once('close', () => open.delete(socket));
      socket.on('error', () => {}); // the client disconnected
      const fault = faults.take(logged);
      if (fault && fault.effect !== 'delay') return void socket.destroy();
      logged.status = 101;
      setTimeout(() => handle(request, socket, head), fault?.ms ?? 0);
    },

    cut(filter: RequestFilter): void {
      for (const [socket, request] of open) if (matches(filter, request)) socket.destroy();
    },

    /** Closes all sockets. Otherwise the server would wait for them forever when it stops. */
    endAll(): void {
      isEnding = true;
      for (const socket of open.keys()) socket.destroy();
    },
  };
}

/** The program's pages are cross-origin isolated, so they can only load resources with these headers. */
function allowPages(request: IncomingMessage, response: ServerResponse): void {
  response.setHeader('cross-origin-resource-policy', 'cross-origin');
  // Also set without an origin. Otherwise a script could get a cached response without CORS headers, after an <img> has
  // loaded the same picture.
  response.setHeader('vary', 'Origin');
  const { origin } = request.headers;
  if (!origin || !isLocal(origin)) return;
  response.setHeader('access-control-allow-origin', origin);
  response.setHeader('access-control-expose-headers', '*');
  if (request.method !== 'OPTIONS') return;
  response.setHeader('access-control-allow-methods', 'GET, HEAD, POST, PUT, PATCH, DELETE');
  response.setHeader('access-control-allow-headers', request.headers['access-control-request-headers'] ?? '');
  response.setHeader('access-control-max-age', '86400');
}

function isLocal(origin: string): boolean {
  const host = URL.parse(origin)?.hostname ?? '';
  return host === '127.0.0.1' || host === 'localhost' || host.endsWith('.localhost');
}
