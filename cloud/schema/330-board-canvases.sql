-- The canvases of a row. Their list may be changed by everyone who may edit the row; an answer always carries the list
-- as it stands, also with a refusal.

create function internal.canvas_list(p_board_id text) returns jsonb language sql stable set search_path = public as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'id', id, 'name', name, 'position', position, 'backupOfCanvasId', backup_of_canvas_id) order by position, created_at, id), '[]')
  from board_canvases where board_id = p_board_id and deleted_at is null
$$;

create function internal.canvas_answer(p_board boards, p_refusal text default null, p_more jsonb default '{}') returns jsonb
language sql stable as $$
  select jsonb_build_object('success', p_refusal is null, 'boardId', p_board.id, 'revision', p_board.revision,
    'canvases', internal.canvas_list(p_board.id))
    || case when p_refusal is null then '{}' else jsonb_build_object('error', p_refusal) end || p_more
$$;

-- Locks the row for a change of its list. Whoever may not edit it learns no more than of a row that does not exist.
create function internal.board_for_canvases(p_board_id text) returns boards language plpgsql set search_path = public as $$
declare
  v_board boards;
begin
  select * into v_board from boards where id = p_board_id and deleted_at is null for update;
  if not found or not internal.may_edit_board(p_board_id, internal.signed_in_account()) then
    raise exception 'board_not_found';
  end if;
  return v_board;
end $$;

create function internal.canvas_name(p_name text) returns text language plpgsql immutable as $$
begin
  if trim(coalesce(p_name, '')) = '' or char_length(trim(p_name)) > 80 then
    raise exception 'board_canvas_name_invalid' using errcode = '22023';
  end if;
  return trim(p_name);
end $$;

create function internal.require_new_canvas_id(p_canvas_id text) returns void language plpgsql immutable as $$
begin
  if coalesce(p_canvas_id, '') !~ '^cv_[A-Za-z0-9_-]{8,77}$' then
    raise exception 'board_canvas_id_invalid' using errcode = '22023';
  end if;
end $$;

create function internal.next_canvas_position(p_board_id text) returns integer language sql stable set search_path = public as $$
  select coalesce(max(position) + 1, 0) from board_canvases where board_id = p_board_id and deleted_at is null
$$;

create function internal.is_full(p_board_id text) returns boolean language sql stable set search_path = public as $$
  select count(*) >= 20 from board_canvases where board_id = p_board_id and deleted_at is null
$$;

create function rpc_board_canvas_create(p_board_id text, p_canvas_id text, p_name text) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_board boards := internal.board_for_canvases(p_board_id);
  v_owner text := (select board_id from board_canvases where id = p_canvas_id);
begin
  perform internal.require_new_canvas_id(p_canvas_id);
  if v_owner <> p_board_id then
    return internal.canvas_answer(v_board, 'board_canvas_id_taken');
  end if;
  if v_owner is null then
    if internal.is_full(p_board_id) then
      return internal.canvas_answer(v_board, 'board_canvas_limit', '{"limit": 20}');
    end if;
    insert into board_canvases (id, board_id, name, position)
    values (p_canvas_id, p_board_id, internal.canvas_name(p_name), internal.next_canvas_position(p_board_id));
  end if;
  return internal.canvas_answer(v_board, null, jsonb_build_object('canvasId', p_canvas_id));
end $$;

create function rpc_board_canvas_rename(p_board_id text, p_canvas_id text, p_name text) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_board boards := internal.board_for_canvases(p_board_id);
begin
  update board_canvases set name = internal.canvas_name(p_name)
  where id = p_canvas_id and board_id = p_board_id and deleted_at is null;
  return internal.canvas_answer(v_board, case when not found then 'board_canvas_not_found' end);
end $$;

create function rpc_board_canvas_reorder(p_board_id text, p_canvas_ids text[]) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_board boards := internal.board_for_canvases(p_board_id);
begin
  -- The new order names every canvas; one that somebody else has just added would otherwise lose its place.
  if (select array_agg(id order by id) from board_canvases where board_id = p_board_id and deleted_at is null)
    is distinct from (select array_agg(id order by id) from unnest(p_canvas_ids) as id) then
    return internal.canvas_answer(v_board, 'board_canvas_order_stale');
  end if;
  update board_canvases set position = array_position(p_canvas_ids, id) - 1
  where board_id = p_board_id and deleted_at is null;
  return internal.canvas_answer(v_board);
end $$;

