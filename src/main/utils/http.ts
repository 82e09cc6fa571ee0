/**
 * The one way out of the main process to a server: the platform's `fetch` on connections of our own.
 *
 * `TARVEXBRD_HOST_MAP` names hosts that are really served elsewhere ("*.objects.example=127.0.0.1:43210", separated by
 * commas). The address, the "Host" header and the certificate check keep the original name, so a signed address stays
 * valid. For those hosts alone `TARVEXBRD_HOST_AUTHORITY` replaces the trusted certificate authorities.
 */
import { readFileSync } from 'node:fs';
import { Agent, buildConnector, Dispatcher1Wrapper } from 'undici';

/** Connections that certain requests keep for themselves. */
export type ConnectionPool = Dispatcher1Wrapper;

/**
 * A body that streams is a `ReadableStream`, sent in chunks unless the headers carry its "Content-Length". A file is best
 * sent as the `Blob` of `openAsBlob`, which knows its length.
 */
export interface HttpRequestInit extends RequestInit {
  pool?: ConnectionPool;
}

const CONNECT_TIMEOUT_MS = 10_000;

const connectors = new Map<string, buildConnector.connector>();
const sharedPool = new Dispatcher1Wrapper(new Agent({ connect: connectToServer }));

export function httpFetch(input: string | URL | Request, init: HttpRequestInit = {}): Promise<Response> {
  const { pool = sharedPool, ...request } = init;
  const options: RequestInit & { dispatcher: ConnectionPool; duplex: 'half' } = {
    ...request,
    dispatcher: pool,
    duplex: 'half',
  };
  return fetch(input, options);
}

export function createConnectionPool(options: {
  connections: number;
  /** Also the most that a server may ask for. */
  keepAliveMs: number;
  /** How long a server may take until its answer begins; five minutes unless set. */
  answerTimeoutMs?: number;
}): ConnectionPool {
  return new Dispatcher1Wrapper(
    new Agent({
      connect: connectToServer,
      connections: options.connections,
      keepAliveTimeout: options.keepAliveMs,
      keepAliveMaxTimeout: options.keepAliveMs,
      headersTimeout: options.answerTimeoutMs,
    }),
  );
}

/** The settings are read at every new connection: they may come with the public configuration, after this module. */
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

/** Where a host of `TARVEXBRD_HOST_MAP` is really served, and the certificate authority to trust for it. */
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

/** Connectors remember TLS sessions, so there is one for each authority file. */
function connectorFor(authorityFile: string): buildConnector.connector {
  const known = connectors.get(authorityFile);
  if (known) return known;
  const authority = authorityFile ? { ca: readFileSync(authorityFile, 'utf8') } : {};
  const connector = buildConnector({ ...authority, timeout: CONNECT_TIMEOUT_MS, allowH2: false });
  connectors.set(authorityFile, connector);
  return connector;
}
