import { createHash, randomBytes, randomInt } from 'node:crypto';
import type { Queries } from '../database/postgres.ts';

export type LinkPurpose = 'signup' | 'recovery';

const LIFETIME_MS = 24 * 60 * 60 * 1000;
const CODE_LIFETIME_MS = 10 * 60 * 1000;
const CODE_ATTEMPTS = 5;

/** The secret of a mailed link. A newer mail of the same purpose replaces the older one. */
export async function issueLinkToken(
  database: Queries,
  token: { userId: string; purpose: LinkPurpose; codeChallenge: string | null; now: Date },
): Promise<string> {
  const secret = randomBytes(32).toString('base64url');
  await store(database, { ...token, hash: sha256(secret) });
  return secret;
}

/** Takes the token out: a link works once. */
export async function takeLinkToken(
  database: Queries,
  token: { secret: string; purpose: string; now: Date },
): Promise<{ userId: string; codeChallenge: string | null } | null> {
  const [found] = await database.sql<{ user_id: string; code_challenge: string | null; created_at: Date }>(
    'delete from auth.one_time_tokens where token_hash = $1 and purpose = $2 returning user_id, code_challenge, created_at',
    [sha256(token.secret), token.purpose],
  );
  if (!found || token.now.getTime() - found.created_at.getTime() > LIFETIME_MS) return null;
  return { userId: found.user_id, codeChallenge: found.code_challenge };
}

export async function issueCode(database: Queries, userId: string, now: Date): Promise<string> {
  const code = String(randomInt(1_000_000)).padStart(6, '0');
  await store(database, { userId, purpose: 'reauthentication', codeChallenge: null, now, hash: sha256(userId + code) });
  return code;
}

/** Six digits are soon guessed, so each try counts before it is compared. */
export async function takeCode(database: Queries, userId: string, code: string, now: Date): Promise<boolean> {
  const [found] = await database.sql<{ token_hash: string }>(
    `update auth.one_time_tokens set attempts = attempts + 1
     where user_id = $1 and purpose = 'reauthentication' and attempts < $2 and created_at > $3 returning token_hash`,
    [userId, CODE_ATTEMPTS, new Date(now.getTime() - CODE_LIFETIME_MS)],
  );
  if (found?.token_hash !== sha256(userId + code)) return false;
  await database.sql("delete from auth.one_time_tokens where user_id = $1 and purpose = 'reauthentication'", [userId]);
  return true;
}

async function store(
  database: Queries,
  token: { userId: string; purpose: string; codeChallenge: string | null; now: Date; hash: string },
) {
  await database.sql(
    `insert into auth.one_time_tokens (user_id, purpose, token_hash, code_challenge, created_at) values ($1, $2, $3, $4, $5)
     on conflict (user_id, purpose) do update set token_hash = excluded.token_hash,
       code_challenge = excluded.code_challenge, created_at = excluded.created_at, attempts = 0`,
    [token.userId, token.purpose, token.hash, token.codeChallenge, token.now],
  );
}

export function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