create function rpc_board_canvas_trash(p_board_id text, p_canvas_id text, p_expected_revision integer) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_board boards := internal.board_for_canvases(p_board_id);
  v_private boolean := internal.sharing_mode(p_board_id) = 'private';
begin
  if v_private and v_board.revision is distinct from p_expected_revision then
    return internal.canvas_answer(v_board, 'board_canvas_stale');
  end if;
  if (select count(*) from board_canvases where board_id = p_board_id and deleted_at is null) = 1 then
    return internal.canvas_answer(v_board, 'board_canvas_last');
  end if;
  update board_canvases set deleted_at = now() where id = p_canvas_id and board_id = p_board_id and deleted_at is null;
  if not found then
    return internal.canvas_answer(v_board, 'board_canvas_not_found');
  end if;
  -- Another computer that still holds this canvas must find its next save refused, so that it keeps the work.
  if v_private then
    update boards set revision = revision + 1, updated_at = now(), references_synced_revision = null,
      catalog_thumbnail_asset_id = internal.list_picture(p_board_id)
    where id = p_board_id returning * into v_board;
  end if;
  return internal.canvas_answer(v_board);
end $$;

create function read_board_canvas_thumbnails(p_board_id text) returns table (canvas_id text, asset_id text)
language sql stable security definer set search_path = public as $$
  select id, picture from board_canvases, internal.first_picture(nodes_json) as picture
  where board_id = p_board_id and deleted_at is null and picture is not null
    and internal.board_role(p_board_id, auth.uid()) is not null
  order by position, created_at, id
$$;

create function list_owned_board_share_states(p_board_ids text[])
returns table (board_id text, status text, sharing_mode text, sharing_state_version bigint)
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
begin
  if cardinality(p_board_ids) > 150 then
    raise exception 'board_share_states_input_invalid' using errcode = '22023';
  end if;
  return query
    select asked.id, case when b.id is null then 'not_found' else 'ready' end,
      case when b.id is not null then coalesce(s.sharing_mode, 'private') end,
      case when b.id is not null then coalesce(s.state_version, 0) end
    from unnest(p_board_ids) with ordinality as asked(id, place)
    left join boards b on b.id = asked.id and b.user_id = v_account
    left join board_share_settings s on s.board_id = b.id
    order by asked.place;
end $$;

-- Every stored object in a copy must belong to the account. Pictures that only other people have stored are copied to it
-- first, on request of the client that this refusal reaches.
create function internal.shows_foreign_pictures(p_canvas_ids text[], p_account uuid) returns boolean
language sql stable set search_path = public as $$
  select exists (
    select from board_canvases c, api.asset_ids_in(c.nodes_json) as shown
    where c.id = any (p_canvas_ids)
      and exists (select from api.asset_objects where asset_id = shown)
      and not exists (select from api.asset_objects where asset_id = shown and owner_user_id = p_account))
$$;

create function internal.copy_canvas(p_canvas_id text, p_new_id text, p_board_id text, p_name text, p_position integer)
returns void language sql set search_path = public as $$
  insert into board_canvases (id, board_id, name, position, nodes_json, edges_json, draw_strokes_map_json, flow_strokes_json,
    global_references_json, object_analysis_json)
  select p_new_id, p_board_id, p_name, p_position, nodes_json, edges_json, draw_strokes_map_json, flow_strokes_json,
    global_references_json, object_analysis_json
  from board_canvases where id = p_canvas_id
$$;

create function internal.new_canvas_id() returns text language sql volatile as $$
  select 'cv_' || translate(encode(substr(uuid_send(gen_random_uuid()) || uuid_send(gen_random_uuid()), 1, 24), 'base64'), '+/', '-_')
$$;

create function rpc_project_duplicate(p_source_board_id text, p_new_board_id text, p_title text) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_source boards;
  v_copy boards;
  v_canvas record;
  v_canvas_ids text[];
