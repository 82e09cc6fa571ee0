-- A team ("org_…") contains a workspace ("teamproj_…", in `projects_v2`) with folders ("teamfolder_…", in
-- `board_folders`), which contain projects ("teamboard_…", in `boards`). The content of a team project is in its shared
-- documents. Its rows in `board_canvases` contain the latest copy that the collaboration server has saved.

create table organizations (
  id text primary key check (id ~ '^org_[A-Za-z0-9_-]{1,120}$'),
  name text not null check (char_length(name) between 1 and 120),
  created_by uuid references auth.users on delete set null,
  created_at timestamptz not null default now()
);
alter table projects_v2 add foreign key (org_id) references organizations on delete cascade;

create table organization_members (
  organization_id text not null references organizations on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  role text not null check (role in ('owner', 'admin', 'editor')),
  joined_at timestamptz not null default now(),
  primary key (organization_id, user_id)
);
create index on organization_members (user_id);

-- People outside of the team who were invited to single projects.
create table board_external_editors (
  id uuid primary key default gen_random_uuid(),
  board_id text not null references boards on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  state_version integer not null default 1,
  read_only boolean not null default false,
  created_at timestamptz not null default now(),
  unique (board_id, user_id)
);

-- Only the collaboration server writes this table. `name` is "board:<row>", "board:<row>:canvas:<canvas>" or
-- "board:<row>:project". The document also contains its own id.
create table board_collaboration_documents (
  name text primary key,
  board_id text not null references boards on delete cascade,
  document_id text not null,
  state bytea not null,
  state_revision bigint not null default 0,
  materialized_state_revision bigint,
  updated_at timestamptz not null default now()
);
create index on board_collaboration_documents (board_id);
