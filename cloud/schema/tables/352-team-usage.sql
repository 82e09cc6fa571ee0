-- The revision at which the project was last renamed or moved. Edits of the content raise the revision constantly, so a
-- rename or move only conflicts with another rename or move.
alter table boards add column listed_revision integer not null default 0;

-- AI results that people have created on the boards of a team. An entry is kept after its job, board or author was
-- deleted.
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
