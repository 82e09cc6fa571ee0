/*
 * Builds the errors for the ways in which a request to the API server can fail: the session does
 * not fit, the time runs out, the server refuses, or the answer is not JSON. Each function returns
 * its error instead of throwing it, so the caller has to write `throw`. A stable `code` serves the
 * program, and the message is a full sentence for people.
 */
import { type CodedError, codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';

/**
 * The error of a failed request to the API server. Callers decide by `code` and `status` whether the server may have
 * acted.
 */
export interface ServerRequestError extends CodedError {
  /** Undefined if nothing was sent; null if the answer was unreadable and had no status. */
  status?: number | 'timeout' | null;
  /** The parsed answer, if there was one. */
  payload?: unknown;
  details?: unknown;
  /** Whether an AI provider had already been called, according to the server. */
  providerAttempted?: boolean;
  timeoutMs?: number;
  path?: string | null;
  responseDiagnostics?: ResponseDiagnostics;
}

/**
 * Header values are null if the header is absent or blank.
 */
interface ResponseDiagnostics {
  status: number | null;
  path: string | null;
  contentType: string | null;
  hostRequestId: string | null;
  cfRay: string | null;
}

const RESPONSE_DIAGNOSTIC_TEXT_LIMIT = 256;
const HOST_REQUEST_ID_HEADER = 'x-request-id';

const ACCOUNT_CHANGED = {
  status: 409,
  message: 'The signed-in account changed while the paid AI request was running.',
};
/**
 * These statuses are chosen here and don't come from an answer of the server. Both account codes
 * share one text but stay distinguishable by `code`.
 */
const SESSION_FAILURES = {
  missing_auth_account_scope: ACCOUNT_CHANGED,
  auth_account_changed: ACCOUNT_CHANGED,
  auth_session_expired: { status: 401, message: 'Your login session expired. Please sign in again and retry.' },
  auth_session_unavailable: {
    status: 503,
    message: 'The login session could not be verified. Check your connection and retry.',
  },
  not_authenticated: { status: 401, message: 'Please sign in before starting a paid AI job.' },
};

export function sessionFailure(code: keyof typeof SESSION_FAILURES): ServerRequestError {
  return codedError(code, SESSION_FAILURES[code]);
}

export function timeoutFailure(path: string, timeoutMs: number, cause: unknown): ServerRequestError {
  // Only the text is rounded: 120000 ms reads as "120s", and 400 ms as "0s". The exact value stays
  // in `timeoutMs`.
  const message = `Paid AI server request timed out (${Math.round(timeoutMs / 1000)}s).`;
  return codedError('paid_ai_server_timeout', { message, status: 'timeout', timeoutMs, path, cause });
}

export function refusalFrom(status: number, payload: unknown): ServerRequestError {
  const answer = recordOf(payload);
  const { providerAttempted } = recordOf(answer.details);
  // The first text that isn't empty becomes the code, so status 502 without `error` and `code`
  // gives "http_502". A `providerAttempted` that isn't a boolean is left off, which keeps
  // "unknown" apart from false.
  return codedError(textOf(answer.error) || textOf(answer.code) || `http_${status}`, {
    message: textOf(answer.message) || textOf(answer.error) || `Paid AI server request failed (${status})`,
    status,
    payload,
    details: answer.details ?? null,
    ...(typeof providerAttempted === 'boolean' && { providerAttempted }),
  });
}

export function unreadableAnswer(response: Response, requestPath: string): ServerRequestError {
  const responseDiagnostics: ResponseDiagnostics = {
    status: Number.isFinite(response.status) ? response.status : null,
    path: diagnosticText(requestPath),
    contentType: diagnosticText(response.headers.get('content-type')),
    hostRequestId: diagnosticText(response.headers.get(HOST_REQUEST_ID_HEADER)),
    cfRay: diagnosticText(response.headers.get('cf-ray')),
  };
  const { status, path } = responseDiagnostics;
  const label = `${status === null ? 'unknown status' : `HTTP ${status}`}${path ? `, ${path}` : ''}`;
  const message = `Paid AI server returned an unreadable response (${label}).`;
  // Spreading the diagnostics also puts `status` and `path` on the error itself, where callers
  // look for them with other failures.
  return codedError('invalid_server_response', { message, ...responseDiagnostics, responseDiagnostics });
}

function diagnosticText(value: string | null): string | null {
  // Control characters become spaces, so a header value can't break a line of the log. A text of
  // 300 characters is cut to 256 plus three dots.
  const text = (value ?? '').trim().replace(/[\u0000-\u001f\u007f]+/g, ' ');
  if (!text) return null;
  return text.length > RESPONSE_DIAGNOSTIC_TEXT_LIMIT ? `${text.slice(0, RESPONSE_DIAGNOSTIC_TEXT_LIMIT)}...` : text;
}
