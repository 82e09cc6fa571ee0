-- Word, Hangul, Excel and PowerPoint files of projects. Their bytes are in the object store, in a folder per file,
-- named by their SHA-256. Clients can access these tables only through procedures and routes.

create table api.office_files (
  id text primary key check (id ~ '^office_[0-9a-f]{24}$'),
  board_id text not null references boards on delete cascade,
  kind text not null check (kind in ('hwp', 'hwpx', 'docx', 'xlsx', 'pptx')),
  title text not null check (char_length(title) between 1 and 200),
  -- Increases by one with every save.
  version integer not null default 1,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index on api.office_files (board_id, updated_at desc, id desc);

create table api.office_file_versions (
  file_id text not null references api.office_files on delete cascade,
  version integer not null,
  sha256 text not null check (sha256 ~ '^[0-9a-f]{64}$'),
  size_bytes bigint not null check (size_bytes > 0),
  preview_sha256 text,
  saved_by uuid references auth.users on delete set null,
  saved_at timestamptz not null default now(),
  primary key (file_id, version)
);
create index on api.office_file_versions (saved_by);

-- Files that are prepared for a copy of a project or of one of its boards. The key identifies the copy.
create table api.office_file_copies (
  id text primary key,
  copy_key text not null,
  file_id text not null references api.office_files on delete cascade,
  version integer not null,
  user_id uuid not null references auth.users on delete cascade,
  created_at timestamptz not null default now(),
  unique (copy_key, file_id)
);
create index on api.office_file_copies (file_id);
create index on api.office_file_copies (user_id);

-- Files from outside of the program that have no card on a board yet, see `waiting_sheets`.
create table api.waiting_office_files (
  file_id text primary key references api.office_files on delete cascade,
  made_for uuid not null references auth.users on delete cascade,
  claimed_by uuid,
  claimed_until timestamptz
);
create index on api.waiting_office_files (made_for);
