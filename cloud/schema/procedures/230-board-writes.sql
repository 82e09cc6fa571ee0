-- Every write contains the revision that it is based on. The row lock decides between simultaneous writes.

create function internal.time_or_null(p_text text) returns timestamptz language plpgsql stable as $$
begin
  return p_text::timestamptz;
exception when data_exception then
  return null;
end $$;

-- Rejects the whole write if it contains an unknown key, because ignoring the key would lose data of a newer client.
create function internal.require_known_keys(p_keys text[], p_known text[], p_refusal text) returns void language plpgsql as $$
begin
  if not p_keys <@ p_known then
    raise exception '%', p_refusal using errcode = '22023';
  end if;
end $$;

-- Lists show pictures without their rotation on the board, so pictures that aren't rotated come first.
create function internal.first_picture(p_nodes json) returns text language sql immutable as $$
  select node #>> '{data,assetId}'
  -- Searching the text is much faster than reading thousands of nodes without pictures.
  from json_array_elements(case when p_nodes::text like '%assetId%' then p_nodes else '[]' end)
    with ordinality as n(node, place)
  where node ->> 'type' in ('mediaNode', 'referenceNode', 'imageDocNode') and node #>> '{data,assetId}' ~ '^[0-9a-f]{64}$'
    and coalesce(node #>> '{data,mimeType}', 'image/') like 'image/%'
  order by coalesce(node #>> '{data,rotation}', '0') <> '0', place limit 1
$$;

-- Returns the picture that lists show for a project without a thumbnail.
create function internal.list_picture(p_board_id text) returns text language sql stable set search_path = public as $$
  select internal.first_picture(nodes_json) from board_canvases
  where board_id = p_board_id and deleted_at is null order by position, created_at, id limit 1
$$;

-- A project as clients send it. The large content is parsed once, and missing parts stay unchanged.
create type internal.board_record as (
  id text, name text, starred boolean, unsaved boolean, thumbnail_asset_id text, node_count integer,
  nodes_json json, edges_json json, draw_strokes_map_json json, flow_strokes_json json, global_references_json json,
  object_analysis_json json, planning_json json, schema_version integer, created_at text, last_opened_at text,
  last_mutation_id text, canvas_id text, "expectedLifecycleVersion" integer
);

create function internal.read_board_record(p_record json) returns internal.board_record language plpgsql stable as $$
declare
  v_record internal.board_record := json_populate_record(null::internal.board_record, p_record);
begin
  if coalesce(v_record.canvas_id, '') = '' then
    raise exception 'app_update_required';
  end if;
  v_record.name := nullif(v_record.name, '');
  v_record.thumbnail_asset_id := nullif(v_record.thumbnail_asset_id, '');
  return v_record;
end $$;

create function internal.write_canvas_body(p_canvas_id text, p_new internal.board_record) returns void
language sql set search_path = public as $$
  update board_canvases set
    nodes_json = coalesce(p_new.nodes_json, nodes_json),
    edges_json = coalesce(p_new.edges_json, edges_json),
    draw_strokes_map_json = coalesce(p_new.draw_strokes_map_json, draw_strokes_map_json),
    flow_strokes_json = coalesce(p_new.flow_strokes_json, flow_strokes_json),
    global_references_json = coalesce(p_new.global_references_json, global_references_json),
    object_analysis_json = coalesce(p_new.object_analysis_json, object_analysis_json)
  where id = p_canvas_id
$$;

create function internal.create_board(p_expected_account uuid, p_project_id text, p_row json) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_expected_account);
  v_new internal.board_record := internal.read_board_record(p_row);
  v_board boards;
begin
  -- No program creates other ids. The trash and copies refuse them, and others would get them in their lists.
  if coalesce(v_new.id, '') !~ '^board_[A-Za-z0-9_-]{1,194}$' then
    raise exception 'board_id_invalid' using errcode = '22023';
  end if;
  if not internal.owns_folder(p_project_id, v_account) then
    raise exception 'project_not_found';
  end if;
  insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name, starred, unsaved, thumbnail_asset_id,
    node_count, last_mutation_id, planning_json, schema_version, created_at, last_opened_at)
  values (v_new.id, v_account, p_project_id, p_project_id, 'personal_' || v_account, coalesce(v_new.name, 'Untitled'),
    coalesce(v_new.starred, false), coalesce(v_new.unsaved, false), v_new.thumbnail_asset_id, coalesce(v_new.node_count, 0),
    v_new.last_mutation_id, coalesce(v_new.planning_json, '{}'), greatest(coalesce(v_new.schema_version, 1), 1),
    least(coalesce(internal.time_or_null(v_new.created_at), now()), now()), internal.time_or_null(v_new.last_opened_at))
  returning * into v_board;
  -- The content of a new project always goes to its first board, even if it was created on another one.
  insert into board_canvases (id, board_id, name, position) values ('cv1_' || v_board.id, v_board.id, left(v_board.name, 80), 0);
  perform internal.write_canvas_body('cv1_' || v_board.id, v_new);
  update boards set catalog_thumbnail_asset_id = internal.list_picture(v_board.id) where id = v_board.id;
  perform internal.recount_folder(p_project_id);
  return jsonb_build_object(
    'board_id', v_board.id, 'current_project_id', v_board.project_id, 'current_board_folder_id', v_board.board_folder_id,
    'current_real_project_id', v_board.real_project_id, 'server_created_at', v_board.created_at,
    'server_updated_at', v_board.updated_at, 'server_revision', v_board.revision);
