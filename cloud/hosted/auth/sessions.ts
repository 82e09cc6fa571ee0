/*
 * Keeps one row for each sign-in and issues pairs of access and refresh tokens for it. begin
 * creates the row, refresh exchanges a refresh token, and raise lifts the level after a second
 * factor. A refresh token isn't stored: it carries the session's id and a turn number under a
 * seal, and the row's own turn tells how old it is. The three operations end in answer, which
 * builds both tokens from the row as it then stands.
 */
import { randomUUID } from 'node:crypto';
import { uuidBytes, uuidOf } from '../../secrets.ts';
import type { Queries } from '../database/database.ts';
import type { Tokens } from '../tokens.ts';
import { readUser } from './accounts.ts';
import { SignInError } from './errors.ts';

interface SessionRow {
  id: string;
  user_id: string;
  aal: 'aal1' | 'aal2';
  amr: { method: string; timestamp: number }[];
  /**
   * The number of the newest refresh token. nextTurn increments it.
   */
  turn: number;
  /**
   * When the latest turns began, newest first. The start of one turn is the moment its predecessor
   * was replaced.
   */
  turns: Date[];
}

export interface SessionAnswer extends Record<string, unknown> {
  access_token: string;
  refresh_token: string;
  expires_in: number;
  expires_at: number;
  token_type: 'bearer';
  user: Record<string, unknown>;
}

/** Two windows may refresh at the same time, so a token is still accepted this long after it was replaced. */
const REUSE_GRACE_MS = 10_000;
/**
 * Older turns have no known time and count as replaced long ago, so their tokens are outside the
 * grace.
 */
const REMEMBERED_TURNS = 8;

export type Sessions = ReturnType<typeof createSessions>;

export function createSessions({
  tokens,
  now,
  issuer,
  accessTokenSeconds,
}: {
  tokens: Tokens;
  now: () => number;
  issuer: () => string;
  accessTokenSeconds: number;
}) {
  async function begin(database: Queries, userId: string, method: string): Promise<SessionAnswer> {
    const at = new Date(now());
    await database.sql('update auth.users set last_sign_in_at = $2, updated_at = $2 where id = $1', [userId, at]);
    const [session] = await database.sql<SessionRow>(
      'insert into auth.sessions (user_id, amr, turns, created_at) values ($1, $2, array[$3::timestamptz], $3) returning *',
      [userId, [{ method, timestamp: seconds(at) }], at],
    );
    return answer(database, session);
  }

  /**
   * Replaces a refresh token. Returns null and ends the session if the token was already used, because it may be
   * stolen.
   */
  async function refresh(database: Queries, refreshToken: string): Promise<SessionAnswer | null> {
    // A token that can't be read and one whose session is gone lead to the same error.
    const presented = readRefreshToken(refreshToken);
    const [session] = presented
      ? await database.sql<SessionRow>('select * from auth.sessions where id = $1', [presented.sessionId])
      : [];
    if (!presented || !session) throw new SignInError('refresh_token_not_found');
    const behind = session.turn - presented.turn;
    if (behind === 0) return answer(database, await nextTurn(database, session.id));
    // Always accept the previous token: the client may not have received the response with the newest one.
    const replacedAt = session.turns[behind - 1]?.getTime() ?? 0;
    // Answers with the current turn and doesn't start another, so two windows that refresh
    // together end up with the same refresh token.
    if (behind === 1 || now() - replacedAt <= REUSE_GRACE_MS) return answer(database, session);
    // This makes the newest refresh token useless as well, whoever holds it. Returning null
    // instead of throwing lets a caller's transaction keep the deletion.
    await database.sql('delete from auth.sessions where id = $1', [session.id]);
    return null;
  }

  /** Marks the session as verified by a second factor, and returns new tokens. */
  async function raise(database: Queries, sessionId: string, method: string): Promise<SessionAnswer> {
    await database.sql("update auth.sessions set aal = 'aal2', amr = $2::jsonb || amr where id = $1", [
      sessionId,
      [{ method, timestamp: seconds(new Date(now())) }],
    ]);
    return answer(database, await nextTurn(database, sessionId));
  }

  // Increments within the update itself, so simultaneous calls each get their own turn. If the
  // session is gone, the result is undefined and answer throws.
  async function nextTurn(database: Queries, sessionId: string): Promise<SessionRow | undefined> {
    const [session] = await database.sql<SessionRow>(
      `update auth.sessions set turn = turn + 1, turns = (array[$2::timestamptz] || turns)[1:${REMEMBERED_TURNS}]
       where id = $1 returning *`,
      [sessionId, new Date(now())],
    );
    return session;
  }

  async function answer(database: Queries, session: SessionRow | undefined): Promise<SessionAnswer> {
    if (!session) throw new SignInError('session_not_found');
    // Reads the user afresh, so changed metadata reaches the access token at the next refresh.
    const user = await readUser(database, session.user_id);
    const issuedAt = seconds(new Date(now()));
    const expiresAt = issuedAt + accessTokenSeconds;
    const accessToken = tokens.sign({
      iss: issuer(),
      sub: session.user_id,
      aud: 'authenticated',
      role: 'authenticated',
      iat: issuedAt,
      exp: expiresAt,
      // Makes two tokens from the same second different. Clients compare them to detect a new one.
      jti: randomUUID(),
      email: user.email,
      phone: '',
      app_metadata: user.app_metadata,
      user_metadata: user.user_metadata,
      session_id: session.id,
      aal: session.aal,
      amr: session.amr,
      is_anonymous: false,
    });
    return {
      access_token: accessToken,
      token_type: 'bearer',
      expires_in: accessTokenSeconds,
      expires_at: expiresAt,
      refresh_token: writeRefreshToken(session.id, session.turn),
      user,
    };
  }

  // 16 bytes of id, 4 bytes of turn and a seal of 32 bytes make 52 bytes, or 70 characters of
  // base64url.
  function writeRefreshToken(sessionId: string, turn: number): string {
    const content = Buffer.concat([uuidBytes(sessionId), Buffer.alloc(4)]);
    content.writeUInt32BE(turn, 16);
    return Buffer.concat([content, tokens.seal(content)]).toString('base64url');
  }

  function readRefreshToken(token: string): { sessionId: string; turn: number } | null {
    const bytes = Buffer.from(token, 'base64url');
    const content = bytes.subarray(0, 20);
    // Decoding skips invalid characters instead of throwing, so the length is checked before the
    // seal.
    if (bytes.length !== 52 || !tokens.isSeal(content, bytes.subarray(20))) return null;
    return { sessionId: uuidOf(content), turn: content.readUInt32BE(16) };
  }

  return { begin, refresh, raise };
}

function seconds(time: Date): number {
  return Math.floor(time.getTime() / 1000);
}
