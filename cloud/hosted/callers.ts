/*
 * Turns a token into the caller for database work and the account behind it. A refusal from
 * reading the token is passed on unchanged; only a readable one leads to the session lookup.
 */
import { newestSignInSeconds } from '../../src/shared/records/newestSignIn.ts';
import type { CloudUser } from '../contract.ts';
import type { Caller, HostedDatabase } from './database/database.ts';
import type { Tokens } from './tokens.ts';

export type CallerResult = { caller: Caller; user: CloudUser | null } | { refusal: 'malformed' | 'expired' | 'ended' };

/**
 * Returns a function that identifies the user of a token. Tokens are invalid after their session ended, and for banned
 * accounts.
 */
export function createCallerReader({
  database,
  tokens,
  now,
}: {
  database: HostedDatabase;
  tokens: Tokens;
  now: () => number;
}) {
  return async (token: string): Promise<CallerResult> => {
    const reading = tokens.read(token);
    if ('refusal' in reading) return reading;
    const { claims } = reading;
    // Returns before the query, so an anonymous caller is never checked against a session.
    if (claims.role === 'anon') return { caller: { role: 'anon', claims }, user: null };
    // No row comes back if the session is gone, belongs to someone other than `sub`, or the ban
    // still runs. A ban until 12:00 no longer counts at 12:00 exactly.
    const [user] = await database.sql<CloudUser>(
      `select u.id, coalesce(u.email, '') as email from auth.sessions s join auth.users u on u.id = s.user_id
       where s.id = $1 and u.id = $2 and (u.banned_until is null or u.banned_until <= $3)`,
      [claims.session_id, claims.sub, new Date(now())],
    );
    if (!user) return { refusal: 'ended' };
    // Seconds become milliseconds; without a known sign-in the result is 0, the oldest time.
    const signedInAt = (newestSignInSeconds(claims.amr) ?? 0) * 1000;
    return { caller: { role: 'authenticated', claims }, user: { ...user, signedInAt } };
  };
}

export type ReadCaller = ReturnType<typeof createCallerReader>;
