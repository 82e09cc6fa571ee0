/**
 * Sends requests of the incremental protocol: for one account, with one time limit for the whole request, and with
 * answers of limited size.
 */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import {
  type AccountScope,
  authSessionProvider as auth,
  userIdOf,
} from '../../../supabase/auth/authSessionProvider.ts';
import { ensureFreshSession } from '../../../supabase/auth/sessionRefresh.ts';
import { httpFetch } from '../../../utils/http.ts';
import { getBaseUrl } from '../../ai/server/paidAiServerClient.ts';

/**
 * Posts a JSON body to a path under the server's base URL and returns the parsed answer. The
 * deadline covers the whole exchange: getting a token, sending, reading the body and, if needed,
 * one repetition. The account is checked before and after the session is refreshed and again after
 * the answer was read, because it can change during each wait. An unsuccessful status becomes an
 * error with the server's code and the status, which callers use to tell a refusal from an unclear
 * outcome.
 */
export interface IncrementalRequestOptions {
  body: object;
  expectedAccountScope: AccountScope;
}

export type IncrementalRequestJson = (path: string, options: IncrementalRequestOptions) => Promise<unknown>;

export const MAX_RESPONSE_BYTES = 1024 * 1024;
const REQUEST_TIMEOUT_MS = 120_000;

/** Returns the parsed answer, or null if it is empty. */
export const requestJson: IncrementalRequestJson = async (path, options) => {
  const baseUrl = getBaseUrl();
  if (!baseUrl) throw codedError('paid_ai_server_not_configured');
  const send = (signal: AbortSignal) => exchange(baseUrl + path, options, signal);
  return withDeadline(send, { ms: REQUEST_TIMEOUT_MS, code: 'paid_ai_server_timeout' });
};

async function exchange(url: string, { body, expectedAccountScope }: IncrementalRequestOptions, signal: AbortSignal) {
  const attempt = async (force: boolean) => {
    const token = await accessToken(expectedAccountScope, force);
    const response = await httpFetch(url, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json', accept: 'application/json' },
      body: JSON.stringify(body),
      signal,
    });
    const payload = await readBoundedJson(response);
    // Discard an answer that arrives after an account change.
    assertUsable(expectedAccountScope);
    return { response, payload };
  };

  let { response, payload } = await attempt(false);
  // Repeats the request once with a forced refresh, and only if the server says that the sign-in
  // was refused. A 401 with another code, or a second 401, is thrown below.
  if (response.status === 401 && refusalCode(payload) === 'not_authenticated') {
    ({ response, payload } = await attempt(true));
  }
  if (response.ok) return payload;
  const { status } = response;
  // Only a plain number of seconds with up to nine digits is passed on. For `120` the error gets
  // retryAfterSeconds 120, while a header with a date is ignored.
  const retryAfter = response.headers.get('retry-after') ?? '';
  throw codedError(refusalCode(payload) || `http_${status}`, {
    status,
    ...(/^(0|[1-9]\d{0,8})$/.test(retryAfter) && { retryAfterSeconds: Number(retryAfter) }),
  });
}

async function accessToken(scope: AccountScope, force: boolean): Promise<string> {
  assertSameAccount(scope);
  const session = await ensureFreshSession({ force }).catch((cause) => {
    throw codedError('auth_session_unavailable', { status: 503, cause });
  });
  assertUsable(scope);
  if (!session) throw codedError('auth_session_unavailable', { status: 503 });
  if (userIdOf(session) !== scope.userId) throw codedError('auth_account_changed', { status: 409 });
  const token = session.access_token.trim();
  if (!token) throw codedError('not_authenticated', { status: 401 });
  return token;
}

function assertSameAccount(scope: AccountScope): void {
  if (auth.isAccountScopeCurrent(scope)) return;
  // Tells an account that has to sign in again from a real change of account, so that the two get
  // different codes.
  const mustSignInAgain = auth.getReauthState()?.userId === scope.userId;
  throw mustSignInAgain
    ? codedError('auth_session_expired', { status: 401 })
    : codedError('auth_account_changed', { status: 409 });
}

function assertUsable(scope: AccountScope): void {
  assertSameAccount(scope);
  if (!auth.isCurrentSessionUsable()) throw codedError('auth_session_unavailable', { status: 503 });
}

async function readBoundedJson({ body, headers, status }: Response): Promise<unknown> {
  const declared = headers.get('content-length') || '0';
  const tooLarge = () => codedError('vr_incremental_transport_response_too_large', { status });
  // A missing length counts as 0 and passes, but a malformed one such as `12a` is refused as too
  // large.
  const isPlainNumber = /^(0|[1-9]\d*)$/.test(declared);
  if (!isPlainNumber || Number(declared) > MAX_RESPONSE_BYTES) {
    await body?.cancel().catch(() => {}); // The answer is rejected in any case.
    throw tooLarge();
  }
  const pieces: Uint8Array[] = [];
  let length = 0;
  try {
    for await (const piece of body ?? []) {
      // Counts the bytes that really arrive, because the declared length may be missing or wrong.
      // Exactly MAX_RESPONSE_BYTES is still accepted. Beyond that the loop ends early, and the
      // error is thrown after the try block, so that the catch doesn't turn it into `unreadable`.
      length += piece.length;
      if (length > MAX_RESPONSE_BYTES) break;
      pieces.push(piece);
    }
    if (length <= MAX_RESPONSE_BYTES) return length === 0 ? null : JSON.parse(Buffer.concat(pieces).toString('utf8'));
  } catch (cause) {
    throw codedError('vr_incremental_transport_response_unreadable', { status, cause });
  }
  throw tooLarge();
}

/**
 * Prefers `error` to `code`. If the result is empty, exchange falls back to a code such as
 * `http_502`.
 */
function refusalCode(payload: unknown): string {
  const { error, code } = recordOf(payload);
  return textOf(error || code);
}
