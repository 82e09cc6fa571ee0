/**
 * The hosted back end's clients. One signs in and holds the session; data is read and written by one that is made for
 * each account.
 */
import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { messageOf } from '../../shared/errors/codedError.ts';
import { createConnectionPool, httpFetch } from '../utils/http.ts';
import { createInstrumentedFetch } from './postgrestEgressMeter.ts';

/** Reserved never to exist: without an address every request fails as unreachable instead of the start failing. */
const UNCONFIGURED = { url: 'http://back-end.invalid', key: 'unconfigured' };

/** Links of a browser sign-in bring the tokens themselves: a code exchange would need storage that outlives the client. */
const SIGN_IN_SETTINGS = { autoRefreshToken: false, detectSessionInUrl: false, flowType: 'implicit' } as const;
const REALTIME_SETTINGS = { params: { eventsPerSecond: 10 } };

/** A request that the back end leaves unanswered would otherwise hold every caller that waits for the session. */
const backEndPool = createConnectionPool({ connections: 32, keepAliveMs: 60_000, answerTimeoutMs: 60_000 });
const meteredFetch = createInstrumentedFetch((input, init) => httpFetch(input, { ...init, pool: backEndPool }));
/** The tables may refuse a token long before its time has run out, and only whoever holds the session can act on it. */
let tellRefusedToken = (_token: string): void => {};
/** The window goes on showing the account's work until the server has answered a sign-out. */
const SIGN_OUT_LIMIT_MS = 5_000;
const backEndFetch: typeof fetch = async (input, init) => {
  const { pathname } = new URL(String(input));
  const limit = pathname === '/auth/v1/logout' && { signal: AbortSignal.timeout(SIGN_OUT_LIMIT_MS) };
  const answer = await meteredFetch(input, { ...init, ...limit });
  if (answer.status === 401 && pathname.startsWith('/rest/')) {
    tellRefusedToken(new Headers(init?.headers).get('authorization')?.replace(/^Bearer /i, '') ?? '');
  }
  return answer;
};

const MISSING_TABLE_CODES = ['42P01', 'PGRST205'];
const MISSING_TABLE_TEXTS = ['not find the table', 'does not exist', 'not found'];

const sessionMemory = new Map<string, string>();
let client: SupabaseClient | null = null;

/** The program holds no privileged key. */
export const supabaseAdmin = null;

export function onRefusedToken(listener: typeof tellRefusedToken): void {
  tellRefusedToken = listener;
}

/** Made at the first use, when the public configuration is in the environment. */
export function supabase(): SupabaseClient {
  if (client) return client;
  const { url, anonKey } = backEndSettings();
  if (!url || !anonKey) console.error('[Supabase] Missing SUPABASE_URL or SUPABASE_ANON_KEY in .env');
  client = createClient(url || UNCONFIGURED.url, anonKey || UNCONFIGURED.key, {
    // The session lives in our memory, so that `forgetClientSession` can take it away without asking the server.
    auth: { ...SIGN_IN_SETTINGS, persistSession: true, storage: memoryStorage(sessionMemory) },
    global: { fetch: backEndFetch },
    realtime: REALTIME_SETTINGS,
  });
  return client;
}

/**
 * Reads and writes data with whatever token it is given, and knows nothing of signing in. With `retry`, reads that break
 * off are sent again for up to seven seconds.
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

/** A second client, for a session that must never meet the signed-in one. */
export function createSeparateClient(): SupabaseClient {
  const { url, anonKey } = backEndSettings();
  return createClient(url || UNCONFIGURED.url, anonKey || UNCONFIGURED.key, {
    auth: { ...SIGN_IN_SETTINGS, persistSession: false },
    global: { fetch: backEndFetch },
  });
}

/** Takes the session out of the data client. On the server it goes on: a client without a session has none to end. */
export async function forgetClientSession(): Promise<void> {
  sessionMemory.clear();
  await supabase().auth.signOut({ scope: 'local' });
}

export function backEndSettings(env = process.env): { url: string; anonKey: string } {
  return { url: env.SUPABASE_URL ?? '', anonKey: env.SUPABASE_ANON_KEY ?? '' };
}

/** Asks for a table that never exists: an answer that says so proves that the server was reached. */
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
