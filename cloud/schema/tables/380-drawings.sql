-- Drawing documents of projects, which users call slides. Clients can access them only through procedures.

create table api.drawing_documents (
  id text primary key check (id ~ '^drawing_[A-Za-z0-9_-]{1,120}$'),
  board_id text not null references boards on delete cascade,
  created_by uuid references auth.users on delete set null,
  -- Increases by one with every save.
  revision integer not null default 1,
  manifest json not null,
  title text generated always as (manifest ->> 'title') stored,
  page_count integer generated always as (json_array_length(manifest -> 'pages')) stored,
  -- The pictures of the document. The list is kept while the document is in the trash.
  media_asset_ids text[] not null default '{}',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  deleted_at timestamptz
);
create index on api.drawing_documents (board_id);
create index on api.drawing_documents (created_by);

create table api.drawing_pages (
  document_id text not null references api.drawing_documents on delete cascade,
  -- "master" for the master page.
  id text not null,
  revision integer not null,
  -- Null if the page was deleted. The row is kept, so that other computers learn about the deletion.
  body json,
  primary key (document_id, id)
);

-- Slides that an AI program has created for a board. A program claims a draft before it creates a document from it.
create table api.slide_drafts (
  id uuid primary key default gen_random_uuid(),
  board_id text not null references boards on delete cascade,
  client_name text not null,
  title text not null,
  page_count integer not null,
  -- Null after the draft has become a document.
  draft json,
  -- Set if the draft revises or extends a document. `after_page_id` is the page that it revises, or after which its
  -- pages are inserted.
  document_id text references api.drawing_documents on delete cascade,
  after_page_id text,
  claimed_by uuid,
  claimed_at timestamptz,
  finished_document_id text,
  created_at timestamptz not null default now()
);
create index on api.slide_drafts (board_id);
