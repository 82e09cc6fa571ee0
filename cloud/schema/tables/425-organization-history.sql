-- Jobs of team boards belong to the team. Their results are stored in the team's storage and history.
alter table jobs add column organization_id text references organizations on delete cascade;
alter table jobs add column project_id text;

-- AI results that people have created on the boards of a team. An entry is kept after its board or author was deleted.
create table organization_history (
  id text primary key,
  organization_id text not null references organizations on delete cascade,
  project_id text not null,
  board_folder_id text not null,
  board_id text not null,
  actor_user_id uuid references auth.users on delete set null,
  history_feature text not null,
  history_surface text not null,
  display_label text not null,
  type text not null,
  status text not null,
  -- The settings in the format that clients accept, see src/shared/history/teamHistoryRecords.ts.
  recipe jsonb not null,
  result_asset_id text not null,
  created_at timestamptz(3) not null
);
create index on organization_history (organization_id, created_at, id);
