-- Uploads of documents for boards, by operation key. The documents belong to the owner of the project.
create table api.board_document_uploads (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  operation_key text not null,
  owner_user_id uuid not null references auth.users on delete cascade,
  board_id text not null,
  asset_id text not null,
  file_ext text not null,
  size_bytes bigint not null,
  state text not null default 'prepared' check (state in ('prepared', 'finalized', 'cancelled')),
  asset_object_id uuid references api.asset_objects on delete set null,
  -- Whether this upload has created the owner's file. If so, cancelling the upload may delete it.
  created_asset boolean not null default false,
  begun_at timestamptz not null default now(),
  unique (user_id, operation_key)
);
create index on api.board_document_uploads (owner_user_id, asset_id);
