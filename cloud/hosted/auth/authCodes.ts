import { createHash, randomBytes } from 'node:crypto';
import type { Queries } from '../database/postgres.ts';
import { SignInError } from './errors.ts';
import { sha256 } from './oneTimeTokens.ts';

const LIFETIME_MS = 5 * 60 * 1000;

/** What a program that exchanges a code proved beforehand, in one form for both of the protocol's methods. */
export function codeChallengeOf(values: Record<string, unknown>): string | null {
  const challenge = values.code_challenge;
  if (typeof challenge !== 'string' || !challenge) return null;
  return String(values.code_challenge_method).toLowerCase() === 'plain' ? challengeFor(challenge) : challenge;
}

export interface ProvenSignIn {
  userId: string;
  method: string;
  providerTokens?: Record<string, string>;
}

export async function issueAuthCode(database: Queries, proven: ProvenSignIn, codeChallenge: string, now: Date) {
  const code = randomBytes(32).toString('base64url');
  await database.sql(
    `insert into auth.flow_state (user_id, authentication_method, provider_tokens, code_challenge, auth_code_hash, created_at)
     values ($1, $2, $3, $4, $5, $6)`,
    [proven.userId, proven.method, proven.providerTokens ?? {}, codeChallenge, sha256(code), now],
  );
  return code;
}

export async function exchangeAuthCode(
  database: Queries,
  code: string,
  verifier: string,
  now: Date,
): Promise<ProvenSignIn> {
  const [flow] = await database.sql<{
    user_id: string;
    authentication_method: string;
    provider_tokens: Record<string, string>;
    code_challenge: string;
    created_at: Date;
  }>('select * from auth.flow_state where auth_code_hash = $1', [sha256(code)]);
  if (!flow || now.getTime() - flow.created_at.getTime() > LIFETIME_MS) throw new SignInError('flow_state_not_found');
  if (challengeFor(verifier) !== flow.code_challenge) throw new SignInError('bad_code_verifier');
  await database.sql('delete from auth.flow_state where auth_code_hash = $1', [sha256(code)]);
  return { userId: flow.user_id, method: flow.authentication_method, providerTokens: flow.provider_tokens };
}

function challengeFor(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url');
}
