-- The file library: large files of projects. The object store contains their bytes in "file-library/files/<id>" and
-- their previews in "file-library/previews/<id>". Clients can access these tables only through routes.

-- Each category belongs to the projects of one person or one team.
create table api.file_library_categories (
  id uuid primary key,
  owner_user_id uuid references auth.users on delete cascade,
  organization_id text references organizations on delete cascade,
  name text not null check (char_length(name) between 1 and 80),
  revision integer not null default 1,
  created_at timestamptz not null default now(),
  check (num_nonnulls(owner_user_id, organization_id) = 1)
);
create index on api.file_library_categories (owner_user_id);
create index on api.file_library_categories (organization_id);

create table api.file_library_files (
  id uuid primary key,
  board_id text not null references boards on delete cascade,
  category_id uuid references api.file_library_categories on delete set null,
  name text not null,
  size_bytes bigint not null check (size_bytes > 0),
  checksum_sha256 text not null,
  has_preview boolean not null default false,
  -- Increases with every change of the row. Writers send the revision that they have loaded.
  revision integer not null default 1,
  created_by uuid references auth.users on delete set null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  removed_at timestamptz
);
create index on api.file_library_files (board_id, created_at desc);
create index on api.file_library_files (category_id);
create index on api.file_library_files (created_by);

-- Multipart uploads. The client chooses the id, which becomes the id of the file.
create table api.file_library_transfers (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  board_id text not null references boards on delete cascade,
  category_id uuid,
  file_name text not null,
  size_bytes bigint not null,
  checksum_sha256 text not null,
  state text not null default 'uploading' check (state in ('uploading', 'completing', 'registered', 'cancelled')),
  error_code text,
  expires_at timestamptz not null
);
create index on api.file_library_transfers (user_id);
create index on api.file_library_transfers (board_id);
