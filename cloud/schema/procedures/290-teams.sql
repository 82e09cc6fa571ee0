-- Clients reject results with a missing or additional column, so each procedure lists its columns.

-- Returns the shared document of a board (canvas), or of the project's first board if the given one doesn't exist.
create function internal.team_document(p_board_id text, p_canvas_id text default null) returns setof board_collaboration_documents
language sql stable security definer set search_path = public as $$
  select d.* from (
    select id from board_canvases where board_id = p_board_id and deleted_at is null
    order by id = p_canvas_id desc nulls last, position, created_at, id limit 1
  ) as c join board_collaboration_documents d on d.name = format('board:%s:canvas:%s', p_board_id, c.id)
$$;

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
  left join lateral internal.team_document(b.id) as d on true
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
  left join lateral internal.team_document(b.id) as d on true
  where e.user_id = auth.uid() order by b.updated_at desc
$$;

-- Returns the common fields of all detail results for a project and one of its boards: the given one, or the first if
-- it doesn't exist. Until the shared document exists, the content is empty and the revision is 0.
create function internal.team_board_detail(p_board_id text, p_canvas_id text, p_with_canvases boolean) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object(
    'board_id', b.id, 'board_name', b.name,
    'board_starred', exists (select from team_board_stars s where s.board_id = b.id and s.user_id = auth.uid()),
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
  left join lateral internal.team_document(b.id, p_canvas_id) as d on d.materialized_state_revision is not null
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
language sql stable as $$ select internal.member_detail(p_board_id, null, false) $$;

create function read_internal_team_board_canvas_detail(p_board_id text, p_canvas_id text) returns setof jsonb
language sql stable as $$ select internal.member_detail(p_board_id, p_canvas_id, true) $$;

create function read_external_team_board_detail(p_board_id text) returns setof jsonb
language sql stable as $$ select internal.external_detail(p_board_id, null, false) $$;

create function read_external_team_board_canvas_detail(p_board_id text, p_canvas_id text) returns setof jsonb
language sql stable as $$ select internal.external_detail(p_board_id, p_canvas_id, true) $$;

create function read_team_board_thumbnail_assets(p_board_ids text[]) returns table (board_id text, asset_id text)
language sql stable security definer set search_path = public as $$
  select b.id, picture from boards b, coalesce(b.thumbnail_asset_id, internal.list_picture(b.id)) as picture
  where b.id = any (p_board_ids[1:64]) and b.deleted_at is null and picture ~ '^[0-9a-f]{64}$'
    and internal.board_role(b.id, auth.uid()) is not null
$$;
