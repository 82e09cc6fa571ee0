/** Validates addresses of the collaboration server. Unencrypted connections are only allowed to this computer. */
import { protocolError } from '../inputs.ts';

const BOARD_COLLABORATION_ROUTE = '/api/collaboration';
const API_ADDRESS_NAMES = ['PAID_AI_SERVER_BASE_URL', 'PUBLIC_API_BASE_URL', 'TARVEXBRD_PAID_API_BASE_URL'] as const;
const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]', '::1'];
const MAX_ROUTE_TOKEN_CHARS = 2_048;

export type Environment = Readonly<Record<string, string | undefined>>;

/** An address set by a developer. It replaces the one from the API server. */
export function addressOverride(env: Environment): string {
  return env.BOARD_COLLABORATION_WEBSOCKET_URL?.trim() ?? '';
}

/** In order of priority. */
export function apiAddresses(env: Environment): string[] {
  return API_ADDRESS_NAMES.map((name) => env[name]?.trim() ?? '').filter(Boolean);
}

export function resolveBoardCollaborationWebSocketUrl(env: Environment): string {
  const override = addressOverride(env);
  if (override) return normalizeExplicitWebSocketUrl(override);
  const [apiAddress] = apiAddresses(env);
  if (!apiAddress) throw protocolError('board_collaboration_server_not_configured');
  return deriveWebSocketUrl(apiAddress);
}

/** Validates an address from the settings or from the API server. */
export function normalizeExplicitWebSocketUrl(value: unknown): string {
  const url = parseUrl(value);
  const isSocket = url && isSecure(url, 'wss:', 'ws:') && isBare(url) && url.pathname === BOARD_COLLABORATION_ROUTE;
  if (!isSocket) throw protocolError('board_collaboration_server_not_configured');
  return url.href;
}

/** Derives the default address from that of the API server. */
function deriveWebSocketUrl(apiAddress: string): string {
  const url = parseUrl(apiAddress);
  if (!url || !isSecure(url, 'https:', 'http:') || !isBare(url)) {
    throw protocolError('board_collaboration_server_not_configured');
  }
  return `${url.protocol === 'https:' ? 'wss' : 'ws'}://${url.host}${BOARD_COLLABORATION_ROUTE}`;
}

/** Validates an address that the server issued for one board. It contains an access token. */
export function normalizeIssuedBoardCollaborationWebSocketUrl(value: unknown): string {
  const url = parseUrl(value);
  const [[name, token = ''] = [], ...more] = [...(url?.searchParams ?? [])];
  const isIssued =
    url &&
    isSecure(url, 'wss:', 'ws:') &&
    !hasLogin(url) &&
    !url.href.includes('#') &&
    url.pathname === BOARD_COLLABORATION_ROUTE &&
    name === 'route' &&
    !more.length &&
    token !== '' &&
    token.length <= MAX_ROUTE_TOKEN_CHARS;
  if (!isIssued) throw protocolError('board_collaboration_route_invalid');
  return url.href;
}

export function httpBaseUrlFromWebSocketUrl(socketUrl: string): string {
  const { protocol, host } = new URL(socketUrl);
  return `${protocol === 'wss:' ? 'https' : 'http'}://${host}`;
}

export function parseUrl(value: unknown): URL | null {
  return typeof value === 'string' ? URL.parse(value) : null;
}

/** Tokens are only sent over encrypted connections, or to this computer. */
export function canSendTokenTo(address: string): boolean {
  const url = parseUrl(address);
  return url !== null && isSecure(url, 'https:', 'http:');
}

export const hasLogin = ({ username, password }: URL): boolean => username !== '' || password !== '';

function isSecure({ protocol, hostname }: URL, encrypted: string, plain: string): boolean {
  return protocol === encrypted || (protocol === plain && LOOPBACK_HOSTS.includes(hostname.toLowerCase()));
}

/** Checks the text, because `URL` reports an empty query or fragment like a missing one. */
function isBare(url: URL): boolean {
  return !hasLogin(url) && !/[?#]/.test(url.href);
}
