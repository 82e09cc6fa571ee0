/*
 * Relays page requests and WebSocket upgrades to another HTTP server. Both start in `forward`,
 * which opens a request with the same path, method and nearly the same headers; the caller then
 * pipes the body into it or ends it. Answers stream back, except failed documents, which lose
 * their body.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { http } from './http.ts';

/** Forwards requests to a development server that builds the pages on request. */
export interface DevelopmentServer {
  answer(request: IncomingMessage, response: ServerResponse): void;
  /** Forwards the WebSocket through which the development server notifies pages of changes. */
  connect(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

export function createDevelopmentServer(address: string): DevelopmentServer {
  function forward(request: IncomingMessage) {
    const { host, origin } = new URL(address);
    const headers = { ...request.headers, host, ...(request.headers.origin && { origin }) };
    return http.request(new URL(request.url ?? '/', address), { method: request.method, headers });
  }

  return {
    answer(request, response) {
      const forwarded = forward(request);
      forwarded.once('response', (answer) => {
        const { statusCode = 502 } = answer;
        if (statusCode >= 400 && request.headers['sec-fetch-dest'] === 'document') {
          // The response must have no body: the browser treats an error response with text as a loaded page.
          answer.resume();
          response.writeHead(statusCode).end();
          return;
        }
        // Headers that the caller has already set stay unless the answer has one of the same name.
        for (const [name, value] of Object.entries(answer.headers)) if (value) response.setHeader(name, value);
        response.writeHead(statusCode);
        answer.pipe(response);
      });
      forwarded.once('error', (error) => {
        console.error(`[pages] The development server at ${address} does not answer:`, error.message);
        response.writeHead(502).end();
      });
      request.pipe(forwarded);
    },
    connect(request, socket, head) {
      const forwarded = forward(request);
      forwarded.once('upgrade', (answer, server, first) => {
        // `rawHeaders` alternates names and values, so ['Upgrade', 'hot'] becomes "Upgrade: hot"
        // and a line break. The template adds the blank line that ends the headers.
        const headers = answer.rawHeaders.reduce((text, part, index) => text + part + (index % 2 ? '\r\n' : ': '), '');
        socket.write(`HTTP/1.1 101 Switching Protocols\r\n${headers}\r\n`);
        // Bytes that arrived together with the headers were already read, so the pipes below would
        // miss them.
        server.write(head);
        socket.write(first);
        server.pipe(socket).pipe(server);
        server.once('error', () => socket.destroy());
        socket.once('error', () => server.destroy());
      });
      // An ordinary response means that the upgrade was refused.
      forwarded.once('response', () => socket.destroy());
      forwarded.once('error', () => socket.destroy());
      forwarded.end();
    },
  };
}
