-- Tours that visitors see under a public address.

-- A slug stays with its page, also when the page has expired: links to it must not lead to somebody else's tour.
create table api.vr_publications (
  id uuid primary key default gen_random_uuid(),
  organization_id text references organizations on delete cascade,
  user_id uuid references auth.users on delete cascade,
  project_id text not null,
  slug text not null unique,
  title text not null default '',
  published_at timestamptz not null default now(),
  expires_at timestamptz not null,
  -- When the content of the expired page was removed.
  gc_at timestamptz,
  paused boolean not null default false,
  -- The access code of the report, encrypted. Without one there is no report.
  report_code text,
  -- By day.
  visits jsonb not null default '{}',
  check (num_nonnulls(organization_id, user_id) = 1)
);
create index on api.vr_publications (user_id);
create index on api.vr_publications (organization_id);

-- Everything that a page shows, from one publication. A page changes by switching to another generation as a whole.
create table api.vr_generations (
  id uuid primary key,
  slug text not null,
  -- Null while its files are uploaded.
  publication_id uuid references api.vr_publications on delete cascade,
  created_at timestamptz not null default now(),
  -- Kept for a while longer: visitors may have the page open.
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

-- Publications under way, and finished ones for programs that ask again because they lost the answer.
create table api.vr_publish_operations (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  organization_id text references organizations on delete cascade,
  project_id text not null,
  -- Chosen by the program: the same id is the same publication.
  request_id uuid not null,
  incremental boolean not null,
  slug text not null,
  title text not null default '',
  months integer not null,
  fingerprint text not null,
  generation_id uuid not null,
  -- What the program was told about its uploads, and is told again. As "json", since the order of the members counts.
  uploads json not null,
  state text not null default 'prepared' check (state in ('prepared', 'completed', 'abandoned')),
  state_version integer not null default 1,
  replaces_page boolean not null,
  publish_id uuid,
  completed_at timestamptz,
  expires_at timestamptz not null,
  unique (user_id, request_id)
);

-- Requests of visitors. Their details are deleted after the time that the form promised.
create table api.vr_page_leads (
  id uuid primary key default gen_random_uuid(),
  publication_id uuid not null references api.vr_publications on delete cascade,
  fields jsonb not null,
  reservation_at timestamptz,
  created_at timestamptz not null default now(),
  expires_at timestamptz not null
);
create index on api.vr_page_leads (publication_id, created_at);
