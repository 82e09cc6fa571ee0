/** The program's pages, answered on the loopback address for this run's browser alone. */

import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { createDevelopmentServer } from './developmentServer.ts';
import { http } from './http.ts';
import { answerFromPages, pageFilePath } from './pageFiles.ts';
import type { RequestGuard } from './requestGuard.ts';

/** Windows open on an empty page of ours, before anything is known of what they will show. */
export const BLANK_PATH = '/_window/';
export const BRIDGE_PATH = '/_bridge';

export interface PageServerParts {
  pagesFolder: string;
  /** Stands in for the pages folder while the pages are being written. */
  developmentServer: string | null;
  /** Path and query of what the first window opens on. It is asked for before the browser holds its secret. */
  firstPage?: string;
  guard: RequestGuard;
  /** Laid over the headers of every answer. */
  headers: Readonly<Record<string, string>>;
  /** Published files and custom schemes; false leaves the answer to the pages. */
  answerOther(request: IncomingMessage, response: ServerResponse): Promise<boolean>;
  bridge: {
    connect(request: IncomingMessage, socket: Duplex, head: Buffer): void;
    answerBlockingCall(request: IncomingMessage, response: ServerResponse): void;
  };
}

export interface PageServer {
  readonly port: number;
  close(): void;
}

/** Isolated pages may use shared memory. Pictures of other hosts still load, without the user's cookies there. */
const COMMON_HEADERS = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'credentialless',
  'Cross-Origin-Resource-Policy': 'same-origin',
  'X-Content-Type-Options': 'nosniff',
};

export async function startPageServer(parts: PageServerParts): Promise<PageServer> {
  const { pagesFolder, guard, bridge } = parts;
  const headers = new Map(Object.entries({ ...COMMON_HEADERS, ...parts.headers }));
  const development = parts.developmentServer ? createDevelopmentServer(parts.developmentServer) : null;
  // Read before the browser asks for it: by then this process is busy with everything that the program opens.
  const firstFile = development || !parts.firstPage ? null : pageFilePath(pagesFolder, parts.firstPage);
  const firstPage = firstFile && readFile(firstFile).catch(() => null);

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = request.url ?? '/';
    response.setHeaders(headers);
    if (url.startsWith(BLANK_PATH)) {
      // Needs no secret: the first window asks before the browser has been given it.
      response.setHeader('Content-Type', 'text/html');
      response.end('<!doctype html><title>Tarvexbrd</title>');
    } else if (url !== parts.firstPage && !guard.admits(request)) response.writeHead(403).end();
    else if (url.startsWith(BRIDGE_PATH)) bridge.answerBlockingCall(request, response);
    else if (await parts.answerOther(request, response)) return;
    else if (development) development.answer(request, response);
    else if (url !== parts.firstPage || !(await answerFirst(response))) {
      await answerFromPages(pagesFolder, request, response);
    }
  }

  async function answerFirst(response: ServerResponse): Promise<boolean> {
    const content = await firstPage;
    if (!content) return false;
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    response.setHeader('Cache-Control', 'no-cache');
    response.end(content);
    return true;
  }

  const server = http.createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      console.error('[pages] A request failed:', error);
      response.destroy();
    });
  });
  server.on('upgrade', (request, socket, head) => {
    if (request.url?.startsWith(BRIDGE_PATH)) bridge.connect(request, socket, head);
    else if (development && guard.admits(request)) development.connect(request, socket, head);
    else socket.destroy();
  });
  // Pages may keep a request open for as long as a video plays.
  server.requestTimeout = 0;

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
