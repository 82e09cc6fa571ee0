-- Published tours, which visitors open with a public URL.

-- A slug belongs to its page even after the page has expired, so that old links never lead to another person's tour.
create table api.vr_publications (
  id uuid primary key default gen_random_uuid(),
  organization_id text references organizations on delete cascade,
  user_id uuid references auth.users on delete cascade,
  project_id text not null,
  slug text not null unique,
  title text not null default '',
  published_at timestamptz not null default now(),
  expires_at timestamptz not null,
  -- When the content of the expired page was deleted.
  gc_at timestamptz,
  paused boolean not null default false,
  -- The encrypted access code of the report. Null if there is no report.
  report_code text,
  -- Number of visits by day.
  visits jsonb not null default '{}',
  check (num_nonnulls(organization_id, user_id) = 1)
);
create index on api.vr_publications (user_id);
create index on api.vr_publications (organization_id);

-- The files of one publication. A page always switches to another generation as a whole.
create table api.vr_generations (
  id uuid primary key,
  slug text not null,
  -- Null while its files are being uploaded.
  publication_id uuid references api.vr_publications on delete cascade,
  created_at timestamptz not null default now(),
  -- Replaced generations are kept for a while, because visitors may have the page open.
  replaced_at timestamptz
);
create index on api.vr_generations (publication_id);

create table api.vr_generation_files (
  generation_id uuid not null references api.vr_generations on delete cascade,
  path text not null,
  object_key text not null,
  size bigint not null,
  sha256 text not null,
  primary key (generation_id, path)
);
create index on api.vr_generation_files (object_key);

-- Running publications, and finished ones for programs that repeat a request after a lost response.
create table api.vr_publish_operations (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  organization_id text references organizations on delete cascade,
  project_id text not null,
  -- The program chooses this id. The same id always refers to the same publication.
  request_id uuid not null,
  incremental boolean not null,
  slug text not null,
  title text not null default '',
  months integer not null,
  fingerprint text not null,
  generation_id uuid not null,
  -- The list of uploads that the program has received. Repeated requests get it again. Uses json, because the order of
  -- the keys matters.
  uploads json not null,
  state text not null default 'prepared' check (state in ('prepared', 'completed', 'abandoned')),
  state_version integer not null default 1,
  replaces_page boolean not null,
  publish_id uuid,
  completed_at timestamptz,
  expires_at timestamptz not null,
  unique (user_id, request_id)
);

-- Contact requests of visitors. Their details are deleted after the time that the form promises.
create table api.vr_page_leads (
  id uuid primary key default gen_random_uuid(),
  publication_id uuid not null references api.vr_publications on delete cascade,
  fields jsonb not null,
  reservation_at timestamptz,
  created_at timestamptz not null default now(),
  expires_at timestamptz not null
);
create index on api.vr_page_leads (publication_id, created_at);
