-- What uses which asset. Boards are entered from their saved bodies; whatever else keeps an asset (history, library)
-- enters itself under a type and an id of its own.
create table api.asset_references (
  ref_type text not null,
  ref_id text not null,
  asset_id text not null,
  user_id uuid references auth.users on delete cascade,
  board_id text,
  node_id text,
  uses bigint not null default 1,
  primary key (ref_type, ref_id, asset_id)
);
create index on api.asset_references (asset_id);
create index on api.asset_references (board_id);

-- Requests that settled the references of a board revision, so that a repeated one is recognised.
create table api.board_reference_writes (
  idempotency_key text primary key,
  board_id text not null,
  written_at timestamptz not null default now()
);
