-- Cloud copies of tours, which belong to a team or an account. The project is JSON text, because the order of its keys
-- matters.

create table api.vr_sources (
  id uuid primary key default gen_random_uuid(),
  organization_id text references organizations on delete cascade,
  user_id uuid references auth.users on delete cascade,
  project_id text not null,
  project text not null,
  revision integer not null default 0,
  title text not null default '',
  scene_count integer not null default 0,
  -- The edit lease: only this session of a program may write.
  session_id uuid,
  editor_id uuid references auth.users on delete set null,
  lease_expires_at timestamptz,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  check (num_nonnulls(organization_id, user_id) = 1),
  unique nulls not distinct (organization_id, user_id, project_id)
);
create index on api.vr_sources (user_id);

create table api.vr_source_assets (
  source_id uuid not null references api.vr_sources on delete cascade,
  asset_id text not null,
  checksum_sha256 text not null,
  file_ext text not null,
  size_bytes bigint not null,
  upload_id uuid not null default gen_random_uuid(),
  ready boolean not null default false,
  primary key (source_id, asset_id)
);
