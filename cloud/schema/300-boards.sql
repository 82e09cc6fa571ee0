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

create function internal.sharing_mode(p_board_id text) returns text language sql stable as $$
  select coalesce((select sharing_mode from public.board_share_settings where board_id = p_board_id), 'private')
$$;

-- The one place that says who is anything to a row: "owner", "editor" or "viewer", for a team's row also "admin" and
-- "external_editor". Teams and sharing replace it with a version that adds their people.
create function internal.board_members(p_board_id text) returns table (account uuid, role text)
language sql stable security definer set search_path = public as $$
  select user_id, 'owner' from boards where id = p_board_id and user_id is not null
$$;

create function internal.board_role(p_board_id text, p_account uuid) returns text language sql stable as $$
  select role from internal.board_members(p_board_id) where account = p_account limit 1
$$;

create function internal.may_edit_board(p_board_id text, p_account uuid) returns boolean language sql stable as $$
  select coalesce(internal.board_role(p_board_id, p_account) in ('owner', 'admin', 'editor', 'external_editor'), false)
$$;

-- The same people may read what the row shows.
create or replace function api.board_people(board text) returns setof uuid language sql stable as $$
  select account from internal.board_members(board)
  where exists (select from public.boards where id = board and deleted_at is null)
$$;
grant usage on schema internal to authenticated;

alter table projects_v2 enable row level security;
alter table projects enable row level security;
alter table board_folders enable row level security;
alter table boards enable row level security;
alter table board_canvases enable row level security;
alter table board_share_settings enable row level security;
revoke all on projects_v2, projects, board_folders, boards, board_canvases, board_share_settings from anon, authenticated;
grant select, insert, update on projects, board_folders to authenticated;
grant select, insert on projects_v2 to authenticated;
grant select on boards, board_canvases to authenticated;

create policy own_folders on projects to authenticated using (user_id = (select auth.uid()));
create policy own_workspace on projects_v2 to authenticated
  using (user_id = (select auth.uid()) and scope_type = 'personal')
  with check (user_id = (select auth.uid()) and scope_type = 'personal' and id = 'personal_' || (select auth.uid()));
create policy own_board_folders on board_folders to authenticated
  using (user_id = (select auth.uid()))
  with check (user_id = (select auth.uid()) and project_id = 'personal_' || (select auth.uid()));
create policy readable_boards on boards for select to authenticated
  using (user_id = (select auth.uid()) or internal.board_role(id, (select auth.uid())) is not null);
create policy canvases_of_readable_boards on board_canvases for select to authenticated
  using (internal.board_role(board_id, (select auth.uid())) is not null);

-- A new name or picture of a folder is written to one of its two rows; the other follows.
create function internal.follow_folder() returns trigger language plpgsql security definer set search_path = public as $$
begin
  update board_folders set name = new.name, thumbnail_asset_id = new.thumbnail_asset_id,
    last_opened_at = new.last_opened_at, updated_at = new.updated_at
  where id = new.id;
  return null;
end $$;
create trigger follow_folder after update of name, thumbnail_asset_id, last_opened_at on projects
for each row execute function internal.follow_folder();

create function internal.create_folder(p_expected_account uuid, p_folder_id text, p_name text, p_default boolean)
returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_expected_account);
  v_workspace text := 'personal_' || v_account;
  v_folder projects;
  v_existed boolean;
begin
  if p_folder_id !~ '^proj_[A-Za-z0-9_-]{1,155}$' then
    raise exception 'project_catalog_project_id_invalid' using errcode = '22023';
  end if;
  if trim(coalesce(p_name, '')) = '' or char_length(p_name) > 120 or p_name ~ '[[:cntrl:]]'
    or (p_name = '__default__') <> p_default then
    raise exception 'project_catalog_name_invalid' using errcode = '22023';
  end if;
  insert into projects_v2 (id, user_id, scope_type, name, created_by)
  values (v_workspace, v_account, 'personal', 'Personal Workspace', v_account) on conflict (id) do nothing;
  -- Two computers that start at once must not both make the default folder.
  perform from projects_v2 where id = v_workspace for update;
  select * into v_folder from projects where id = p_folder_id for update;
  v_existed := found;
  if v_existed and v_folder.user_id <> v_account then
    raise exception 'project_catalog_project_id_taken' using errcode = '23505';
  end if;
  if not v_existed then
    if p_default and exists (select from projects where user_id = v_account and is_default) then
      raise exception 'project_catalog_default_exists' using errcode = '23505';
    end if;
    insert into projects (id, user_id, name, is_default) values (p_folder_id, v_account, p_name, p_default)
    returning * into v_folder;
  end if;
  insert into board_folders (id, project_id, user_id, name, is_default, created_at, updated_at)
  values (p_folder_id, v_workspace, v_account, v_folder.name, v_folder.is_default, v_folder.created_at, v_folder.updated_at)
  on conflict (id) do nothing;
  return jsonb_build_object(
    'project_id', v_folder.id, 'project_name', v_folder.name, 'is_default', v_folder.is_default,
    'owner_user_id', v_account, 'workspace_id', v_workspace, 'folder_id', v_folder.id,
    'created_at', v_folder.created_at, 'updated_at', v_folder.updated_at, 'already_existed', v_existed);
end $$;

create function create_project_catalog_entry(p_expected_user_id uuid, p_project_id text, p_name text) returns jsonb
language sql security definer set search_path = public as $$
  select internal.create_folder(p_expected_user_id, p_project_id, p_name, false)
$$;
create function create_default_project_catalog_entry(p_expected_user_id uuid, p_project_id text, p_name text) returns jsonb
language sql security definer set search_path = public as $$
  select internal.create_folder(p_expected_user_id, p_project_id, '__default__', true)
$$;
revoke execute on function create_project_catalog_entry, create_default_project_catalog_entry from public, anon;

-- Other windows and computers of an account learn that its list of folders or rows is another one.
create function internal.announce_catalogue() returns trigger language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := case when tg_op = 'DELETE' then old.user_id else new.user_id end;
begin
  if v_account is not null then
    perform realtime.send('{"kind": "personal_board_catalog_changed"}', 'changed', 'board-invites:' || v_account, true);
  end if;
  return null;
end $$;
create trigger announce_row after insert or delete on boards for each row execute function internal.announce_catalogue();
create trigger announce_changed_row after update on boards for each row
when ((old.name, old.project_id, old.deleted_at) is distinct from (new.name, new.project_id, new.deleted_at))
execute function internal.announce_catalogue();
create trigger announce_folder after insert or delete on projects for each row execute function internal.announce_catalogue();
create trigger announce_renamed_folder after update on projects for each row
when (old.name <> new.name) execute function internal.announce_catalogue();

create policy own_notices on realtime.messages for select to authenticated
  using (realtime.topic() = 'board-invites:' || (select auth.uid()) and extension = 'broadcast');
