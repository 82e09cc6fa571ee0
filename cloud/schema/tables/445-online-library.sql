-- The online material library: a catalog that everybody can read through the API server, and the favorites of each
-- account.
create table api.online_library_folders (
  id uuid primary key,
  parent_id uuid references api.online_library_folders on delete cascade,
  name text not null,
  sort_order integer not null default 0,
  status text not null default 'published',
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now()
);

create table api.online_library_items (
  id uuid primary key,
  folder_id uuid references api.online_library_folders on delete set null,
  name text not null,
  description text,
  -- Keys in the public object store.
  thumbnail_url text not null,
  file_url text,
  file_type text not null check (file_type in ('image', '3d')),
  file_size_bytes bigint,
  brand_name text,
  product_name text,
  unit text,
  price_krw bigint,
  size_width_mm numeric(8, 2),
  size_height_mm numeric(8, 2),
  size_basis text check (size_basis in ('single_tile', 'texture_repeat')),
  finish text check (finish in ('matte', 'satin', 'glossy')),
  contact_name text,
  contact_info text,
  tags text[] not null default '{}',
  source_tags text[] not null default '{}',
  source_provider text,
  source_license text,
  design_reference jsonb,
  -- Parameters for drawing the pictures when they are first requested.
  drawing jsonb,
  sort_order integer not null default 0,
  status text not null default 'published',
  copy_count integer not null default 0,
  download_count integer not null default 0,
  created_at timestamptz(3) not null default now(),
  updated_at timestamptz(3) not null default now(),
  check (num_nulls(size_width_mm, size_height_mm, size_basis) in (0, 3))
);
create index on api.online_library_items (folder_id);
create index on api.online_library_items (sort_order, created_at desc, id) where status = 'published';

create table api.online_library_favorites (
  user_id uuid not null references auth.users on delete cascade,
  item_id uuid not null references api.online_library_items on delete cascade,
  created_at timestamptz(3) not null default now(),
  primary key (user_id, item_id)
);
create index on api.online_library_favorites (item_id);
