/** Serves the program's pages on the loopback address, only to the browser of this run. */

import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { createDevelopmentServer } from './developmentServer.ts';
import { http } from './http.ts';
import { answerFromPages, pageFilePath } from './pageFiles.ts';
import type { RequestGuard } from './requestGuard.ts';

/** New windows open on this empty page until it is known what they will show. */
export const BLANK_PATH = '/_window/';
export const BRIDGE_PATH = '/_bridge';

export interface PageServerParts {
  pagesFolder: string;
  /** A development server that serves the pages instead of the built files. */
  developmentServer: string | null;
  /** Path and query of the first window's page. The browser requests it before it has received its access cookie. */
  firstPage?: string;
  guard: RequestGuard;
  /** Added to the headers of every response, where they replace the defaults. */
  headers: Readonly<Record<string, string>>;
  /** Answers requests for published files and custom schemes. Returns false if the request is for a page. */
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

/** Cross-origin isolation allows shared memory. Images from other hosts still load, but without the user's cookies. */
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
  // Read in advance: when the browser requests this page, the process is busy starting the rest of the program.
  const firstFile = development || !parts.firstPage ? null : pageFilePath(pagesFolder, parts.firstPage);
  const firstPage = firstFile && readFile(firstFile).catch(() => null);

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = request.url ?? '/';
    response.setHeaders(headers);
    if (url.startsWith(BLANK_PATH)) {
      // This response needs no access cookie, because the first window requests it before the browser has received one.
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
  // A video keeps its request open for as long as it plays, so there is no time limit.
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
