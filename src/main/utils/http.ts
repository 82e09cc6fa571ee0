/**
 * Sends all HTTP requests of the main process: the platform's `fetch` with our own connection pool.
 *
 * `TARVEXBRD_HOST_MAP` redirects hosts to other addresses ("*.objects.example=127.0.0.1:43210", separated by commas).
 * The URL, the "Host" header and the certificate check keep the original name, so signed URLs stay valid. For these
 * hosts only, `TARVEXBRD_HOST_AUTHORITY` replaces the trusted certificate authorities.
 */
import { readFileSync } from 'node:fs';
import { Agent, buildConnector, Dispatcher1Wrapper } from 'undici';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';

/** Separate connections for certain requests, so that they don't wait for others. */
export interface ConnectionPool {
  /** Call it for each request. */
  dispatcher(): Dispatcher1Wrapper;
  close(): Promise<void>;
}

/**
 * A `ReadableStream` as the body is sent in chunks unless the headers contain "Content-Length". To send a file, prefer
 * the `Blob` of `openAsBlob`, which knows its length.
 */
export interface HttpRequestInit extends RequestInit {
  pool?: ConnectionPool;
}

const CONNECT_TIMEOUT_MS = 10_000;
const PART_BYTES = 64 * 1024;
/** Shorter jumps are corrections of the clock. */
const SHORTEST_SLEEP_MS = 10_000;

const connectors = new Map<string, buildConnector.connector>();
const sharedPool = createPool({ connect: connectToServer });

export function httpFetch(input: string | URL | Request, init: HttpRequestInit = {}): Promise<Response> {
  const { pool = sharedPool, body, ...request } = init;
  const options: RequestInit & { dispatcher: Dispatcher1Wrapper; duplex: 'half' } = {
    ...request,
    body: typeof body === 'string' && body.length > PART_BYTES ? inParts(body) : body,
    dispatcher: pool.dispatcher(),
    duplex: 'half',
  };
  return fetch(input, options);
}

/**
 * The timeout for the answer starts again with each part. For a whole text, it would include the upload, so a large board
 * could never be saved over a slow connection.
 */
function inParts(text: string): Blob {
  const bytes = new TextEncoder().encode(text);
  const count = Math.ceil(bytes.length / PART_BYTES);
  const parts = Array.from({ length: count }, (_, part) => bytes.subarray(part * PART_BYTES, (part + 1) * PART_BYTES));
  // The type that `fetch` uses for texts if the headers contain none.
  return new Blob(parts, { type: 'text/plain;charset=UTF-8' });
}

/**
 * Whether the request got no answer because of the network. Such errors have no code of their own. The client of the
 * back end replaces them by errors of its own, whose message begins with the original name.
 */
export function isNetworkFailure(error: unknown): boolean {
  const message = messageOf(error);
  const isTimeout = (error as Error | null)?.name === 'TimeoutError' || message.startsWith('TimeoutError: ');
  return isTimeout || message === 'fetch failed' || message === 'TypeError: fetch failed';
}

/** Returns the code for an answer to a page. `otherwise` is for errors without a code. */
export function failureCodeOf(error: unknown, otherwise: string): string {
  return isNetworkFailure(error) ? 'network_unavailable' : (codeOf(error) ?? otherwise);
}

export function createConnectionPool(options: {
  connections: number;
  /** How long idle connections stay open. A server can't extend this. */
  keepAliveMs: number;
  /** How long to wait for the response headers after the last part of the request. The default is five minutes. */
  answerTimeoutMs?: number;
}): ConnectionPool {
  return createPool({
    connect: connectToServer,
    connections: options.connections,
    keepAliveTimeout: options.keepAliveMs,
    keepAliveMaxTimeout: options.keepAliveMs,
    headersTimeout: options.answerTimeoutMs,
  });
}

/**
 * Opens new connections after the computer was asleep. The servers have closed the old ones by then, but this process
 * still takes them for open, because its timers don't count the sleep. The first requests would fail or wait for a minute.
 */
export function createPool(settings: Agent.Options): ConnectionPool {
  // Only the clock continues during the sleep.
  const clockOffset = () => Date.now() - performance.now();
  let lastOffset = clockOffset();
  let current = new Dispatcher1Wrapper(new Agent(settings));
  return {
    dispatcher() {
      const offset = clockOffset();
      if (Math.abs(offset - lastOffset) > SHORTEST_SLEEP_MS) {
        // Closes the idle connections now, and the others after their requests.
        void current.close();
        current = new Dispatcher1Wrapper(new Agent(settings));
      }
      lastOffset = offset;
      return current;
    },
    close: () => current.close(),
  };
}

/**
 * Reads the settings for every new connection, because the public configuration may set them after this module has been
 * loaded.
 */
function connectToServer(options: buildConnector.Options, callback: buildConnector.Callback): void {
  const target = mappedTarget(options.hostname, process.env.TARVEXBRD_HOST_MAP);
  if (!target) {
    connectorFor('')(options, callback);
    return;
  }
  let connect: buildConnector.connector;
  try {
    connect = connectorFor(process.env.TARVEXBRD_HOST_AUTHORITY ?? '');
  } catch (error) {
    callback(error as Error, null);
    return;
  }
  const servername = options.servername || options.hostname;
  connect({ ...options, servername, hostname: target.hostname, port: target.port }, callback);
}

/**
 * Returns the real address of a host in `TARVEXBRD_HOST_MAP` and the certificate authority to trust for it, or null if
 * the host isn't mapped.
 */
export function readMappedHost(hostname: string): { address: string; port: number; ca: string | undefined } | null {
  const target = mappedTarget(hostname, process.env.TARVEXBRD_HOST_MAP);
  if (!target) return null;
  const authorityFile = process.env.TARVEXBRD_HOST_AUTHORITY;
  const ca = authorityFile ? readFileSync(authorityFile, 'utf8') : undefined;
  return { address: target.hostname, port: Number(target.port), ca };
}

function mappedTarget(hostname: string, hostMap = ''): { hostname: string; port: string } | null {
  for (const rule of hostMap.split(',')) {
    const [pattern = '', target = ''] = rule.trim().toLowerCase().split('=');
    const matches = pattern.startsWith('*.') ? hostname.endsWith(pattern.slice(1)) : hostname === pattern;
    const [, address, port] = /^(.+):(\d+)$/.exec(target) ?? [];
    if (matches && address && port) return { hostname: address, port };
  }
  return null;
}

/** There is one connector for each authority file, because connectors reuse TLS sessions. */
function connectorFor(authorityFile: string): buildConnector.connector {
  const known = connectors.get(authorityFile);
  if (known) return known;
  const authority = authorityFile ? { ca: readFileSync(authorityFile, 'utf8') } : {};
  const connector = buildConnector({ ...authority, timeout: CONNECT_TIMEOUT_MS, allowH2: false });
  connectors.set(authorityFile, connector);
  return connector;
}
