-- Uploads of documents for boards, by the key that names each on its board. The document goes to the board's owner.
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
  -- Whether the document came to its owner with this upload; then it may go with it.
  created_asset boolean not null default false,
  begun_at timestamptz not null default now(),
  unique (user_id, operation_key)
);
create index on api.board_document_uploads (owner_user_id, asset_id);
