/** The one authenticated JSON client of the API server. Every request belongs to the account it was captured for. */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import {
  type AccountScope,
  authSessionProvider as provider,
  userIdOf,
} from '../../../supabase/auth/authSessionProvider.ts';
import { ensureFreshSession } from '../../../supabase/auth/sessionRefresh.ts';
import { type ConnectionPool, createConnectionPool, httpFetch } from '../../../utils/http.ts';
import { refusalFrom, sessionFailure, timeoutFailure, unreadableAnswer } from './serverRequestError.ts';
import { logTeamAssetReadTiming } from './teamAssetReadTiming.ts';

export interface RequestJsonOptions {
  /** "GET" unless given. */
  method?: string;
  /** Sent as JSON text; null sends nothing. */
  body?: unknown;
  headers?: Record<string, string>;
  /** Of each exchange, the refresh of the session included. */
  timeoutMs?: number | null;
  /** As the caller captured it before its work began. */
  expectedAccountScope: AccountScope;
  /**
   * False for background reports: a forced refresh that fails makes the session unusable, and that closes open boards.
   */
  refreshOnAuthFailure?: boolean;
}

export type RequestJson = (path: string, options: RequestJsonOptions) => Promise<unknown>;

/** What the asset store adds to every request; it uses this client itself, so the start hands it over. */
export interface AssetUploadHooks {
  /** Null when the request may go on at once; else it waits for the uploads that the body names. */
  awaitUploadsIn(path: string, body: unknown, userId: string): Promise<void> | null;
  measureAssetUploadPhase<Result>(key: string, operation: () => Promise<Result>): Promise<Result>;
}

interface Exchange {
  response: Response;
  payload: unknown;
}

const SERVER_ADDRESS_NAMES = ['PAID_AI_SERVER_BASE_URL', 'PUBLIC_API_BASE_URL', 'TARVEXBRD_PAID_API_BASE_URL'];
const DEFAULT_REQUEST_TIMEOUT_MS = 120_000;
/** A longer timer would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;
const TEAM_ASSET_READ_BATCH_ROUTE = '/api/team/assets/read-presign/batch';
const FILE_LIBRARY_ROUTE_PREFIX = '/api/board-file-library/';

/** Boards with many pictures send several batches at once. */
const teamAssetReadPool = createConnectionPool({ connections: 6, keepAliveMs: 60_000 });
/** Small requests while the library is open: a new connection costs up to three seconds, a kept one nothing. */
const fileLibraryPool = createConnectionPool({ connections: 4, keepAliveMs: 50_000 });

let uploads: AssetUploadHooks = {
  awaitUploadsIn: () => null,
  measureAssetUploadPhase: (_key, operation) => operation(),
};

export function bindAssetUploadHooks(hooks: AssetUploadHooks): void {
  uploads = hooks;
}

/** The parsed answer, null for an empty one. Everything but a success is a `ServerRequestError`. */
export const requestJson: RequestJson = (path, options) =>
  uploads.measureAssetUploadPhase(path, () => requestJsonUnmeasured(path, options));

export function isConfigured(): boolean {
  return getBaseUrl() !== '';
}

export function getBaseUrl(): string {
  return getConfigurationSummary().baseUrl ?? '';
}

