import { createHash, randomBytes } from 'node:crypto';
import type { Queries } from '../database/database.ts';

export type LinkPurpose = 'signup' | 'recovery';

const LIFETIME_MS = 24 * 60 * 60 * 1000;

/** Returns the secret for a link in a mail. It replaces earlier secrets for the same purpose. */
export async function issueLinkToken(
  database: Queries,
  { userId, purpose, now }: { userId: string; purpose: LinkPurpose; now: Date },
): Promise<string> {
  const secret = randomBytes(32).toString('base64url');
  await database.sql(
    `insert into auth.one_time_tokens (user_id, purpose, token_hash, created_at) values ($1, $2, $3, $4)
     on conflict (user_id, purpose) do update set token_hash = excluded.token_hash, created_at = excluded.created_at`,
    [userId, purpose, sha256(secret), now],
  );
  return secret;
}

/** Returns the token's user and deletes the token, because a link works only once. */
export async function consumeLinkToken(
  database: Queries,
  token: { secret: string; purpose: string; now: Date },
): Promise<string | null> {
  const [found] = await database.sql<{ user_id: string; created_at: Date }>(
    'delete from auth.one_time_tokens where token_hash = $1 and purpose = $2 returning user_id, created_at',
    [sha256(token.secret), token.purpose],
  );
  return found && token.now.getTime() - found.created_at.getTime() <= LIFETIME_MS ? found.user_id : null;
}

export function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
