/** Reduces errors, stacks and headers to known values that may be written to the connection log. */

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

/** Function names in a stack trace that tell what closed a socket. */
const CLOSE_ORIGINS = [
  'receiverOnConclude',
  'receiverOnError',
  'checkConnection',
  'cleanupWebSocket',
  'disconnect',
  'destroyProvider',
] as const;

/** Response headers that describe the route through the hosting platform. The last three names are configurable. */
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

/** Describes a response that rejected the WebSocket upgrade. */
export function refusalFacts(response: unknown) {
  const { statusCode, headers } = recordOf(response);
  const isStatus = Number.isInteger(statusCode) && Number(statusCode) >= 100 && Number(statusCode) <= 599;
  const { server } = recordOf(headers);
  const isKnown = typeof server === 'string' && server.toLowerCase() === 'cloudflare';
  return { httpStatus: isStatus ? statusCode : null, server: isKnown ? 'cloudflare' : null, route: routeOf(response) };
}
