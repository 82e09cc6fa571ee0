/** The words that a record of sockets may hold; whatever else a socket tells is left out. */

import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';

const ERROR_CODES: ReadonlySet<unknown> = new Set([
  'ECONNRESET',
  'ETIMEDOUT',
  'EPIPE',
  'ECONNABORTED',
  'ENETDOWN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'WS_ERR_INVALID_CLOSE_CODE',
  'WS_ERR_INVALID_UTF8',
  'WS_ERR_UNEXPECTED_RSV_1',
  'WS_ERR_UNEXPECTED_RSV_2_3',
  'WS_ERR_UNSUPPORTED_MESSAGE_LENGTH',
]);

/** Who asks for a close, by the functions on the way there. */
const CLOSE_ORIGINS = [
  'receiverOnConclude',
  'receiverOnError',
  'checkConnection',
  'cleanupWebSocket',
  'disconnect',
  'destroyProvider',
] as const;

/** The headers that tell the way to a server behind a hosting platform; the three last ones are the platform's own. */
const ROUTE_HEADERS = [
  ['cf-ray', 'cf-ray', /^[a-f0-9]{16,32}-[A-Z0-9]{3,8}$/i],
  ['edge', 'COLLABORATION_TRACE_EDGE_HEADER', /^[a-z0-9/-]{1,64}$/i],
  ['request', 'COLLABORATION_TRACE_REQUEST_HEADER', /^[a-z0-9_-]{16,64}$/i],
  ['zone', 'COLLABORATION_TRACE_ZONE_HEADER', /^[a-z0-9-]{1,64}$/i],
] as const;

export function errorCode(error: unknown): string {
  const code = codeOf(error);
  return ERROR_CODES.has(code) ? String(code) : 'unknown';
}

export function closeOrigin(stack = ''): string {
  const named = CLOSE_ORIGINS.find((name) => stack.includes(name));
  return named ?? (stack.includes('CollaborationTransport') ? 'lifecycle-retirement' : 'other');
}

export function routeOf(response: unknown): Record<string, string | null> {
  const headers = recordOf(recordOf(response).headers);
  const entries = ROUTE_HEADERS.map(([name, setting, pattern]) => {
    const header = name === 'cf-ray' ? name : process.env[setting]?.trim().toLowerCase();
    const value = header ? headers[header] : null;
    return [name, typeof value === 'string' && value.length <= 64 && pattern.test(value) ? value : null];
  });
  return Object.fromEntries(entries);
}

/** Of an answer that was anything but the wanted switch of protocols. */
export function refusalFacts(response: unknown) {
  const { statusCode, headers } = recordOf(response);
  const isStatus = Number.isInteger(statusCode) && Number(statusCode) >= 100 && Number(statusCode) <= 599;
  const { server } = recordOf(headers);
  const isKnown = typeof server === 'string' && server.toLowerCase() === 'cloudflare';
  return { httpStatus: isStatus ? statusCode : null, server: isKnown ? 'cloudflare' : null, route: routeOf(response) };
}
