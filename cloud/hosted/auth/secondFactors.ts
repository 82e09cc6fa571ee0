/*
 * Lets an account add, use and remove codes from an authenticator program. A factor starts with
 * enroll, which hands out the secret. challenge then opens a window of five minutes, in which
 * verify compares a code and raises the session to aal2. The first success also turns the factor
 * into a verified one, and from then on sessions at aal1 can neither add factors nor remove this
 * one. The codes are computed at the end of the file from the stored secret and the injected
 * clock.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { renderSVG } from 'uqr';
import type { HostedDatabase } from '../database/database.ts';
import type { HostedAnswer } from '../http.ts';
import type { Tokens } from '../tokens.ts';
import { findAccount } from './accounts.ts';
import type { AttemptLimit } from './attemptLimit.ts';
import { SignInError } from './errors.ts';
import { type CurrentSession, requireSession, type SignInRequest } from './request.ts';
import type { Sessions } from './sessions.ts';

interface FactorRow {
  id: string;
  user_id: string;
  friendly_name: string | null;
  status: 'verified' | 'unverified';
  /**
   * Base32 text as toBase32 writes it. timeCode decodes it again for each code.
   */
  secret: string;
}

const CHALLENGE_LIFETIME_MS = 5 * 60 * 1000;
/**
 * Must agree with the period in the address that enroll builds, otherwise the authenticator
 * computes other codes.
 */
const STEP_MS = 30_000;
/**
 * A letter's position is its value: A is 0, Z is 25, 2 is 26 and 7 is 31.
 */
const BASE32 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';

/** Time-based one-time passwords (TOTP) as a second factor. */
export function createSecondFactors({
  database,
  tokens,
  sessions,
  attempt,
  now,
}: {
  database: HostedDatabase;
  tokens: Tokens;
  sessions: Sessions;
  attempt: AttemptLimit;
  now: () => number;
}) {
  async function enroll(request: SignInRequest): Promise<HostedAnswer> {
    const session = await requireSession(request, { database, tokens });
    const { factor_type: type, friendly_name: name, issuer } = request.body;
    if (type !== 'totp') throw new SignInError('validation_failed', 'factor_type needs to be totp');
    await requireSecondLevel(session);
    const friendlyName = typeof name === 'string' && name ? name : null;
    // In SQL, a comparison with null matches no row, so this check lets an account have several
    // factors without a name.
    const [sameName] = await database.sql('select 1 from auth.mfa_factors where user_id = $1 and friendly_name = $2', [
      session.userId,
      friendlyName,
    ]);
    if (sameName) throw new SignInError('mfa_factor_name_conflict');
    // 20 bytes are 160 bits, which make exactly 32 letters with no bits left over.
    const secret = toBase32(randomBytes(20));
    const account = await findAccount(database, { id: session.userId });
    const label = typeof issuer === 'string' && issuer ? issuer : 'Tarvexbrd';
    const uri = `otpauth://totp/${encodeURIComponent(`${label}:${account?.email ?? ''}`)}?${new URLSearchParams({ algorithm: 'SHA1', digits: '6', issuer: label, period: '30', secret })}`;
    const [factor] = await database.sql<FactorRow>(
      `insert into auth.mfa_factors (user_id, friendly_name, factor_type, secret, created_at, updated_at)
       values ($1, $2, 'totp', $3, $4, $4) returning *`,
      [session.userId, friendlyName, secret, new Date(now())],
    );
    const totp = { qr_code: renderSVG(uri, { border: 4, pixelSize: 1 }), secret, uri };
    return { status: 200, body: { id: factor?.id, type: 'totp', friendly_name: friendlyName ?? '', totp } };
  }

  async function challenge(request: SignInRequest): Promise<HostedAnswer> {
    const { factor } = await ownFactor(request);
    const at = new Date(now());
    const [created] = await database.sql<{ id: string }>(
      'insert into auth.mfa_challenges (factor_id, created_at) values ($1, $2) returning id',
      [factor.id, at],
    );
    // Clients get whole seconds, rounded down: a challenge from 1,000,500 ms ends at 1,300,500 ms
    // and is reported as 1300.
    const expiresAt = Math.floor((at.getTime() + CHALLENGE_LIFETIME_MS) / 1000);
    return { status: 200, body: { id: created?.id, type: 'totp', expires_at: expiresAt } };
  }

  async function verify(request: SignInRequest): Promise<HostedAnswer> {
    const { factor, session } = await ownFactor(request);
    // An unverified factor may have been enrolled before the account had a verified one, so the
    // check in enroll isn't enough. A verified factor skips this, because using it is how a
    // session at aal1 rises.
    if (factor.status === 'unverified') await requireSecondLevel(session);
    // Compares the id as text, so a malformed or missing challenge_id matches no row instead of
    // failing as an invalid id.
    const [open] = await database.sql(
      'select 1 from auth.mfa_challenges where id::text = $1 and factor_id = $2 and created_at > $3',
      [String(request.body.challenge_id), factor.id, new Date(now() - CHALLENGE_LIFETIME_MS)],
    );
    if (!open) throw new SignInError('mfa_challenge_expired');
    // Passed as a function, so that attempt can decide whether the code is compared at all.
    const isRight = () => isCurrentCode(factor.secret, String(request.body.code), now());
    if (!(await attempt(factor.id, isRight))) throw new SignInError('mfa_verification_failed');
    // One transaction, so the factor can't become verified while the older sessions survive.
    const answer = await database.transaction(async (transaction) => {
      await transaction.sql("update auth.mfa_factors set status = 'verified', updated_at = $2 where id = $1", [
        factor.id,
        new Date(now()),
      ]);
      // Removes the factor's other open challenges too, so the next verification needs a new one.
      await transaction.sql('delete from auth.mfa_challenges where factor_id = $1', [factor.id]);
      // Must run before the deletion below. This session may still be at aal1 and would be deleted
      // with the others, and raise would then fail with session_not_found.
      const raised = await sessions.raise(transaction, session.id, 'totp');
      // The account now requires both factors, so end the sessions that used only one.
      await transaction.sql("delete from auth.sessions where user_id = $1 and aal = 'aal1'", [session.userId]);
      return raised;
    });
    return { status: 200, body: answer };
  }

  async function remove(request: SignInRequest): Promise<HostedAnswer> {
    const { factor, session } = await ownFactor(request);
    // An unverified factor protects nothing yet, so a session at aal1 may drop it, for example
    // after an abandoned setup.
    if (factor.status === 'verified' && session.aal !== 'aal2')
      throw new SignInError('insufficient_aal', 'AAL2 required to unenroll verified factor');
    await database.sql('delete from auth.mfa_factors where id = $1', [factor.id]);
    return { status: 200, body: { id: factor.id } };
  }

  // Searches by user as well as id, so a factor of another account looks the same as one that
  // doesn't exist.
  async function ownFactor(request: SignInRequest): Promise<{ factor: FactorRow; session: CurrentSession }> {
    const session = await requireSession(request, { database, tokens });
    const [factor] = await database.sql<FactorRow>('select * from auth.mfa_factors where id = $1 and user_id = $2', [
      request.id,
      session.userId,
    ]);
    if (!factor) throw new SignInError('mfa_factor_not_found');
    return { factor, session };
  }

  /**
   * Throws unless the session has used the second factor. Otherwise a stolen password would be enough to add another
   * factor and sign in with it.
   */
  async function requireSecondLevel({ userId, aal }: CurrentSession): Promise<void> {
    // An account without a verified factor passes, otherwise nobody could add the first one.
    if (aal !== 'aal2' && (await hasVerified(userId)))
      throw new SignInError('insufficient_aal', 'AAL2 required to enroll a new factor');
  }

  async function hasVerified(userId: string): Promise<boolean> {
    const found = await database.sql("select 1 from auth.mfa_factors where user_id = $1 and status = 'verified'", [
      userId,
    ]);
    return found.length > 0;
  }

  return { enroll, challenge, verify, remove, hasVerified };
}

