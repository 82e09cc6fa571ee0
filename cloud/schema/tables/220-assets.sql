-- Stored objects of people and teams. Each owner has one row per content.
create table api.asset_objects (
  id uuid primary key default gen_random_uuid(),
  asset_id text not null check (asset_id ~ '^[0-9a-f]{64}$'),
  owner_user_id uuid references auth.users on delete cascade,
  owner_organization_id text,
  object_key text not null unique,
  file_ext text not null,
  mime_type text not null,
  size_bytes bigint not null,
  created_at timestamptz not null default now(),
  check (num_nonnulls(owner_user_id, owner_organization_id) = 1),
  unique (owner_user_id, asset_id),
  unique (owner_organization_id, asset_id)
);

-- Uploads by request id. Repeated requests get their response from this row.
create table api.asset_uploads (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  request_id uuid not null,
  asset_id text not null,
  size_bytes bigint not null,
  mime_type text not null,
  file_ext text not null,
  asset_object_id uuid references api.asset_objects on delete cascade,
  created_at timestamptz not null default now(),
  unique (user_id, request_id)
);
