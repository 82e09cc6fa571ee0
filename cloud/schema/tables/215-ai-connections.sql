-- AI programs that are signed in to an account, with the name that they send. A connection ends with its session.
create table api.ai_connections (
  session_id uuid primary key references auth.sessions on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  name text not null,
  connected_at timestamptz not null default now(),
  last_used_at timestamptz not null default now()
);
create index on api.ai_connections (user_id);
