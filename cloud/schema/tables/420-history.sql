-- All generations of an account: the result, its sources and its settings. Clients read and write them through the API
-- server.
create table history (
  id text primary key check (id ~ '^hist_[0-9a-f-]{32,36}$'),
  node_id text,
  -- Stored as text, because clients search it like the other columns.
  user_id text not null,
  account uuid generated always as (user_id::uuid) stored references auth.users on delete cascade,
  board_id text,
  source_asset_id text,
  result_asset_id text,
  source_node_id text,
  history_feature text,
  image_edit_domain text,
  detail_edit_variant text,
  history_surface text,
  display_label text,
  engine_label text,
  preview_asset_id text,
  result_kind text,
  result_mime text,
  type text not null,
  engine_id text,
  engine_name text,
  prompt text,
  options jsonb,
  status text not null,
  error text,
  api_generation_id text,
  connected_nodes jsonb,
  edges jsonb,
  has_local_history boolean not null default true,
  admin_note text,
  is_favorite boolean not null default false,
  thumbnail_url text,
  source_image_url text,
  created_at timestamptz(3) not null,
  updated_at timestamptz(3)
);
create index on history (user_id, created_at);
create index on history (user_id, node_id);
