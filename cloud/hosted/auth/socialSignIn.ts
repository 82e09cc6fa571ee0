/*
 * Plays the part of Google, Kakao or Apple in a sign-in of two requests. The first stores a flow
 * row and shows a page of accounts; the second consumes that row, builds an identity from the
 * chosen address and name, finds or creates the account, and redirects with the new session in the
 * fragment. The row carries the provider and the redirect target between the two, so the second
 * request cannot change either.
 */
import { randomBytes } from 'node:crypto';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { HostedDatabase, Queries } from '../database/database.ts';
import type { HostedAnswer } from '../http.ts';
import { accountPage, type KnownAccount } from '../pages/accountPage.ts';
import { languageOf } from '../pages/layout.ts';
import { createAccount, findAccount, recordIdentity, type VerifiedIdentity } from './accounts.ts';
import { readEmail, redirect } from './emailAccounts.ts';
import { SignInError } from './errors.ts';
import { sha256 } from './oneTimeTokens.ts';
import { type Redirects, withFragment } from './redirects.ts';
import type { SignInRequest } from './request.ts';
import type { Sessions } from './sessions.ts';

interface Provider {
  name: string;
  issuer: string;
  /** Profile fields that the provider sends in addition to the address. */
  profile: (name: string) => Record<string, string>;
  /** Names of the fields that contain the address of the profile picture. */
  pictureFields?: readonly string[];
}

/**
 * The keys are stored with flows and identities and are also hashed into the subject, so renaming
 * one would cut existing identities off from their accounts.
 */
const PROVIDERS: Record<string, Provider> = {
  google: {
    name: 'Google',
    issuer: 'https://accounts.google.com',
    profile: (name) => ({ name, full_name: name }),
    pictureFields: ['avatar_url', 'picture'],
  },
  kakao: {
    name: 'Kakao',
    issuer: 'https://kapi.kakao.com',
    profile: (name) => ({ name, full_name: name, user_name: name, preferred_username: name }),
    pictureFields: ['avatar_url'],
  },
  apple: { name: 'Apple', issuer: 'https://appleid.apple.com', profile: (name) => ({ full_name: name }) },
};

/**
 * One hour, measured from the opening of the page to the choice of an account.
 */
const FLOW_LIFETIME_MS = 60 * 60 * 1000;

interface Flow {
  provider: string;
  redirect_to: string;
}

