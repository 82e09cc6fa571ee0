/*
 * Turns failures of a table query into HTTP answers. `refusalOf` copies the fields of a
 * `QueryError`, derives a status from the code of a Postgres error, and rethrows anything else.
 */
import type { HostedAnswer } from '../http.ts';

/** An error in the format that clients of table queries expect. */
export class QueryError extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: string | null;

  constructor(status: number, code: string, message: string, details: string | null = null) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

export const createParseError = (what: string) => new QueryError(400, 'PGRST100', `"failed to parse ${what}"`);

interface PostgresError extends Error {
  code: string;
  detail?: string;
  hint?: string;
}

/** HTTP status by Postgres error code. The whole code has priority over its class (the first two characters). */
const STATUS_BY_STATE: Record<string, number> = {
  '23503': 409,
  '23505': 409,
  '25006': 405,
  '42883': 404,
  '42P01': 404,
  '08': 503,
  '28': 403,
  '40': 500,
  '53': 503,
  '54': 500,
  '57': 500,
  XX: 500,
};

export function refusalOf(error: unknown, role: string): HostedAnswer {
  if (error instanceof QueryError)
    return {
      status: error.status,
      body: { code: error.code, details: error.details, hint: null, message: error.message },
    };
  if (!isPostgresError(error)) throw error;
  const { code, detail, hint, message } = error;
  const refused = role === 'anon' ? 401 : 403;
  // A whole code wins, so 23505 gives 409. 57014 has no entry of its own and gets 500 from its
  // class 57, and 23514 matches neither and becomes 400.
  const status = code === '42501' ? refused : (STATUS_BY_STATE[code] ?? STATUS_BY_STATE[code.slice(0, 2)] ?? 400);
  return { status, body: { code, details: detail ?? null, hint: hint ?? null, message } };
}

function isPostgresError(error: unknown): error is PostgresError {
  // The code alone is not enough: Node's system errors have codes such as "EPERM", which also fit
  // the pattern, but they carry no `severity`.
  return error instanceof Error && 'severity' in error && 'code' in error && /^[0-9A-Z]{5}$/.test(String(error.code));
}
