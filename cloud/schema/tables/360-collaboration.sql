-- Reports from programs about lost connections. They show how long it takes until a board is connected again.
create table api.collaboration_recovery_reports (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  report jsonb not null,
  created_at timestamptz not null default now()
);
