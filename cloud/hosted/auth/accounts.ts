import type { Queries } from '../database/database.ts';

export interface AccountRow {
  id: string;
  email: string | null;
  encrypted_password: string | null;
  email_confirmed_at: Date | null;
  confirmation_sent_at: Date | null;
  recovery_sent_at: Date | null;
  last_sign_in_at: Date | null;
  raw_app_meta_data: Record<string, unknown>;
  raw_user_meta_data: Record<string, unknown>;
  banned_until: Date | null;
  created_at: Date;
  updated_at: Date;
}

export async function findAccount(
  database: Queries,
  by: { id: string } | { email: string },
): Promise<AccountRow | null> {
  const [column, value] = 'id' in by ? ['id', by.id] : ['email', by.email];
  const [account] = await database.sql<AccountRow>(`select * from auth.users where ${column} = $1`, [value]);
  return account ?? null;
}

export interface NewAccount {
  email: string | null;
  passwordHash?: string;
  confirmed: boolean;
  metadata: Record<string, unknown>;
  now: Date;
}

export async function createAccount(database: Queries, account: NewAccount): Promise<string> {
  const [created] = await database.sql<{ id: string }>(
    `insert into auth.users (email, encrypted_password, email_confirmed_at, raw_user_meta_data, created_at, updated_at)
     values ($1, $2, $3, $4, $5, $5) returning id`,
    [
      account.email,
      account.passwordHash ?? null,
      account.confirmed ? account.now : null,
      account.metadata,
      account.now,
    ],
  );
  if (!created) throw new Error('The account was not stored.');
  return created.id;
}

export interface VerifiedIdentity {
  provider: string;
  providerId: string;
  data: Record<string, unknown>;
}

/** Stores a sign-in method or updates its last use, and updates the account's list of providers. */
export async function recordIdentity(database: Queries, userId: string, identity: VerifiedIdentity, now: Date) {
  await database.sql(
    `insert into auth.identities (user_id, provider, provider_id, identity_data, last_sign_in_at, created_at, updated_at)
     values ($1, $2, $3, $4, $5, $5, $5)
     on conflict (provider, provider_id) do update
     set identity_data = excluded.identity_data, last_sign_in_at = excluded.last_sign_in_at, updated_at = excluded.updated_at`,
    [userId, identity.provider, identity.providerId, identity.data, now],
  );
  await database.sql(
    `update auth.users set updated_at = $2, raw_app_meta_data = raw_app_meta_data || (
       select jsonb_build_object('provider', (array_agg(provider order by created_at))[1],
                                 'providers', jsonb_agg(provider order by created_at))
       from auth.identities where user_id = $1)
     where id = $1`,
    [userId, now],
  );
}

/** Returns the user record for clients. */
export async function readUser(database: Queries, userId: string): Promise<Record<string, unknown>> {
  const [row] = await database.sql<AccountRow & { identities: unknown[]; factors: unknown[] }>(
    `select u.*,
       (select coalesce(jsonb_agg(jsonb_build_object(
          'identity_id', i.id, 'id', i.provider_id, 'user_id', i.user_id, 'identity_data', i.identity_data,
          'provider', i.provider, 'last_sign_in_at', i.last_sign_in_at, 'created_at', i.created_at,
          'updated_at', i.updated_at, 'email', i.identity_data -> 'email') order by i.created_at), '[]')
        from auth.identities i where i.user_id = u.id) as identities,
       (select coalesce(jsonb_agg(jsonb_build_object(
          'id', f.id, 'friendly_name', f.friendly_name, 'factor_type', f.factor_type, 'status', f.status,
          'created_at', f.created_at, 'updated_at', f.updated_at) order by f.created_at), '[]')
        from auth.mfa_factors f where f.user_id = u.id) as factors
     from auth.users u where u.id = $1`,
    [userId],
  );
  if (!row) throw new Error('The account is gone.');
  return userRecord(row, row.identities, row.factors);
}

export function userRecord(
  account: AccountRow,
  identities: unknown[],
  factors: unknown[] = [],
): Record<string, unknown> {
  const record = {
    id: account.id,
    aud: 'authenticated',
    role: 'authenticated',
    email: account.email ?? '',
    phone: '',
    email_confirmed_at: account.email_confirmed_at,
    confirmed_at: account.email_confirmed_at,
    confirmation_sent_at: account.confirmation_sent_at,
    recovery_sent_at: account.recovery_sent_at,
    last_sign_in_at: account.last_sign_in_at,
    app_metadata: account.raw_app_meta_data,
    user_metadata: account.raw_user_meta_data,
    identities,
    factors: factors.length ? factors : null,
    created_at: account.created_at,
    updated_at: account.updated_at,
    banned_until: account.banned_until,
    is_anonymous: false,
  };
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));
}
