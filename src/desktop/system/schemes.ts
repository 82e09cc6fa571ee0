import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, extname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { MEDIA_TYPES } from '../contentTypes.ts';
import type { SchemeAnswer, SchemeRequest, Schemes } from '../contract.ts';
import { answerWithFile } from './fileAnswer.ts';

export interface SchemeServer extends Schemes {
  /**
   * Answers a request to the program's own origin if it belongs to a scheme or a published file. Otherwise returns
   * false and leaves the response untouched. The caller has already checked that the request comes from one of the
   * program's pages.
   */
  answer(request: IncomingMessage, response: ServerResponse): Promise<boolean>;
  /**
   * Serves content to a page for as long as `use` runs. This is far faster than sending it through the DevTools
   * protocol.
   */
  offer<Result>(content: Omit<SchemeAnswer, 'status'>, use: (address: string) => Promise<Result>): Promise<Result>;
}

type Handler = (request: SchemeRequest) => Promise<SchemeAnswer>;

const SCHEMES_PATH = '/_schemes/';
const PUBLISHED_PATH = '/_files/';

export function createSchemes({ origin }: { origin: string }): SchemeServer {
  const handlers = new Map<string, Handler>();
  const published = new Map<string, Handler>();

  async function answerScheme(rest: string, request: SchemeRequest): Promise<SchemeAnswer> {
    const [, scheme = '', address = ''] = /^([^/]*)\/(.*)$/s.exec(rest) ?? [];
    const handler = handlers.get(scheme);
    return handler ? handler({ ...request, url: `${scheme}://${address}` }) : { status: 404 };
  }

  async function answerPublished(rest: string, request: SchemeRequest): Promise<SchemeAnswer> {
    const handler = published.get(rest.slice(0, rest.indexOf('/')));
    return handler ? handler(request) : { status: 404 };
  }

  function publish(name: string, handler: Handler): string {
    const id = randomBytes(24).toString('hex');
    published.set(id, handler);
    return `${origin}${PUBLISHED_PATH}${id}/${encodeURIComponent(name)}`;
  }

  function withdraw(address: string) {
    const [id = ''] = address.slice(`${origin}${PUBLISHED_PATH}`.length).split('/');
    published.delete(id);
  }

  return {
    handle(scheme, handler) {
      handlers.set(scheme, handler);
    },
    pageAddress: (url) => `${origin}${SCHEMES_PATH}${url.replace('://', '/')}`,
    publishFile(path) {
      // Any type that pages don't display is served as plain bytes, so that a published file can never run as a page.
      const type = MEDIA_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream';
      return publish(basename(path), (request) => answerWithFile(path, request, type));
    },
    withdrawFile: withdraw,
    async offer(content, use) {
      const address = publish('', async () => ({ status: 200, ...content }));
      return use(address).finally(() => withdraw(address));
    },
    async answer(request, response) {
      const url = request.url ?? '';
      const area = [
        { path: SCHEMES_PATH, find: answerScheme },
        { path: PUBLISHED_PATH, find: answerPublished },
      ].find(({ path }) => url.startsWith(path));
      if (!area) return false;

      const asked = { url, method: request.method ?? 'GET', headers: plainHeaders(request) };
      const answer = await area.find(url.slice(area.path.length), asked).catch((error: unknown) => {
        console.error('[schemes] A handler failed:', error);
        return { status: 500 };
      });
      await send(answer, asked.method, response);
      return true;
    },
  };
}

async function send({ status, headers = {}, body }: SchemeAnswer, method: string, response: ServerResponse) {
  const sent = new Headers(headers);
  // These responses share the origin of the program's pages. So a document among them is sandboxed, to keep it away
  // from the bridge.
  if (/html|xml/i.test(sent.get('Content-Type') ?? '') && !sent.has('Content-Security-Policy')) {
    sent.set('Content-Security-Policy', 'sandbox');
  }
  if (!sent.has('X-Content-Type-Options')) sent.set('X-Content-Type-Options', 'nosniff');
  response.statusCode = status;
  response.setHeaders(sent);

  if (!body || typeof body === 'string' || body instanceof Uint8Array) {
    response.end(method === 'HEAD' ? undefined : body);
    return;
  }
  // Seeking in a video aborts the request. The pipeline then closes the file; no client is left to receive an error.
  await pipeline(body, response).catch(() => response.destroy());
}

function plainHeaders(request: IncomingMessage): Record<string, string> {
  return Object.fromEntries(
    Object.entries(request.headers).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.join(', ') : `${value}`,
    ]),
  );
}
