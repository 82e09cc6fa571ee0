-- Everything that a hosted project already contains: roles, sign-in tables and realtime. Only the local cloud applies
-- this file.

-- Roles belong to the whole server, which may contain other databases of the cloud.
do $$
declare
  v_role record;
begin
  for v_role in
    select * from (values ('anon', ''), ('authenticated', ''), ('service_role', 'bypassrls')) as roles(name, rights)
    where not exists (select from pg_roles where rolname = roles.name)
  loop
    execute format('create role %I nologin noinherit %s', v_role.name, v_role.rights);
  end loop;
exception when duplicate_object or unique_violation then
  null; -- Another database was created at the same time.
end $$;

grant usage on schema public to anon, authenticated, service_role;
alter default privileges in schema public grant all on tables to anon, authenticated, service_role;
alter default privileges in schema public grant all on sequences to anon, authenticated, service_role;
alter default privileges in schema public grant all on functions to anon, authenticated, service_role;

create schema auth;
grant usage on schema auth to anon, authenticated, service_role;

create function auth.jwt() returns jsonb language sql stable as $$
  select nullif(current_setting('request.jwt.claims', true), '')::jsonb
$$;
create function auth.uid() returns uuid language sql stable as $$ select (auth.jwt() ->> 'sub')::uuid $$;
create function auth.role() returns text language sql stable as $$ select auth.jwt() ->> 'role' $$;
create function auth.email() returns text language sql stable as $$ select auth.jwt() ->> 'email' $$;

create table auth.users (
  id uuid primary key default gen_random_uuid(),
  email text unique check (email = lower(email)),
  encrypted_password text,
  email_confirmed_at timestamptz,
  confirmation_sent_at timestamptz,
  recovery_sent_at timestamptz,
  last_sign_in_at timestamptz,
  raw_app_meta_data jsonb not null default '{}',
  raw_user_meta_data jsonb not null default '{}',
  banned_until timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

create table auth.identities (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  provider text not null,
  provider_id text not null,
  identity_data jsonb not null,
  last_sign_in_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  unique (provider, provider_id)
);
create index on auth.identities (user_id);

-- A refresh token contains the session and a turn number, which increases with each refresh. `turns` contains the times
-- of the latest refreshes, newest first. A token that was just replaced is accepted for a short time.
create table auth.sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  aal text not null default 'aal1',
  amr jsonb not null,
  turn integer not null default 0,
  turns timestamptz[] not null,
  created_at timestamptz not null default now()
);
create index on auth.sessions (user_id);

create table auth.mfa_factors (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  friendly_name text,
  factor_type text not null,
  status text not null default 'unverified',
  secret text not null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index on auth.mfa_factors (user_id);

create table auth.mfa_challenges (
  id uuid primary key default gen_random_uuid(),
  factor_id uuid not null references auth.mfa_factors on delete cascade,
  created_at timestamptz not null default now()
);

-- Tokens of links in mails. A new mail replaces the previous token for the same purpose.
create table auth.one_time_tokens (
  user_id uuid not null references auth.users on delete cascade,
  purpose text not null,
  token_hash text not null unique,
  created_at timestamptz not null default now(),
  primary key (user_id, purpose)
);

-- A social sign-in that is in progress in the browser.
create table auth.flow_state (
  id uuid primary key default gen_random_uuid(),
  provider text,
  redirect_to text,
  created_at timestamptz not null default now()
);

create schema realtime;
grant usage on schema realtime to anon, authenticated, service_role;

-- Policies on this table define the rights on private channels: accounts that can select a row of a topic may listen,
-- and those that can insert one may send. `extension` is "broadcast" or "presence".
create table realtime.messages (
  id uuid primary key default gen_random_uuid(),
  topic text not null,
  extension text not null,
  event text,
  payload jsonb,
  private boolean not null default true,
  inserted_at timestamp not null default now()
);
alter table realtime.messages enable row level security;
grant select, insert on realtime.messages to anon, authenticated, service_role;

create function realtime.topic() returns text language sql stable as $$
  select nullif(current_setting('realtime.topic', true), '')
$$;

-- Queue of events for subscribers. The server sends and deletes them after each transaction.
create table realtime.outgoing (
  id bigint generated always as identity primary key,
  kind text not null,
  body jsonb not null
);

create function realtime.send(payload jsonb, event text, topic text, private boolean default true)
returns void language plpgsql as $$
begin
  insert into realtime.outgoing (kind, body)
  values ('message', jsonb_build_object('topic', topic, 'event', event, 'payload', payload, 'private', private));
  perform pg_notify('realtime_outgoing', '');
end $$;

-- The trigger's arguments are the key columns of the table.
create function realtime.capture_change() returns trigger language plpgsql security definer set search_path = '' as $$
declare
  before jsonb := case when tg_op <> 'INSERT' then to_jsonb(old) end;
begin
  insert into realtime.outgoing (kind, body) values ('change', jsonb_build_object(
    'schema', tg_table_schema,
    'table', tg_table_name,
    'type', tg_op,
    'commit_timestamp', now(),
    'record', case when tg_op <> 'DELETE' then to_jsonb(new) end,
    'old_record', (select jsonb_object_agg(name, before -> name) from unnest(tg_argv) as name where before is not null),
    'key', to_jsonb(tg_argv)
  ));
  perform pg_notify('realtime_outgoing', '');
  return null;
end $$;

create publication supabase_realtime;

-- Adds the trigger to all tables that the schema files have added to the publication.
create function realtime.watch_published_tables() returns void language plpgsql as $$
declare
  published record;
begin
  for published in
    select format('%I.%I', t.schemaname, t.tablename) as name, string_agg(quote_literal(a.attname), ', ') as key
    from pg_publication_tables t
    join pg_index i on i.indrelid = format('%I.%I', t.schemaname, t.tablename)::regclass and i.indisprimary
    join pg_attribute a on a.attrelid = i.indrelid and a.attnum = any (i.indkey)
    where t.pubname = 'supabase_realtime'
    group by 1
  loop
    execute format('create or replace trigger realtime_capture_change after insert or update or delete on %s '
      || 'for each row execute function realtime.capture_change(%s)', published.name, published.key);
  end loop;
end $$;

create schema local_cloud;

create table local_cloud.outbox (
  id bigint generated always as identity primary key,
  to_address text not null,
  subject text not null,
  text text not null,
  link text,
  sent_at timestamptz not null default now()
);
create index on local_cloud.outbox (to_address);