end $$;

create function create_private_board_snapshot(p_user_id uuid, p_project_id text, p_row json) returns jsonb
language sql as $$ select internal.create_board(p_user_id, p_project_id, p_row) $$;

-- Creates a copy with the content of a save that was rejected because of a conflict. It gets its own documents, because the
-- original project goes on changing them. `copied_from` is the original project, if the program sends it.
create function create_private_board_recovery_snapshot(p_user_id uuid, p_project_id text, p_row json) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_receipt jsonb := internal.create_board(p_user_id, p_project_id, p_row);
  -- Null if the account has lost access to the original.
  v_source_board_id text := (select id from boards
    where id = p_row ->> 'copied_from' and internal.may_copy_from(id));
  v_board boards;
begin
  select * into v_board from boards where id = v_receipt ->> 'board_id';
  perform internal.keep_pictures_of_copy(array(select asset_id from api.board_pictures where board_id = v_source_board_id),
    v_source_board_id, v_board.id);
  perform internal.own_documents(v_board, v_source_board_id, 'cv1_' || v_board.id, true);
  return v_receipt;
end $$;

-- Returns the result of a write. Strangers only get "not_found".
create function internal.write_receipt(p_status text, p_board boards default null) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'status', p_status, 'server_revision', p_board.revision, 'server_updated_at', p_board.updated_at,
    'current_project_id', p_board.project_id, 'current_board_folder_id', p_board.board_folder_id,
    'current_real_project_id', p_board.real_project_id, 'current_created_at', p_board.created_at,
    'references_synced_revision', p_board.references_synced_revision)
$$;

-- Returns why the project can't be written, or null if it can. The row must be locked.
create function internal.write_refusal(p_board boards, p_project_id text, p_expected_revision integer) returns text
language sql immutable as $$
  select case
    when p_board.id is null then 'not_found'
    when p_board.deleted_at is not null then 'tombstoned'
    when p_board.project_id is distinct from p_project_id then 'scope_mismatch'
    when p_board.revision is distinct from p_expected_revision then 'stale'
  end
$$;

create function save_board_snapshot_cas(p_user_id uuid, p_board_id text, p_project_id text, p_expected_revision integer, p_payload json)
returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_user_id);
  v_keys text[] := array(select json_object_keys(p_payload));
  v_new internal.board_record := internal.read_board_record(p_payload);
  v_board boards;
  v_refusal text;
