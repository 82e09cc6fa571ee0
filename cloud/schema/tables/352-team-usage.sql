-- The revision that a row had after its last new name or folder. People who edit a team's board raise its revision all the
-- time, so a rename or a move conflicts only with another rename or move.
alter table boards add column listed_revision integer not null default 0;

-- What the people of an organisation made with the AI on its boards. An entry outlives its job, its board and its author.
create table organization_usage (
  id uuid primary key default gen_random_uuid(),
  organization_id text not null references organizations on delete cascade,
  user_id uuid references auth.users on delete set null,
  board_id text references boards on delete set null,
  job_id text not null unique,
  job_type text not null,
  created_at timestamptz not null default now()
);
create index on organization_usage (organization_id, created_at, id);
