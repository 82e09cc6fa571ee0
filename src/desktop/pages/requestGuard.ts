import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

/** Every page sees this origin in every run; the browser resolves the name to the port of this run. */
export const PAGES_HOST = 'app.localhost';
export const PAGES_ORIGIN = `http://${PAGES_HOST}`;

/** Pages of a partition have an origin, and with it a storage, of their own. */
export function partitionOrigin(partition: string | undefined): string {
  return partition ? `http://${partition.toLowerCase().replace(/[^a-z0-9-]/g, '-')}.${PAGES_HOST}` : PAGES_ORIGIN;
}

const COOKIE_NAME = 'tarvexbrd-run';

export interface RequestGuard {
  /** What the browser must hold before it may ask for anything. */
  readonly cookie: { name: string; value: string };
  /** The request comes from a page of this run's browser, and from no other program or site. */
  admits(request: IncomingMessage): boolean;
  /** A page of the program's main origin asks, and its script says so itself. */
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
