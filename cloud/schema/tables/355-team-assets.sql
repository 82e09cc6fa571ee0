-- Uploads of files that belong to an organisation, by the operation that began them; an operation that is sent again goes on
-- with its row. A picture of a board node or of a page is final once a saved board or page shows it.
create table api.team_asset_uploads (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  operation_id uuid not null,
  board_id text not null,
  -- Null for an account that had no right to upload: its operation ends at once.
  organization_id text references organizations on delete cascade,
  authority_kind text not null check (authority_kind in ('team_member', 'external_editor')),
  ref_type text not null,
  ref_id text not null,
  -- Of the node or the page.
  target_id text,
  asset_id text not null,
  size_bytes bigint not null,
  mime_type text not null,
  file_ext text not null,
  -- The organisation had the file already, and the account must show that it has it, too.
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

-- Which files of the organisation came to a board by an upload. People from outside read these alone: the id of another file
-- in a node of theirs must not be enough.
create table api.team_board_assets (
  board_id text not null references boards on delete cascade,
  asset_id text not null,
  primary key (board_id, asset_id)
);
