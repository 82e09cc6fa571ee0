-- Lost connections as programs report them, to see how long boards take to come back.
create table api.collaboration_recovery_reports (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  report jsonb not null,
  created_at timestamptz not null default now()
);
