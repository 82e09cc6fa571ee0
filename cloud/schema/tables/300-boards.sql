-- Workspaces contain folders, folders contain projects, and projects contain boards. The tables have older names: a
-- folder is a row of `projects`, a project is a row of `boards`, and a board is a row of `board_canvases`. Clients read
-- these tables and change them through procedures. Folders contain only a name and counts, so clients can also write
-- them directly.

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

-- Each folder has a row in both tables: older programs use `projects`, and `board_folders` also contains the workspace.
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
  -- Null for projects of a team.
  user_id uuid references auth.users on delete cascade,
  project_id text not null,
  board_folder_id text not null references board_folders deferrable initially deferred,
  real_project_id text not null references projects_v2 on delete cascade,
  name text not null,
  starred boolean not null default false,
  unsaved boolean not null default false,
  thumbnail_asset_id text,
  -- The first picture of the project. Lists show it if the project has no thumbnail.
  catalog_thumbnail_asset_id text,
  node_count integer not null default 0,
  -- Increases with every accepted write. Writers send the revision that their change is based on.
  revision integer not null default 0,
  -- Increases when the project is moved to the trash or restored.
  lifecycle_version integer not null default 0,
  last_mutation_id text,
  -- The revision for which the asset references are current, or null if they are outdated.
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

-- Content is stored as the exact text that the client has sent, because clients compare it with their own.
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

-- Defines where the current content of a project is: in its row if the mode is "private", otherwise in its shared
-- documents. Projects without a row here are private.
create table board_share_settings (
  board_id text primary key references boards on delete cascade,
  sharing_mode text not null check (sharing_mode in ('private', 'preparing', 'solo', 'shared')),
  state_version bigint not null default 0,
  updated_at timestamptz not null default now()
);
