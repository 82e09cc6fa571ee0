-- Uploads of team files, by operation id. A repeated operation continues with its row. Pictures of board nodes and
-- pages are finalized when a saved board or page shows them.
create table api.team_asset_uploads (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  operation_id uuid not null,
  board_id text not null,
  -- Null if the account had no right to upload. The upload then ends immediately.
  organization_id text references organizations on delete cascade,
  authority_kind text not null check (authority_kind in ('team_member', 'external_editor')),
  ref_type text not null,
  ref_id text not null,
  -- Id of the node or page.
  target_id text,
  asset_id text not null,
  size_bytes bigint not null,
  mime_type text not null,
  file_ext text not null,
  -- True if the team already had the file. The account must then prove that it has the file too.
  needs_proof boolean not null default false,
  state text not null default 'prepared' check (state in ('prepared', 'verified', 'finalized', 'abandoned')),
  reason_code text,
  store_id uuid,
  state_revision bigint,
  asset_object_id uuid references api.asset_objects on delete set null,
  reference_id uuid not null default gen_random_uuid(),
  begun_at timestamptz not null,
  unique (user_id, operation_id)
);
create index on api.team_asset_uploads (ref_id) where state = 'verified';

-- Team files that were uploaded for a project. External editors can read only these: knowing the id of another file
-- must not give access to it.
create table api.team_board_assets (
  board_id text not null references boards on delete cascade,
  asset_id text not null,
  primary key (board_id, asset_id)
);
