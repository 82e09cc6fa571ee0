import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

/**
 * Pages have this origin in every run, so their storage persists. The browser maps the host to the port of the current
 * run.
 */
export const PAGES_HOST = 'app.localhost';
export const PAGES_ORIGIN = `http://${PAGES_HOST}`;

/** Pages of a partition have their own origin, and therefore their own storage. */
export function partitionOrigin(partition: string | undefined): string {
  return partition ? `http://${partition.toLowerCase().replace(/[^a-z0-9-]/g, '-')}.${PAGES_HOST}` : PAGES_ORIGIN;
}

const COOKIE_NAME = 'tarvexbrd-run';

export interface RequestGuard {
  /** The browser must send this cookie with every request. */
  readonly cookie: { name: string; value: string };
  /** Returns true if the request comes from a page in this run's browser, not from another program or website. */
  admits(request: IncomingMessage): boolean;
  /** Returns true if the request comes from a script in a page of the program's main origin. */
  admitsBridge(request: IncomingMessage): boolean;
}

export function createRequestGuard(secret = randomBytes(32).toString('base64url')): RequestGuard {
  function admits({ headers }: IncomingMessage): boolean {
    const { host = '', origin } = headers;
    const ownHost = host === PAGES_HOST || host.endsWith(`.${PAGES_HOST}`);
    const ownOrigin = origin === undefined || origin === `http://${host}`;
    return ownHost && ownOrigin && readCookies(headers.cookie, COOKIE_NAME).some((value) => isSame(value, secret));
  }

  return {
    cookie: { name: COOKIE_NAME, value: secret },
    admits,
    admitsBridge: (request) =>
      request.headers.host === PAGES_HOST && request.headers.origin === PAGES_ORIGIN && admits(request),
  };
}

function readCookies(header = '', name: string): string[] {
  return header
    .split(';')
    .map((cookie) => cookie.trim())
    .filter((cookie) => cookie.startsWith(`${name}=`))
    .map((cookie) => cookie.slice(name.length + 1));
}

function isSame(given: string, secret: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(secret)];
  return left.length === right.length && timingSafeEqual(left, right);
}
