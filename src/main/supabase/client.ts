/**
 * Clients for the hosted back end. One client signs in and holds the session. Data is read and written by a separate
 * client for each account.
 */
import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { messageOf } from '../../shared/errors/codedError.ts';
import { createConnectionPool, httpFetch } from '../utils/http.ts';
import { noteServerTime } from '../utils/serverClock.ts';
import { createInstrumentedFetch } from './postgrestEgressMeter.ts';

/**
 * A reserved domain that never exists. If no back end is configured, requests fail as unreachable and the program still
 * starts.
 */
const UNCONFIGURED = { url: 'http://back-end.invalid', key: 'unconfigured' };

/**
 * The implicit flow puts the tokens in the sign-in link. A code exchange would need storage that survives a restart.
 */
const SIGN_IN_SETTINGS = { autoRefreshToken: false, detectSessionInUrl: false, flowType: 'implicit' } as const;
const REALTIME_SETTINGS = { params: { eventsPerSecond: 10 } };

/** The timeout keeps a request without a response from blocking everything that waits for the session. */
const backEndPool = createConnectionPool({ connections: 32, keepAliveMs: 60_000, answerTimeoutMs: 60_000 });
const meteredFetch = createInstrumentedFetch((input, init) => httpFetch(input, { ...init, pool: backEndPool }));
/**
 * Called with the access token when the tables reject it, which can happen before it expires. The session code then
 * refreshes it.
 */
let reportRejectedToken = (_token: string): void => {};
/** The window shows the account's data until the server has responded to the sign-out. */
const SIGN_OUT_LIMIT_MS = 5_000;
const backEndFetch: typeof fetch = async (input, init) => {
  const { pathname } = new URL(String(input));
  const limit = pathname === '/auth/v1/logout' && { signal: AbortSignal.timeout(SIGN_OUT_LIMIT_MS) };
  const answer = await meteredFetch(input, { ...init, ...limit });
  noteServerTime(answer);
  if (answer.status === 401 && pathname.startsWith('/rest/')) {
    reportRejectedToken(new Headers(init?.headers).get('authorization')?.replace(/^Bearer /i, '') ?? '');
  }
  return answer;
};

const MISSING_TABLE_CODES = ['42P01', 'PGRST205'];
const MISSING_TABLE_TEXTS = ['not find the table', 'does not exist', 'not found'];

const sessionMemory = new Map<string, string>();
let client: SupabaseClient | null = null;

/** Always null, because the program has no administrator key. */
export const supabaseAdmin = null;

export function onRejectedToken(listener: typeof reportRejectedToken): void {
  reportRejectedToken = listener;
}

/** Creates the client at first use, because the configuration is loaded after this module. */
export function supabase(): SupabaseClient {
  if (client) return client;
  const { url, anonKey } = backEndSettings();
  if (!url || !anonKey) console.error('[Supabase] Missing SUPABASE_URL or SUPABASE_ANON_KEY in .env');
  client = createClient(url || UNCONFIGURED.url, anonKey || UNCONFIGURED.key, {
    // Keep the session in our own storage, so that `forgetClientSession` can remove it without a request to the server.
    auth: { ...SIGN_IN_SETTINGS, persistSession: true, storage: memoryStorage(sessionMemory) },
    global: { fetch: backEndFetch },
    realtime: REALTIME_SETTINGS,
  });
  return client;
}

/**
 * Creates a client for data only, which sends the token that `accessToken` returns. With `retry`, failed reads are
 * repeated for up to seven seconds.
 */
export function createAccountClient(accessToken: () => Promise<string>, { retry = true } = {}): SupabaseClient {
  const { url, anonKey } = backEndSettings();
  return createClient(url || UNCONFIGURED.url, anonKey || UNCONFIGURED.key, {
    accessToken,
    db: { retry },
    global: { fetch: backEndFetch },
    realtime: REALTIME_SETTINGS,
  });
}

/** Creates a client for a session that must stay separate from the signed-in one. */
export function createSeparateClient(): SupabaseClient {
  const { url, anonKey } = backEndSettings();
  return createClient(url || UNCONFIGURED.url, anonKey || UNCONFIGURED.key, {
    auth: { ...SIGN_IN_SETTINGS, persistSession: false },
    global: { fetch: backEndFetch },
  });
}

/**
 * Removes the session from the data client without ending it on the server: without a session, `signOut` sends no
 * request.
 */
export async function forgetClientSession(): Promise<void> {
  sessionMemory.clear();
  await supabase().auth.signOut({ scope: 'local' });
}

export function backEndSettings(env = process.env): { url: string; anonKey: string } {
  return { url: env.SUPABASE_URL ?? '', anonKey: env.SUPABASE_ANON_KEY ?? '' };
}

/** Queries a table that doesn't exist. The error for a missing table proves that the server can be reached. */
export async function testConnection(): Promise<boolean> {
  try {
    const { error } = await supabase().from('_test').select('*').limit(1);
    if (error && !isMissingTable(error)) {
      console.error('[Supabase] 연결 실패:', error.message);
      return false;
    }
    console.log(error ? '[Supabase] 연결 성공 (테이블은 아직 없음, 정상)' : '[Supabase] 연결 성공');
    return true;
  } catch (error) {
    console.error('[Supabase] 연결 중 예외:', messageOf(error));
    return false;
  }
}

function isMissingTable({ code, message }: { code: string; message: string }): boolean {
  const text = message.toLowerCase();
  return MISSING_TABLE_CODES.includes(code) || MISSING_TABLE_TEXTS.some((part) => text.includes(part));
}

function memoryStorage(memory: Map<string, string>) {
  return {
    getItem: (key: string) => memory.get(key) ?? null,
    setItem: (key: string, value: string) => void memory.set(key, value),
    removeItem: (key: string) => void memory.delete(key),
  };
}