begin
  select * into v_copy from boards where id = p_new_board_id;
  if found then
    if v_copy.user_id <> v_account or v_copy.copied_from is distinct from p_source_board_id then
      return '{"success": false, "error": "board_already_exists"}';
    end if;
    return internal.copy_answer(v_copy, true);
  end if;
  if p_new_board_id !~ '^board_[A-Za-z0-9_-]{4,70}$' or char_length(trim(coalesce(p_title, ''))) not between 1 and 200 then
    return '{"success": false, "error": "project_copy_input_invalid"}';
  end if;
  select * into v_source from boards where id = p_source_board_id and user_id = v_account and deleted_at is null for share;
  if not found then
    return '{"success": false, "error": "board_not_found"}';
  end if;
  v_canvas_ids := array(select id from board_canvases where board_id = p_source_board_id and deleted_at is null
    order by position, created_at, id);
  if internal.shows_foreign_pictures(v_canvas_ids, v_account) then
    return '{"success": false, "error": "project_copy_foreign_assets"}';
  end if;
  insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name, thumbnail_asset_id,
    catalog_thumbnail_asset_id, node_count, planning_json, schema_version, copied_from)
  values (p_new_board_id, v_account, v_source.project_id, v_source.board_folder_id, v_source.real_project_id, trim(p_title),
    v_source.thumbnail_asset_id, v_source.catalog_thumbnail_asset_id, v_source.node_count, v_source.planning_json,
    v_source.schema_version, v_source.id)
  returning * into v_copy;
  for v_canvas in
    select c.id, c.name, place::integer from unnest(v_canvas_ids) with ordinality as wanted(id, place)
    join board_canvases c on c.id = wanted.id order by place
  loop
    perform internal.copy_canvas(v_canvas.id, case v_canvas.place when 1 then 'cv1_' || v_copy.id else internal.new_canvas_id() end,
      v_copy.id, v_canvas.name, v_canvas.place - 1);
  end loop;
  perform api.settle_board_references(v_copy.id);
  perform internal.recount_folder(v_copy.project_id);
  return internal.copy_answer(v_copy, false);
end $$;

create function internal.copy_answer(p_copy boards, p_replay boolean) returns jsonb language sql stable as $$
  select jsonb_build_object('success', true, 'boardId', p_copy.id, 'title', p_copy.name, 'replay', p_replay,
    'canvases', internal.canvas_list(p_copy.id), 'skipped', '{}'::jsonb,
    'counts', jsonb_build_object('canvases', jsonb_array_length(internal.canvas_list(p_copy.id))))
$$;

create function rpc_board_canvas_copy(p_source_board_id text, p_source_canvas_id text, p_target_board_id text, p_new_canvas_id text,
  p_name text, p_copy_suffix text default null) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_target boards := internal.board_for_canvases(p_target_board_id);
  v_source boards;
  v_name text := internal.canvas_name(p_name);
  v_owner text := (select board_id from board_canvases where id = p_new_canvas_id);
begin
  perform internal.require_new_canvas_id(p_new_canvas_id);
  if v_owner = p_target_board_id then
    return internal.canvas_answer(v_target, null, jsonb_build_object('canvasId', p_new_canvas_id, 'replay', true, 'skipped', '{}'::jsonb));
  end if;
  select * into v_source from boards where id = p_source_board_id and user_id = v_account and deleted_at is null;
  if not found or v_target.user_id is distinct from v_account
    or not exists (select from board_canvases where id = p_source_canvas_id and board_id = p_source_board_id and deleted_at is null) then
    return internal.canvas_answer(v_target, 'board_canvas_not_found');
  end if;
  if v_owner is not null then
    return internal.canvas_answer(v_target, 'board_canvas_id_taken');
  end if;
  if internal.shows_foreign_pictures(array[p_source_canvas_id], v_account) then
    return internal.canvas_answer(v_target, 'project_copy_foreign_assets');
  end if;
  if internal.is_full(p_target_board_id) then
    return internal.canvas_answer(v_target, 'board_canvas_limit', '{"limit": 20}');
  end if;
  if exists (select from board_canvases where board_id = p_target_board_id and deleted_at is null and name = v_name) then
    v_name := left(v_name, 80 - char_length(coalesce(p_copy_suffix, ''))) || coalesce(p_copy_suffix, '');
  end if;
  perform internal.copy_canvas(p_source_canvas_id, p_new_canvas_id, p_target_board_id, v_name,
    internal.next_canvas_position(p_target_board_id));
  update boards set references_synced_revision = null where id = p_target_board_id;
  return internal.canvas_answer(v_target, null, jsonb_build_object('canvasId', p_new_canvas_id, 'replay', false, 'skipped', '{}'::jsonb));
end $$;

revoke execute on function rpc_board_canvas_create, rpc_board_canvas_rename, rpc_board_canvas_reorder, rpc_board_canvas_trash,
  read_board_canvas_thumbnails, list_owned_board_share_states, rpc_project_duplicate, rpc_board_canvas_copy from public, anon;
