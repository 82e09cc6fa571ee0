-- Block pages of projects, and the company details that an account uses in its estimates.

create table pages (
  id text primary key check (id ~ '^page_[A-Za-z0-9-]{8,64}$'),
  board_id text not null references boards on delete cascade,
  -- The owner of the project. Null for pages of a team.
  user_id uuid references auth.users on delete cascade,
  title text not null,
  icon text,
  -- Stored as text instead of jsonb, because programs recognize their own save by its exact text.
  content json not null check (json_typeof(content) = 'array'),
  sort_order integer not null,
  -- Increases by one with every save of the content.
  revision integer not null default 0,
  last_mutation_id text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  deleted_at timestamptz
);
create index on pages (board_id, sort_order);

-- The window that may currently change a page. Clients can't read this table.
create table api.page_edit_leases (
  page_id text primary key references pages on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  holder_session_id uuid not null,
  lease_token text not null,
  -- Increases when another window takes over.
  generation bigint not null,
  expires_at timestamptz not null
);

-- Notes from outside of the program and photos from phones that have no card on a board yet. A program that lists them
-- claims them for a while, so that no other program places them too.
create table api.waiting_notes (
  page_id text primary key references pages on delete cascade,
  claimed_by uuid,
  claimed_until timestamptz
);
create table api.waiting_photos (
  id uuid primary key,
  board_id text not null references boards on delete cascade,
  canvas_id text not null,
  asset_id text not null,
  mime_type text not null,
  width integer,
  height integer,
  file_name text not null default '',
  photo_date text not null check (photo_date ~ '^\d{8}$'),
  claimed_by uuid,
  claimed_until timestamptz
);
create index on api.waiting_photos (board_id, canvas_id);

create table account_business_profiles (
  user_id uuid primary key references auth.users on delete cascade,
  name text not null check (char_length(name) <= 120),
  ceo text not null check (char_length(ceo) <= 120),
  reg_no text not null check (reg_no ~ '^\d{0,10}$'),
  address text not null check (char_length(address) <= 200),
  phone text not null check (char_length(phone) <= 80),
  email text not null check (char_length(email) <= 320),
  biz_type text not null check (char_length(biz_type) <= 120),
  biz_item text not null check (char_length(biz_item) <= 120),
  seal_image text not null check (char_length(seal_image) <= 80000),
  updated_at timestamptz not null default now()
);
