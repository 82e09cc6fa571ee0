-- An organisation ("org_…") holds team projects ("teamproj_…", in `projects_v2`), these hold folders ("teamfolder_…", in
-- `board_folders`) and these hold board rows ("teamboard_…"). The body of a team's row is its collaboration document; the
-- row's canvases keep the newest copy of it that the collaboration server has written out.

create table organizations (
  id text primary key check (id ~ '^org_[A-Za-z0-9_-]{1,120}$'),
  name text not null check (char_length(name) between 1 and 120),
  created_by uuid references auth.users on delete set null,
  created_at timestamptz not null default now()
);
alter table projects_v2 add foreign key (org_id) references organizations on delete cascade;

create table organization_members (
  organization_id text not null references organizations on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  role text not null check (role in ('owner', 'admin', 'editor')),
  joined_at timestamptz not null default now(),
  primary key (organization_id, user_id)
);
create index on organization_members (user_id);

-- People of elsewhere who were invited to single rows.
create table board_external_editors (
  id uuid primary key default gen_random_uuid(),
  board_id text not null references boards on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  state_version integer not null default 1,
  read_only boolean not null default false,
  created_at timestamptz not null default now(),
  unique (board_id, user_id)
);

-- Written by the collaboration server alone. `name` is "board:<row>", "board:<row>:canvas:<canvas>" or
-- "board:<row>:project"; the document's own id stands inside the document.
create table board_collaboration_documents (
  name text primary key,
  board_id text not null references boards on delete cascade,
  document_id text not null,
  state bytea not null,
  state_revision bigint not null default 0,
  materialized_state_revision bigint,
  updated_at timestamptz not null default now()
);
create index on board_collaboration_documents (board_id);

alter table organizations enable row level security;
alter table organization_members enable row level security;
alter table board_external_editors enable row level security;
alter table board_collaboration_documents enable row level security;
revoke all on organizations, organization_members, board_external_editors, board_collaboration_documents from anon, authenticated;

create or replace function internal.board_members(p_board_id text) returns table (account uuid, role text)
language sql stable security definer set search_path = public as $$
  select user_id, 'owner' from boards where id = p_board_id and user_id is not null
  union all
  select member_user_id, 'editor' from board_memberships where board_id = p_board_id and status = 'active'
  union all
  select m.user_id, m.role from boards b join projects_v2 w on w.id = b.real_project_id
    join organization_members m on m.organization_id = w.org_id where b.id = p_board_id
  union all
  select user_id, case when read_only then 'viewer' else 'external_editor' end
    from board_external_editors where board_id = p_board_id
$$;

-- Clients refuse an answer with one column too many or too few, so each answer has its own list of them.

create function list_internal_team_board_metadata()
returns table (organization_id text, organization_name text, project_id text, project_name text, folder_id text, folder_name text,
  folder_is_default boolean, board_id text, board_name text, board_node_count integer, board_revision integer,
  board_created_at timestamptz, board_updated_at timestamptz, collaboration_document_id text, collaboration_state_revision bigint,
  access_role text, scope_type text, access_mode text, read_only boolean)
language sql stable security definer set search_path = public as $$
  select o.id, o.name, w.id, w.name, f.id, f.name, f.is_default, b.id, b.name, b.node_count, b.revision,
    coalesce(b.created_at, f.created_at), coalesce(b.updated_at, f.updated_at), d.document_id, d.state_revision,
    m.role, 'team', 'team-collaboration', true
  from organization_members m
  join organizations o on o.id = m.organization_id
  join projects_v2 w on w.org_id = o.id
  join board_folders f on f.project_id = w.id
  left join boards b on b.board_folder_id = f.id and b.deleted_at is null and not b.home_library
  left join board_collaboration_documents d on d.name = 'board:' || b.id
  where m.user_id = auth.uid()
  order by o.created_at, w.created_at, f.is_default desc, f.created_at, b.updated_at desc
$$;

create function list_external_team_board_catalog()
returns table (access_id uuid, access_state_version integer, board_id text, board_name text, board_node_count integer,
  board_revision integer, board_created_at timestamptz, board_updated_at timestamptz, collaboration_document_id text,
  collaboration_state_revision bigint, access_role text, authority_kind text, access_mode text, read_only boolean)
language sql stable security definer set search_path = public as $$
  select e.id, e.state_version, b.id, b.name, b.node_count, b.revision, b.created_at, b.updated_at, d.document_id, d.state_revision,
    'external_editor', 'team-external-collaboration', 'team-external-collaboration', e.read_only
  from board_external_editors e
  join boards b on b.id = e.board_id and b.deleted_at is null
  left join board_collaboration_documents d on d.name = 'board:' || b.id
  where e.user_id = auth.uid() order by b.updated_at desc
$$;