begin
  perform internal.require_known_keys(v_keys, array['expectedLifecycleVersion', 'name', 'starred', 'unsaved',
    'thumbnail_asset_id', 'node_count', 'nodes_json', 'edges_json', 'draw_strokes_map_json', 'flow_strokes_json',
    'global_references_json', 'object_analysis_json', 'planning_json', 'schema_version', 'last_opened_at', 'last_mutation_id',
    'canvas_id'], 'board_save_payload_invalid');
  select * into v_board from boards where id = p_board_id and user_id = v_account for update;
  v_refusal := internal.write_refusal(v_board, p_project_id, p_expected_revision);
  -- Old programs that don't know the trash send no version. They may only save projects that were never in the trash.
  if v_refusal is null and v_board.lifecycle_version <> coalesce(v_new."expectedLifecycleVersion", 0) then
    v_refusal := 'stale';
  end if;
  if v_refusal is not null then
    return internal.write_receipt(v_refusal, v_board);
  end if;
  if internal.sharing_mode(p_board_id) <> 'private' then
    raise exception 'board_collaboration_snapshot_body_write_blocked';
  end if;
  if not exists (select from board_canvases where id = v_new.canvas_id and board_id = p_board_id and deleted_at is null) then
    raise exception 'board_canvas_not_found';
  end if;
  perform internal.write_canvas_body(v_new.canvas_id, v_new);
  update boards set
    name = coalesce(v_new.name, name),
    starred = coalesce(v_new.starred, starred),
    unsaved = coalesce(v_new.unsaved, unsaved),
    thumbnail_asset_id = case when 'thumbnail_asset_id' = any (v_keys) then v_new.thumbnail_asset_id else thumbnail_asset_id end,
    catalog_thumbnail_asset_id = internal.list_picture(p_board_id),
    node_count = coalesce(v_new.node_count, node_count),
    planning_json = coalesce(v_new.planning_json, planning_json),
    schema_version = greatest(coalesce(v_new.schema_version, schema_version), 1),
    last_opened_at = coalesce(internal.time_or_null(v_new.last_opened_at), last_opened_at),
    last_mutation_id = coalesce(v_new.last_mutation_id, last_mutation_id),
    revision = revision + 1,
    -- The asset references are computed later, when they are needed.
    references_synced_revision = null,
    updated_at = now()
  where id = p_board_id returning * into v_board;
  return internal.write_receipt('saved', v_board);
end $$;

create function update_board_metadata_cas(p_user_id uuid, p_board_id text, p_project_id text, p_expected_revision integer, p_patch json)
returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_user_id);
  v_new_thumbnail boolean := p_patch -> 'thumbnail_asset_id' is not null;
  v_board boards;
  v_refusal text;
begin
  perform internal.require_known_keys(array(select json_object_keys(p_patch)),
    array['name', 'starred', 'unsaved', 'thumbnail_asset_id', 'last_opened_at'], 'board_metadata_patch_invalid');
  select * into v_board from boards where id = p_board_id and user_id = v_account for update;
  v_refusal := internal.write_refusal(v_board, p_project_id, p_expected_revision);
  if v_refusal is not null then
    return internal.write_receipt(v_refusal, v_board);
  end if;
  if v_new_thumbnail then
    perform internal.put_pictures_of_content(p_board_id, v_account, array[coalesce(p_patch ->> 'thumbnail_asset_id', '')]);
  end if;
  update boards set
    name = coalesce(nullif(p_patch ->> 'name', ''), name),
    starred = coalesce((p_patch ->> 'starred')::boolean, starred),
    unsaved = coalesce((p_patch ->> 'unsaved')::boolean, unsaved),
    thumbnail_asset_id = case when v_new_thumbnail then nullif(p_patch ->> 'thumbnail_asset_id', '') else thumbnail_asset_id end,
    last_opened_at = case when p_patch -> 'last_opened_at' is null then last_opened_at
      else internal.time_or_null(p_patch ->> 'last_opened_at') end,
    revision = revision + 1,
    references_synced_revision = case when references_synced_revision = revision and not v_new_thumbnail then revision + 1 end,
    -- Opening or starring a project doesn't count as editing it.
    updated_at = case
      when (select bool_and(field in ('last_opened_at', 'starred')) from json_object_keys(p_patch) field) then updated_at
      else now()
    end
  where id = p_board_id returning * into v_board;
  return internal.write_receipt('saved', v_board);
end $$;

create function move_board_cas(p_user_id uuid, p_board_id text, p_from_project_id text, p_target_project_id text, p_expected_revision integer)
returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_user_id);
  v_board boards;
  v_refusal text;
begin
  select * into v_board from boards where id = p_board_id and user_id = v_account for update;
  v_refusal := internal.write_refusal(v_board, p_from_project_id, p_expected_revision);
  if v_refusal is null and not internal.owns_folder(p_target_project_id, v_account) then
    v_refusal := 'target_not_found';
  end if;
  if v_refusal is not null then
    return internal.write_receipt(v_refusal, v_board);
  end if;
  perform internal.put_into_folder(array[p_board_id], p_target_project_id);
  perform internal.recount_folder(p_from_project_id);
  perform internal.recount_folder(p_target_project_id);
  select * into v_board from boards where id = p_board_id;
  return internal.write_receipt('saved', v_board);
end $$;
