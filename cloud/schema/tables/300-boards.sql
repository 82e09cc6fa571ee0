-- Workspaces hold folders, folders hold board rows, board rows hold canvases. (Users call a folder "folder", a row
-- "project" and a canvas "board".) Clients read these tables and change them through procedures; only folders, which
-- carry nothing but a name and counts, are also written directly.

create table projects_v2 (
  id text primary key,
  user_id uuid references auth.users on delete cascade,
  org_id text,
  scope_type text not null check (scope_type in ('personal', 'team')),
  visibility text not null default 'private',
  name text not null,
  created_by uuid references auth.users on delete set null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

-- The same folders twice: `projects` is what older programs know, `board_folders` also names the workspace.
create table projects (
  id text primary key,
  user_id uuid not null references auth.users on delete cascade,
  name text not null,
  is_default boolean not null default false,
  board_count integer not null default 0,
  node_count integer not null default 0,
  thumbnail_asset_id text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  last_opened_at timestamptz
);
create index on projects (user_id);
create table board_folders (
  id text primary key,
  project_id text not null references projects_v2 on delete cascade,
  user_id uuid references auth.users on delete cascade,
  name text not null,
  is_default boolean not null default false,
  board_count integer not null default 0,
  node_count integer not null default 0,
  thumbnail_asset_id text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  last_opened_at timestamptz
);
create index on board_folders (project_id);

create table boards (
  id text primary key check (char_length(id) between 1 and 200),
  -- Null for the rows of a team.
  user_id uuid references auth.users on delete cascade,
  project_id text not null,
  board_folder_id text not null references board_folders deferrable initially deferred,
  real_project_id text not null references projects_v2 on delete cascade,
  name text not null,
  starred boolean not null default false,
  unsaved boolean not null default false,
  thumbnail_asset_id text,
  -- The first picture of the row, shown in lists while the row has no thumbnail of its own.
  catalog_thumbnail_asset_id text,
  node_count integer not null default 0,
  -- Rises with every accepted write; writers name the one they started from.
  revision integer not null default 0,
  -- Rises whenever the row goes to the trash or comes back.
  lifecycle_version integer not null default 0,
  last_mutation_id text,
  -- The revision whose asset references are known, or null while they are not.
  references_synced_revision integer,
  planning_json json not null default '{}' check (json_typeof(planning_json) = 'object'),
  schema_version integer not null default 1,
  home_library boolean not null default false,
  copied_from text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  last_opened_at timestamptz,
  deleted_at timestamptz,
  deleted_by uuid references auth.users on delete set null,
  purge_after timestamptz
);
create index on boards (user_id, project_id);
create index on boards (board_folder_id);

-- Bodies keep the exact text that a client saved, so that a comparison with what it holds stays true.
create table board_canvases (
  id text primary key,
  board_id text not null references boards on delete cascade,
  name text not null,
  position integer not null,
  backup_of_canvas_id text,
  nodes_json json not null default '[]' check (json_typeof(nodes_json) = 'array'),
  edges_json json not null default '[]' check (json_typeof(edges_json) = 'array'),
  draw_strokes_map_json json not null default '{}' check (json_typeof(draw_strokes_map_json) = 'object'),
  flow_strokes_json json not null default '[]' check (json_typeof(flow_strokes_json) = 'array'),
  global_references_json json not null default '[]' check (json_typeof(global_references_json) = 'array'),
  object_analysis_json json not null default '{}' check (json_typeof(object_analysis_json) = 'object'),
  created_at timestamptz not null default now(),
  deleted_at timestamptz
);
create index on board_canvases (board_id, position);

-- Whose copy of a row's body counts: "private" is the row itself, the other modes its collaboration document. A row
-- without an entry is private.
create table board_share_settings (
  board_id text primary key references boards on delete cascade,
  sharing_mode text not null check (sharing_mode in ('private', 'preparing', 'solo', 'shared')),
  state_version bigint not null default 0,
  updated_at timestamptz not null default now()
);
