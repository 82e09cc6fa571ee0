/*
 * Answers sign-in requests through one table that maps a method and path to a route. The returned
 * handler finds the route, parses the body and runs the route; a SignInError thrown on the way
 * becomes an error answer, while other errors pass on to the caller. The session store, the
 * redirects and the attempt limit are built once and handed to the email, social and second-factor
 * parts, so they have to exist before those parts are created.
 */
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { Cloud } from '../../contract.ts';
import type { HostedDatabase } from '../database/database.ts';
import type { HostedAnswer, HostedRequest, HostedService } from '../http.ts';
import type { Tokens } from '../tokens.ts';
import { findAccount, readUser } from './accounts.ts';
import { createAttemptLimit } from './attemptLimit.ts';
import { createEmailAccounts, readEmail, readNewPassword } from './emailAccounts.ts';
import { SignInError } from './errors.ts';
import { hashPassword, isPassword } from './passwords.ts';
import { createRedirects } from './redirects.ts';
import { type CurrentSession, parseBody, requireSession, type SignInRequest, type SignInRoute } from './request.ts';
import { createSecondFactors } from './secondFactors.ts';
import { createSessions } from './sessions.ts';
import { createSocialSignIn } from './socialSignIn.ts';

export interface SignInServiceOptions {
  database: HostedDatabase;
  tokens: Tokens;
  address: () => string;
  now: () => number;
  accessTokenSeconds: number;
  sendMail: Cloud['sendMail'];
  savePortrait?: (accountId: string) => Promise<string>;
}

/**
 * Sent as a header with refusals; answers built by ok carry no version.
 */
const API_VERSION = '2024-01-01';

