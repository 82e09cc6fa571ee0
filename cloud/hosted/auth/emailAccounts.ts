import { randomUUID } from 'node:crypto';
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import type { Cloud } from '../../contract.ts';
import type { HostedDatabase } from '../database/database.ts';
import type { HostedAnswer } from '../http.ts';
import { createAccount, findAccount, readUser, recordIdentity, userRecord } from './accounts.ts';
import { SignInError } from './errors.ts';
import { MAIL_TEXTS, type MailText } from './mailTexts.ts';
import { consumeLinkToken, issueLinkToken, type LinkPurpose } from './oneTimeTokens.ts';
import { hashPassword, isPassword } from './passwords.ts';
import { type Redirects, withFragment, withQuery } from './redirects.ts';
import type { SignInRequest } from './request.ts';
import type { Sessions } from './sessions.ts';

const MIN_PASSWORD_LENGTH = 6;
const EXISTING_SIGNUP = '/existing-signup';

export interface EmailAccountsOptions {
  database: HostedDatabase;
  sessions: Sessions;
  redirects: Redirects;
  address: () => string;
  now: () => number;
  sendMail: Cloud['sendMail'];
}

/** Sign-up, confirmation and password recovery by mail. Responses never reveal whether an address has an account. */
export function createEmailAccounts({ database, sessions, redirects, address, now, sendMail }: EmailAccountsOptions) {
  async function signUp(request: SignInRequest): Promise<HostedAnswer> {
    const email = readEmail(request.body.email);
    const password = readNewPassword(request.body.password);
    const known = await findAccount(database, { email });
    if (known?.email_confirmed_at) return { status: 200, body: maskedUser(email, request.body.data) };
    const userId = known?.id ?? (await createEmailAccount(email, password, request.body.data));
    // Two sign-ups with different passwords may come from two people, and only one of them owns the address. So neither
    // password is kept: whoever opens one of the mails chooses a new one. The second mail has a separate kind of link,
    // so that the first one stays valid.
    const isOther = known !== null && !(await isPassword(password, known.encrypted_password));
    if (isOther) await database.sql('update auth.users set encrypted_password = null where id = $1', [userId]);
    if (isOther) await mailLink(request, { userId, email, purpose: 'recovery' }, MAIL_TEXTS.repeatedSignup);
    else await mailLink(request, { userId, email, purpose: 'signup' }, MAIL_TEXTS.confirmation);
    return { status: 200, body: await readUser(database, userId) };
  }

  async function createEmailAccount(email: string, password: string, data: unknown): Promise<string> {
    const passwordHash = await hashPassword(password);
    return database.transaction(async (open) => {
      const at = new Date(now());
      const userId = await createAccount(open, {
        email,
        passwordHash,
        confirmed: false,
        metadata: recordOf(data),
        now: at,
      });
      await recordIdentity(open, userId, emailIdentity(userId, email, false), at);
      return userId;
    });
  }

  function maskedUser(email: string, data: unknown) {
    const at = new Date(now());
    const account = {
      id: randomUUID(),
      email,
      encrypted_password: null,
      email_confirmed_at: null,
      confirmation_sent_at: at,
      recovery_sent_at: null,
      last_sign_in_at: null,
      raw_app_meta_data: { provider: 'email', providers: ['email'] },
      raw_user_meta_data: recordOf(data),
      banned_until: null,
      created_at: at,
      updated_at: at,
    };
    return userRecord(account, []);
  }

  async function resend(request: SignInRequest): Promise<HostedAnswer> {
    if (request.body.type !== 'signup') throw new SignInError('validation_failed', 'Only sign-up mails are sent again');
    const email = readEmail(request.body.email);
    const account = await findAccount(database, { email });
    if (account && !account.email_confirmed_at)
      await mailLink(request, { userId: account.id, email, purpose: 'signup' }, MAIL_TEXTS.confirmation);
    return { status: 200, body: {} };
  }

  async function recover(request: SignInRequest): Promise<HostedAnswer> {
    const email = readEmail(request.body.email);
    const account = await findAccount(database, { email });
    const isSignup = new URL(redirects.trusted(request.query.get('redirect_to'))).pathname.endsWith(EXISTING_SIGNUP);
    const text = isSignup ? MAIL_TEXTS.existingSignup : MAIL_TEXTS.recovery;
    if (account) await mailLink(request, { userId: account.id, email, purpose: 'recovery' }, text);
    return { status: 200, body: {} };
  }

  async function mailLink(
    request: SignInRequest,
    mail: { userId: string; email: string; purpose: LinkPurpose },
    text: MailText,
  ) {
    const at = new Date(now());
    const secret = await issueLinkToken(database, { ...mail, now: at });
    const sentColumn = mail.purpose === 'signup' ? 'confirmation_sent_at' : 'recovery_sent_at';
    await database.sql(`update auth.users set ${sentColumn} = $2 where id = $1`, [mail.userId, at]);
    const target = redirects.trusted(request.query.get('redirect_to'));
    const link = withQuery(`${address()}/auth/v1/verify`, { token: secret, type: mail.purpose, redirect_to: target });
    await sendMail({ to: mail.email, ...text, link });
  }

  /** Handles a link from a mail that was opened in the browser. */
  async function followLink(request: SignInRequest): Promise<HostedAnswer> {
    const target = redirects.trusted(request.query.get('redirect_to'));
    const type = request.query.get('type') ?? '';
    const proven = await proveLink(request.query.get('token') ?? '', type);
    if (!proven) {
      const { code, message } = new SignInError('otp_expired');
      return redirect(
        withFragment(target, { error: 'access_denied', error_code: code, error_description: message, type }),
      );
    }
    const { user: _user, ...session } = await sessions.begin(database, proven.userId, 'otp');
    return redirect(withFragment(target, { ...session, type: proven.needsPassword ? 'recovery' : type }));
  }

  /** Handles the same token when a program sends it. */
  async function verify(request: SignInRequest): Promise<HostedAnswer> {
    const { token_hash: secret, type } = request.body;
    const proven = typeof secret === 'string' && typeof type === 'string' ? await proveLink(secret, type) : null;
    if (!proven) throw new SignInError('otp_expired', 'Token has expired or is invalid');
    return { status: 200, body: await sessions.begin(database, proven.userId, 'otp') };
  }

  /** Opening the link also confirms the address, because only its owner receives the mail. */
  function proveLink(secret: string, purpose: string): Promise<{ userId: string; needsPassword: boolean } | null> {
    return database.transaction(async (open) => {
      const at = new Date(now());
      const userId = await consumeLinkToken(open, { secret, purpose, now: at });
      const account = userId && (await findAccount(open, { id: userId }));
      if (!account) return null;
      if (account.email && !account.email_confirmed_at) {
        await open.sql('update auth.users set email_confirmed_at = $2 where id = $1', [account.id, at]);
        // Somebody else may have signed up with this address and know the password.
        if (purpose === 'recovery') {
          await open.sql('update auth.users set encrypted_password = null where id = $1', [account.id]);
        }
        await recordIdentity(open, account.id, emailIdentity(account.id, account.email, true), at);
      }
      return { userId: account.id, needsPassword: !account.email_confirmed_at && !account.encrypted_password };
    });
  }

  return { signUp, resend, recover, followLink, verify };
}

export function emailIdentity(userId: string, email: string, verified: boolean) {
  const data = { sub: userId, email, email_verified: verified, phone_verified: false };
  return { provider: 'email', providerId: userId, data };
}

export function readEmail(value: unknown): string {
  const email = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (!email) throw new SignInError('validation_failed', 'An email address is required');
  if (email.length > 254 || !/^[^\s@]+@[^\s@]+$/.test(email)) throw new SignInError('email_address_invalid');
  return email;
}

export function readNewPassword(value: unknown): string {
  if (typeof value !== 'string' || !value)
    throw new SignInError('validation_failed', 'Signup requires a valid password');
  if (value.length < MIN_PASSWORD_LENGTH) throw new SignInError('weak_password');
  return value;
}

export function redirect(location: string): HostedAnswer {
  return { status: 303, headers: { location, 'cache-control': 'no-store' } };
}