-- What every detail answer tells of a row and of one of its canvases: the asked one, or the first when it is not there.
-- Until the collaboration document exists, the row counts as never written and its body as empty.
create function internal.team_board_detail(p_board_id text, p_canvas_id text, p_with_canvases boolean) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object(
    'board_id', b.id, 'board_name', b.name, 'board_starred', b.starred,
    'board_created_at', b.created_at, 'board_updated_at', b.updated_at,
    'board_node_count', case when p_with_canvases then b.node_count else jsonb_array_length(told.body -> 'nodes') end,
    'board_revision', told.revision, 'references_synced_revision', told.revision,
    'collaboration_document_id', d.document_id,
    'collaboration_document_schema_version', case when d.name is not null then 1 end,
    'collaboration_snapshot_schema_version', case when d.name is not null then 1 end,
    'collaboration_state_revision', d.materialized_state_revision,
    'collaboration_materialized_state_revision', d.materialized_state_revision,
    'collaboration_source', case when d.name is null then 'team-collaboration-bootstrap' else 'team-collaboration-document' end,
    'snapshot', told.body || jsonb_build_object('schemaVersion', 1, 'planning', b.planning_json))
    || case when p_with_canvases then jsonb_build_object('canvas_id', c.id, 'canvases', internal.canvas_list(b.id)) else '{}' end
  from boards b
  left join board_collaboration_documents d on d.name = 'board:' || b.id and d.materialized_state_revision is not null
  cross join lateral (
    select * from board_canvases where board_id = b.id and deleted_at is null
    order by id = p_canvas_id desc nulls last, position, created_at, id limit 1
  ) as c
  cross join lateral (
    select case when d.name is null and not p_with_canvases then 0 else b.revision end as revision,
      case when d.name is null then
        '{"nodes": [], "edges": [], "flowStrokes": [], "globalReferences": [], "drawStrokesMap": {}, "objectAnalysis": {}}'::jsonb
      else jsonb_build_object('nodes', c.nodes_json, 'edges', c.edges_json, 'flowStrokes', c.flow_strokes_json,
        'globalReferences', c.global_references_json, 'drawStrokesMap', c.draw_strokes_map_json,
        'objectAnalysis', c.object_analysis_json) end as body
  ) as told
  where b.id = p_board_id and b.deleted_at is null
$$;

create function internal.member_detail(p_board_id text, p_canvas_id text, p_with_canvases boolean) returns setof jsonb
language sql stable security definer set search_path = public as $$
  select internal.team_board_detail(b.id, p_canvas_id, p_with_canvases) || jsonb_build_object(
    'organization_id', o.id, 'organization_name', o.name, 'project_id', w.id, 'project_name', w.name,
    'folder_id', f.id, 'folder_name', f.name, 'access_role', m.role, 'scope_type', 'team',
    'access_mode', 'team-collaboration', 'read_only', true)
  from boards b
  join board_folders f on f.id = b.board_folder_id
  join projects_v2 w on w.id = b.real_project_id
  join organizations o on o.id = w.org_id
  join organization_members m on m.organization_id = o.id and m.user_id = auth.uid()
  where b.id = p_board_id and b.deleted_at is null
$$;

create function internal.external_detail(p_board_id text, p_canvas_id text, p_with_canvases boolean) returns setof jsonb
language sql stable security definer set search_path = public as $$
  select internal.team_board_detail(b.id, p_canvas_id, p_with_canvases) || jsonb_build_object(
    'access_id', e.id, 'access_state_version', e.state_version, 'access_role', 'external_editor',
    'authority_kind', 'team-external-collaboration', 'access_mode', 'team-external-collaboration', 'read_only', e.read_only)
  from boards b join board_external_editors e on e.board_id = b.id and e.user_id = auth.uid()
  where b.id = p_board_id and b.deleted_at is null
$$;

create function read_internal_team_board_detail(p_board_id text) returns setof jsonb
language sql stable security definer as $$ select internal.member_detail(p_board_id, null, false) $$;
create function read_internal_team_board_canvas_detail(p_board_id text, p_canvas_id text) returns setof jsonb
language sql stable security definer as $$ select internal.member_detail(p_board_id, p_canvas_id, true) $$;
create function read_external_team_board_detail(p_board_id text) returns setof jsonb
language sql stable security definer as $$ select internal.external_detail(p_board_id, null, false) $$;
create function read_external_team_board_canvas_detail(p_board_id text, p_canvas_id text) returns setof jsonb
language sql stable security definer as $$ select internal.external_detail(p_board_id, p_canvas_id, true) $$;

create function read_team_board_thumbnail_assets(p_board_ids text[]) returns table (board_id text, asset_id text)
language sql stable security definer set search_path = public as $$
  select b.id, picture from boards b, coalesce(b.thumbnail_asset_id, internal.list_picture(b.id)) as picture
  where b.id = any (p_board_ids[1:64]) and b.deleted_at is null and picture ~ '^[0-9a-f]{64}$'
    and internal.board_role(b.id, auth.uid()) is not null
$$;

revoke execute on function list_internal_team_board_metadata, list_external_team_board_catalog, read_internal_team_board_detail,
  read_internal_team_board_canvas_detail, read_external_team_board_detail, read_external_team_board_canvas_detail,
  read_team_board_thumbnail_assets from public, anon;
