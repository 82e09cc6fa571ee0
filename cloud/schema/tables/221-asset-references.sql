-- Defines which assets are in use. References of projects are read from their saved content. Other users of assets,
-- such as the history and the library, add their own rows with a type and an id.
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

-- Requests that have updated the references of a project. Used to recognize repeated requests.
create table api.board_reference_writes (
  idempotency_key text primary key,
  board_id text not null,
  written_at timestamptz not null default now()
);