/** The sign-in service, compatible with the official client library. */
export function createSignInService(options: SignInServiceOptions): HostedService {
  const { database, tokens, address, now } = options;
  // The issuer is passed as a function, so it is worked out from address() when it is called and
  // not on this line.
  const sessions = createSessions({ ...options, issuer: () => `${address()}/auth/v1` });
  const redirects = createRedirects(address);
  const email = createEmailAccounts({ ...options, sessions, redirects });
  const social = createSocialSignIn({ ...options, sessions, redirects });
  const attempt = createAttemptLimit(now);
  const factors = createSecondFactors({ database, tokens, sessions, attempt, now });
  const sessionOf = (request: SignInRequest) => requireSession(request, options);

  // The keys are the values of grant_type that POST /token accepts. A new grant needs just an
  // entry here.
  const grants: Record<string, SignInRoute> = {
    async password({ body }) {
      // This local address hides the outer address function. The same string finds the account and
      // keys the attempt limit.
      const address = readEmail(body.email);
      const account = await findAccount(database, { email: address });
      // The check goes through the limit even when no account was found, with null in place of the
      // hash, so unknown addresses take the same path as known ones.
      const matches = await attempt(address, () =>
        isPassword(String(body.password ?? ''), account?.encrypted_password ?? null),
      );
      // An unknown address and a wrong password give the same code. The confirmation is checked
      // afterwards, so email_not_confirmed appears only once the password has matched.
      if (!account || !matches) throw new SignInError('invalid_credentials');
      if (!account.email_confirmed_at) throw new SignInError('email_not_confirmed');
      return ok(await database.transaction((open) => sessions.begin(open, account.id, 'password')));
    },
    async refresh_token({ body }) {
      const session = await database.transaction((open) => sessions.refresh(open, String(body.refresh_token ?? '')));
      // Thrown after the transaction has ended, so this refusal does not roll back what refresh
      // wrote.
      if (!session) throw new SignInError('refresh_token_already_used');
      return ok(session);
    },
  };

  async function changeUser(request: SignInRequest): Promise<HostedAnswer> {
    const session = await sessionOf(request);
    const { data, email: newEmail, password } = request.body;
    // Refuses any email field, even one with the current address, before anything is written.
    if (newEmail !== undefined) throw new SignInError('validation_failed', 'The email address of an account is fixed');
    // The null check is needed because typeof null is 'object'. The || operator merges top-level
    // keys: {a: 1, b: 2} with {b: 3} becomes {a: 1, b: 3}.
    if (typeof data === 'object' && data !== null)
      await database.sql('update auth.users set raw_user_meta_data = raw_user_meta_data || $2 where id = $1', [
        session.userId,
        data,
      ]);
    if (password !== undefined) await changePassword(session, readNewPassword(password));
    return ok(await readUser(database, session.userId));
  }

  // Replaces the password of the signed-in account. An account with a verified second factor needs
  // a session at level aal2, and the new password must differ from the current one.
  async function changePassword(session: CurrentSession, password: string) {
    if (session.aal !== 'aal2' && (await factors.hasVerified(session.userId)))
      throw new SignInError('insufficient_aal');
    const account = await findAccount(database, { id: session.userId });
    if (await isPassword(password, account?.encrypted_password ?? null)) throw new SignInError('same_password');
    // Hashed before the transaction opens, so the transaction is not held open during the work.
    // Both statements then take effect together or not at all.
    const passwordHash = await hashPassword(password);
    await database.transaction(async (open) => {
      await open.sql('update auth.users set encrypted_password = $2, updated_at = $3 where id = $1', [
        session.userId,
        passwordHash,
        new Date(now()),
      ]);
      // End all other sessions, because somebody may have used the old password.
      await open.sql('delete from auth.sessions where user_id = $1 and id <> $2', [session.userId, session.id]);
    });
  }

  // Ends sessions by scope: 'local' deletes the current one, 'others' deletes the rest, and
  // 'global' runs both statements. A missing scope counts as 'global', and so does an unknown
  // value, because each condition only rules out one word.
  async function signOut(request: SignInRequest): Promise<HostedAnswer> {
    const session = await sessionOf(request);
    const scope = request.query.get('scope') ?? 'global';
    if (scope !== 'others') await database.sql('delete from auth.sessions where id = $1', [session.id]);
    if (scope !== 'local')
      await database.sql('delete from auth.sessions where user_id = $1 and id <> $2', [session.userId, session.id]);
    return { status: 204 };
  }

  // Each key is the method, a space and the path. The colon stands for the id of a factor, which
  // findRoute puts there.
  const routes: Record<string, SignInRoute> = {
    'POST /signup': email.signUp,
    'POST /resend': email.resend,
    'POST /recover': email.recover,
    'GET /verify': email.followLink,
    'POST /verify': email.verify,
    'POST /token': (request) => {
      // Without a grant_type the lookup uses an empty name, which is no grant, and the request is
      // refused.
      const grant = memberOf(grants, request.query.get('grant_type') ?? '');
      if (!grant) throw new SignInError('validation_failed', 'Unsupported grant type');
      return grant(request);
    },
    'GET /user': async (request) => ok(await readUser(database, (await sessionOf(request)).userId)),
    'PUT /user': changeUser,
    'POST /logout': signOut,
    'GET /authorize': social.chooseAccount,
    'POST /callback': social.accountChosen,
    'POST /factors': factors.enroll,
    'DELETE /factors/:': factors.remove,
    'POST /factors/:/challenge': factors.challenge,
    'POST /factors/:/verify': factors.verify,
  };

  return async (request) => {
    try {
      // The route is looked up before the body is parsed, so an unknown path answers not_found
      // whatever its body contains.
      const { route, id } = findRoute(routes, request);
      return await route({ query: request.query, headers: request.headers, body: parseBody(request), id });
    } catch (error) {
      if (error instanceof SignInError) return refusal(error);
      throw error;
    }
  };
}

/**
 * Replaces the factor id in a path by a colon: '/factors/<id>/verify' becomes '/factors/:/verify',
 * and the id is returned separately. The id must be 36 characters of lowercase hex digits and
 * hyphens, followed by a slash or the end of the path. Other paths are looked up unchanged with an
 * empty id.
 */
function findRoute(routes: Record<string, SignInRoute>, { method, path }: HostedRequest) {
  const id = /^\/factors\/([0-9a-f-]{36})(?=\/|$)/.exec(path)?.[1] ?? '';
  const route = routes[`${method} ${id ? path.replace(id, ':') : path}`];
  if (!route) throw new SignInError('not_found');
  return { route, id };
}

function ok(body: unknown): HostedAnswer {
  return { status: 200, body };
}

/**
 * Adds the list of reasons for weak_password alone; other codes leave the field out entirely.
 */
function refusal({ code, message, status }: SignInError): HostedAnswer {
  return {
    status,
    headers: { 'x-supabase-api-version': API_VERSION },
    body: { code, message, ...(code === 'weak_password' ? { weak_password: { reasons: ['length'] } } : {}) },
  };
}