/** Read at every request: the public configuration fills the environment at the start. */
export function getConfigurationSummary(): { configured: boolean; envName: string | null; baseUrl: string | null } {
  for (const envName of SERVER_ADDRESS_NAMES) {
    const address = process.env[envName]?.trim() ?? '';
    if (/^https?:\/\//i.test(address)) return { configured: true, envName, baseUrl: address.replace(/\/+$/, '') };
  }
  return { configured: false, envName: null, baseUrl: null };
}

async function requestJsonUnmeasured(path: string, options: RequestJsonOptions): Promise<unknown> {
  const { expectedAccountScope: scope, refreshOnAuthFailure = true } = options;
  requireExpectedAccountIdentity(scope);
  if (!isConfigured()) {
    throw codedError('paid_ai_server_not_configured', { message: 'The address of the API server is not configured.' });
  }
  if (typeof globalThis.fetch !== 'function') {
    throw codedError('fetch_unavailable', { message: 'This runtime cannot call the API server.' });
  }
  await uploads.awaitUploadsIn(path, options.body, scope.userId ?? '');

  let answer = await fetchPaidAiJson(path, options, { forceRefresh: false });
  if (refreshOnAuthFailure && isRefusedSignIn(answer)) {
    requireExpectedAccountScope(scope);
    answer = await fetchPaidAiJson(path, options, { forceRefresh: true });
  }
  requireExpectedAccountScope(scope);
  if (!answer.response.ok) throw refusalFrom(answer.response.status, answer.payload);
  return answer.payload;
}

/** One exchange under one time-out, which also covers the refresh of the session before it. */
async function fetchPaidAiJson(
  path: string,
  options: RequestJsonOptions,
  { forceRefresh }: { forceRefresh: boolean },
): Promise<Exchange> {
  const timeoutMs = exchangeTimeout(options.timeoutMs);
  try {
    return await withDeadline((signal) => exchange(path, options, { forceRefresh, signal }), {
      ms: timeoutMs,
      code: 'paid_ai_server_timeout',
    });
  } catch (error) {
    const isAborted = codeOf(error) === 'paid_ai_server_timeout' || (error as Error | null)?.name === 'AbortError';
    throw isAborted ? timeoutFailure(path, timeoutMs, error) : error;
  }
}

async function exchange(
  path: string,
  { method = 'GET', body = null, headers, expectedAccountScope }: RequestJsonOptions,
  { forceRefresh, signal }: { forceRefresh: boolean; signal: AbortSignal },
): Promise<Exchange> {
  const started = performance.now();
  const token = await requireAccessToken(expectedAccountScope, { forceRefresh });
  const tokenReady = performance.now();
  signal.throwIfAborted();
  requireExpectedAccountScope(expectedAccountScope);
  const response = await httpFetch(`${getBaseUrl()}${path}`, {
    method,
    headers: requestHeaders(token, { hasBody: body !== null, headers }),
    body: body === null ? null : JSON.stringify(body),
    pool: poolOf(path),
    signal,
  });
  const headersReceived = performance.now();
  const payload = await parseJson(response, path);
  if (path === TEAM_ASSET_READ_BATCH_ROUTE) {
    const marks = [started, tokenReady, headersReceived, performance.now()] as const;
    logTeamAssetReadTiming(marks, response.headers.get('server-timing'));
  }
  return { response, payload };
}

/**
 * Whether the session is usable is judged after the refresh only, so that a retry can bring it back after a passing
 * failure.
 */
async function requireAccessToken(scope: AccountScope, { forceRefresh }: { forceRefresh: boolean }): Promise<string> {
  requireExpectedAccountIdentity(scope);
  const session = await ensureFreshSession({ force: forceRefresh }).catch((error: unknown) => {
    console.warn('[paid-ai-server] auth session refresh failed:', messageOf(error));
    return null;
  });
  requireExpectedAccountScope(scope);
  if (!session) throw sessionFailure('auth_session_unavailable');
  if (userIdOf(session) !== scope.userId) throw sessionFailure('auth_account_changed');
  const token = session.access_token.trim();
  if (!token) throw sessionFailure('not_authenticated');
  return token;
}

function requireExpectedAccountScope(scope: AccountScope): void {
  requireExpectedAccountIdentity(scope);
  if (!provider.isCurrentSessionUsable()) throw sessionFailure('auth_session_unavailable');
}

function requireExpectedAccountIdentity(scope: AccountScope | null | undefined): void {
  const isComplete = typeof scope?.userId === 'string' && scope.userId.trim() && Number.isInteger(scope.generation);
  if (!isComplete) throw sessionFailure('missing_auth_account_scope');
  if (provider.isAccountScopeCurrent(scope)) return;
  const mustSignInAgain = provider.getReauthState()?.userId === scope.userId;
  throw sessionFailure(mustSignInAgain ? 'auth_session_expired' : 'auth_account_changed');
}

/** "Accept" comes last: the answer has to be JSON whatever the caller asks for. */
function requestHeaders(token: string, { hasBody, headers }: { hasBody: boolean; headers?: Record<string, string> }) {
  const merged = new Headers({ authorization: `Bearer ${token}` });
  if (hasBody) merged.set('content-type', 'application/json');
  for (const [name, value] of Object.entries(headers ?? {})) merged.set(name, value);
  merged.set('accept', 'application/json');
  return merged;
}

function poolOf(path: string): ConnectionPool | undefined {
  if (path === TEAM_ASSET_READ_BATCH_ROUTE) return teamAssetReadPool;
  return path.startsWith(FILE_LIBRARY_ROUTE_PREFIX) ? fileLibraryPool : undefined;
}

async function parseJson(response: Response, path: string): Promise<unknown> {
  const text = await response.text();
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    throw unreadableAnswer(response, path);
  }
}

function isRefusedSignIn({ response, payload }: Exchange): boolean {
  const { error } = (payload ?? {}) as { error?: unknown };
  return response.status === 401 && (error === 'not_authenticated' || codeOf(payload) === 'not_authenticated');
}

/** The environment's value stands in only for callers that name none. */
function exchangeTimeout(wanted: number | null | undefined): number {
  const milliseconds = Math.floor(Number(wanted ?? process.env.PAID_AI_SERVER_REQUEST_TIMEOUT_MS));
  return milliseconds > 0 ? Math.min(milliseconds, LONGEST_TIMER_MS) : DEFAULT_REQUEST_TIMEOUT_MS;
}
