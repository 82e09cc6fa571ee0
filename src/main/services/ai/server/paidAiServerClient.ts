/**
 * The authenticated JSON client of the API server. Every request belongs to the account whose scope the caller
 * captured.
 */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import {
  type AccountScope,
  authSessionProvider as provider,
  userIdOf,
} from '../../../supabase/auth/authSessionProvider.ts';
import { ensureFreshSession } from '../../../supabase/auth/sessionRefresh.ts';
import { type ConnectionPool, createConnectionPool, httpFetch } from '../../../utils/http.ts';
import { noteServerTime } from '../../../utils/serverClock.ts';
import { refusalFrom, sessionFailure, timeoutFailure, unreadableAnswer } from './serverRequestError.ts';
import { logTeamAssetReadTiming } from './teamAssetReadTiming.ts';

export interface RequestJsonOptions {
  /** The default is "GET". */
  method?: string;
  /** Sent as JSON. Null sends no body. */
  body?: unknown;
  headers?: Record<string, string>;
  /** The timeout of one exchange, including the refresh of the session. */
  timeoutMs?: number | null;
  /** The scope that the caller captured before its work began. */
  expectedAccountScope: AccountScope;
  /**
   * Set this to false for background reports: a failed forced refresh makes the session unusable, which closes open
   * boards.
   */
  refreshOnAuthFailure?: boolean;
}

export type RequestJson = (path: string, options: RequestJsonOptions) => Promise<unknown>;

/**
 * Hooks of the asset store for every request. They are passed in at startup, because the asset store itself uses this
 * client.
 */
export interface AssetUploadHooks {
  /** Returns null if the request can be sent at once, otherwise a promise for the uploads that the body refers to. */
  awaitUploadsIn(path: string, body: unknown, userId: string): Promise<void> | null;
  measureAssetUploadPhase<Result>(key: string, operation: () => Promise<Result>): Promise<Result>;
}

interface Exchange {
  response: Response;
  payload: unknown;
}

const SERVER_ADDRESS_NAMES = ['PAID_AI_SERVER_BASE_URL', 'PUBLIC_API_BASE_URL', 'TARVEXBRD_PAID_API_BASE_URL'];
const DEFAULT_REQUEST_TIMEOUT_MS = 120_000;
/** Timers with a longer delay fire immediately. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;
const TEAM_ASSET_READ_BATCH_ROUTE = '/api/team/assets/read-presign/batch';
const FILE_LIBRARY_ROUTE_PREFIX = '/api/board-file-library/';

/** Boards with many images send several batches at once. */
const teamAssetReadPool = createConnectionPool({ connections: 6, keepAliveMs: 60_000 });
/** Keeps connections open while the library is in use, because opening a new one takes up to three seconds. */
const fileLibraryPool = createConnectionPool({ connections: 4, keepAliveMs: 50_000 });

let uploads: AssetUploadHooks = {
  awaitUploadsIn: () => null,
  measureAssetUploadPhase: (_key, operation) => operation(),
};

export function bindAssetUploadHooks(hooks: AssetUploadHooks): void {
  uploads = hooks;
}

/** Returns the parsed answer, or null for an empty one. Throws a `ServerRequestError` for everything except success. */
export const requestJson: RequestJson = (path, options) =>
  uploads.measureAssetUploadPhase(path, () => requestJsonUnmeasured(path, options));

export function isConfigured(): boolean {
  return getBaseUrl() !== '';
}

export function getBaseUrl(): string {
  return getConfigurationSummary().baseUrl ?? '';
}

/** Reads the environment at every call, because the public configuration is written into it during startup. */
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

/** Sends one request. The timeout includes the refresh of the session. */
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
  noteServerTime(response);
  const payload = await parseJson(response, path);
  if (path === TEAM_ASSET_READ_BATCH_ROUTE) {
    const marks = [started, tokenReady, headersReceived, performance.now()] as const;
    logTeamAssetReadTiming(marks, response.headers.get('server-timing'));
  }
  return { response, payload };
}

/** Checks the session only after trying to refresh it, so that a session that failed temporarily can recover. */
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

/** Sets "Accept" last, so that callers can't override it: the answer must be JSON. */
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

/** The value from the environment is used only if the caller passes none. */
function exchangeTimeout(wanted: number | null | undefined): number {
  const milliseconds = Math.floor(Number(wanted ?? process.env.PAID_AI_SERVER_REQUEST_TIMEOUT_MS));
  return milliseconds > 0 ? Math.min(milliseconds, LONGEST_TIMER_MS) : DEFAULT_REQUEST_TIMEOUT_MS;
}
