/*
 * Prepares what sign-in routes work with: a body as a plain record, and the session behind a
 * bearer token. A token must pass its own check before the database is asked, and its session row
 * must still exist. Deleting the row therefore ends access even while the token itself is still
 * valid.
 */
import { cleanJson } from '../../../src/shared/records/cleanText.ts';
import { isRecord, type LooseRecord, parsedJson } from '../../../src/shared/records/looseValues.ts';
import { bearerToken } from '../../http/request.ts';
import type { Queries } from '../database/database.ts';
import type { HostedAnswer, HostedRequest } from '../http.ts';
import type { Tokens } from '../tokens.ts';
import { SignInError } from './errors.ts';

export interface SignInRequest {
  query: URLSearchParams;
  headers: Record<string, string>;
  body: LooseRecord;
  /** The part of the path that matches ":" in the route. */
  id: string;
}

export type SignInRoute = (request: SignInRequest) => Promise<HostedAnswer>;

export interface CurrentSession {
  id: string;
  userId: string;
  aal: 'aal1' | 'aal2';
}

export function parseBody(request: HostedRequest): LooseRecord {
  // A missing body counts as an empty record, so routes check their fields themselves.
  if (!request.body) return {};
  // Compares just the start, because a charset may follow the type.
  if (request.headers['content-type']?.startsWith('application/x-www-form-urlencoded'))
    return cleanJson(Object.fromEntries(new URLSearchParams(request.body)));
  const body = parsedJson(request.body);
  if (!isRecord(body)) throw new SignInError('validation_failed', 'Could not parse request body as JSON');
  return body;
}

/** Banned accounts may still read their own record, so that the client can show why access is denied. */
export async function requireSession(
  request: SignInRequest,
  { database, tokens }: { database: Queries; tokens: Tokens },
): Promise<CurrentSession> {
  const token = bearerToken(request.headers);
  if (!token) throw new SignInError('no_authorization');
  const reading = tokens.read(token);
  if ('refusal' in reading) throw new SignInError('bad_jwt', `invalid JWT: the token is ${reading.refusal}`);
  if (!reading.claims.session_id) throw new SignInError('no_authorization');
  const [session] = await database.sql<{ id: string; user_id: string; aal: 'aal1' | 'aal2' }>(
    'select id, user_id, aal from auth.sessions where id = $1',
    [reading.claims.session_id],
  );
  if (!session) throw new SignInError('session_not_found');
  // The level comes from the row, not from the token, so a token issued before the second factor
  // was used gains the higher level at once.
  return { id: session.id, userId: session.user_id, aal: session.aal };
}
