-- Errors that programs report. A repeat can arrive before its report. The row then has no report yet.
create table api.error_logs (
  user_id uuid not null references auth.users on delete cascade,
  id uuid not null,
  count integer not null default 1,
  report jsonb,
  received_at timestamptz not null default now(),
  primary key (user_id, id)
);

create table api.user_settings (
  user_id uuid primary key references auth.users on delete cascade,
  help_guide jsonb
);

create table api.support_inquiries (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  request_key uuid not null,
  category text not null,
  status text not null default 'new',
  subject text not null,
  version integer not null default 1,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  unique (user_id, request_key)
);

create table api.support_messages (
  id uuid primary key default gen_random_uuid(),
  inquiry_id uuid not null references api.support_inquiries on delete cascade,
  request_key uuid not null,
  author_kind text not null,
  body text not null,
  created_at timestamptz not null default clock_timestamp(),
  unique (inquiry_id, request_key)
);

-- Accounts that will be deleted. The row is deleted together with the account.
create table api.account_deletions (
  request_key uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  status text not null,
  requested_at timestamptz not null
);