/** Simulates a social sign-in. Its page lets people choose any account. */
export function createSocialSignIn({
  database,
  sessions,
  redirects,
  now,
  savePortrait,
}: {
  database: HostedDatabase;
  sessions: Sessions;
  redirects: Redirects;
  now: () => number;
  savePortrait?: (accountId: string) => Promise<string>;
}) {
  async function chooseAccount(request: SignInRequest): Promise<HostedAnswer> {
    const name = request.query.get('provider') ?? '';
    const provider = memberOf(PROVIDERS, name);
    if (!provider) throw new SignInError('validation_failed', 'Unsupported provider: provider is not enabled');
    // The target passes through redirects.trusted before it is stored, and accountChosen uses the
    // stored value without checking it again. The row holds the key, such as 'google', while the
    // page shows the name 'Google'.
    const [flow] = await database.sql<{ id: string }>(
      'insert into auth.flow_state (provider, redirect_to, created_at) values ($1, $2, $3) returning id',
      [name, redirects.trusted(request.query.get('redirect_to')), new Date(now())],
    );
    // Offers the eight identities of this provider that signed in last. The name comes from
    // full_name, which every provider's profile sets; without it the page gets an empty string.
    const accounts = await database.sql<KnownAccount>(
      `select identity_data ->> 'email' as email, coalesce(identity_data ->> 'full_name', '') as name
       from auth.identities where provider = $1 order by last_sign_in_at desc limit 8`,
      [name],
    );
    return accountPage(languageOf(request.headers), { provider: provider.name, flowId: flow?.id ?? '', accounts });
  }

  async function accountChosen(request: SignInRequest): Promise<HostedAnswer> {
    // Deleting and reading in one statement makes a flow usable once: of two submissions with the
    // same state, one gets the row and the other finds nothing. Comparing the id as text lets a
    // malformed state match nothing instead of failing as an invalid id.
    const [flow] = await database.sql<Flow>(
      'delete from auth.flow_state where id::text = $1 and created_at > $2 returning provider, redirect_to',
      [String(request.body.state), new Date(now() - FLOW_LIFETIME_MS)],
    );
    if (!flow) throw new SignInError('flow_state_not_found');
    // Handled before the address is read, so cancelling needs no valid email. The flow is used up
    // all the same.
    if (request.body.cancel)
      return redirect(
        withFragment(flow.redirect_to, { error: 'access_denied', error_description: 'The sign-in was cancelled' }),
      );
    const identity = identityOf(flow.provider, readEmail(request.body.email), String(request.body.name ?? '').trim());
    // Changes identity.data in place, so it must come before the identity and the metadata are
    // written. It also stays outside the transaction, which then does not wait for the picture.
    await addPicture(flow.provider, identity);
    // Random strings that go to the client with the session; this code does not store them.
    const providerTokens = { provider_token: randomToken(), provider_refresh_token: randomToken() };
    return database.transaction(async (open) => {
      const at = new Date(now());
      const userId = await accountOf(open, identity, at);
      await recordIdentity(open, userId, identity, at);
      // Refreshes the profile of an account that already existed. Keys that the provider does not
      // send keep their values.
      await open.sql('update auth.users set raw_user_meta_data = raw_user_meta_data || $2 where id = $1', [
        userId,
        identity.data,
      ]);
      // Leaves the user out, so the redirect address carries the session fields but not the whole
      // profile.
      const { user: _user, ...session } = await sessions.begin(open, userId, 'oauth');
      return redirect(withFragment(flow.redirect_to, { ...session, ...providerTokens }));
    });
  }

  // Does nothing for a provider without picture fields, such as Apple, or when no savePortrait was
  // given.
  async function addPicture(provider: string, identity: VerifiedIdentity): Promise<void> {
    const fields = memberOf(PROVIDERS, provider)?.pictureFields;
    if (!fields || !savePortrait) return;
    const address = await savePortrait(identity.providerId);
    for (const field of fields) identity.data[field] = address;
  }

  return { chooseAccount, accountChosen };
}

function identityOf(providerName: string, email: string, name: string): VerifiedIdentity {
  const provider = memberOf(PROVIDERS, providerName);
  if (!provider) throw new SignInError('flow_state_not_found');
  const subject = sha256(`${providerName} ${email}`).slice(0, 24);
  const data = {
    iss: provider.issuer,
    sub: subject,
    provider_id: subject,
    email,
    email_verified: true,
    phone_verified: false,
    ...provider.profile(name || (email.split('@')[0] ?? email)),
  };
  return { provider: providerName, providerId: subject, data };
}

/** Returns the account with this address and creates it if necessary. The provider has verified the address. */
async function accountOf(database: Queries, identity: VerifiedIdentity, at: Date): Promise<string> {
  // A known identity decides the account at once. The address is compared only for a new identity,
  // which is how a second provider with the same address joins the existing account.
  const [known] = await database.sql<{ user_id: string }>(
    'select user_id from auth.identities where provider = $1 and provider_id = $2',
    [identity.provider, identity.providerId],
  );
  if (known) return known.user_id;
  const email = String(identity.data.email);
  const account = await findAccount(database, { email });
  if (!account) return createAccount(database, { email, confirmed: true, metadata: identity.data, now: at });
  if (!account.email_confirmed_at) {
    // The account was never confirmed, so somebody else may have set its password. Remove it.
    await database.sql("delete from auth.identities where user_id = $1 and provider = 'email'", [account.id]);
    await database.sql('update auth.users set encrypted_password = null, email_confirmed_at = $2 where id = $1', [
      account.id,
      at,
    ]);
  }
  return account.id;
}

function randomToken(): string {
  return randomBytes(24).toString('base64url');
}