/** Also accepts the previous and the next code, because clocks differ and typing takes time. */
function isCurrentCode(secret: string, code: string, at: number): boolean {
  // At 59,000 ms the codes of steps 0, 1 and 2 are accepted.
  return [-1, 0, 1].some((step) => timeCode(secret, at + step * STEP_MS) === code);
}

export function timeCode(secret: string, at: number): string {
  const counter = Buffer.alloc(8);
  // The number of whole steps since 1970, as 8 bytes with the highest first: 59,000 ms gives 1.
  counter.writeBigUInt64BE(BigInt(Math.floor(at / STEP_MS)));
  const digest = createHmac('sha1', fromBase32(secret)).update(counter).digest();
  // The low four bits of the last byte give an offset from 0 to 15, so the four bytes read there
  // end within the 20 of the digest.
  const offset = digest.readUInt8(digest.length - 1) & 15;
  // The mask clears the top bit, and the padding keeps leading zeros: 1234 becomes "001234", which
  // is compared as text.
  return String((digest.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0');
}

function toBase32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('');
  return (bits.match(/.{5}/g) ?? []).map((group) => BASE32[Number.parseInt(group, 2)]).join('');
}

/**
 * Expects only letters from BASE32, since indexOf returns -1 for others. Leftover bits that don't
 * fill a byte are dropped.
 */
function fromBase32(text: string): Uint8Array {
  const bits = Array.from(text, (letter) => BASE32.indexOf(letter).toString(2).padStart(5, '0')).join('');
  return Uint8Array.from(bits.match(/.{8}/g) ?? [], (group) => Number.parseInt(group, 2));
}
