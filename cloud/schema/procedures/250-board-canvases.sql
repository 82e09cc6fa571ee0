-- The boards (canvases) of a project. Everybody who may edit the project can change their list. Each response contains
-- the current list, even after an error.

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

-- Locks the project for a change of its list. Users without access get the same error as for a missing project.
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
  -- The new order must contain every board. Otherwise a board that somebody has just added would lose its position.
  if (select array_agg(id order by id) from board_canvases where board_id = p_board_id and deleted_at is null)
    is distinct from (select array_agg(id order by id) from unnest(p_canvas_ids) as id) then
    return internal.canvas_answer(v_board, 'board_canvas_order_stale');
  end if;
  update board_canvases set position = array_position(p_canvas_ids, id) - 1
  where board_id = p_board_id and deleted_at is null;
  -- Lists show the first board.
  update boards set catalog_thumbnail_asset_id = internal.list_picture(p_board_id) where id = p_board_id;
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
  -- Somebody else has deleted the board too, or the first response was lost.
  if exists (select from board_canvases where id = p_canvas_id and board_id = p_board_id and deleted_at is not null) then
    return internal.canvas_answer(v_board);
  end if;
  if (select count(*) from board_canvases where board_id = p_board_id and deleted_at is null) = 1 then
    return internal.canvas_answer(v_board, 'board_canvas_last');
  end if;
  update board_canvases set deleted_at = now(), deleted_by = auth.uid() where id = p_canvas_id and board_id = p_board_id and deleted_at is null;
  if not found then
    return internal.canvas_answer(v_board, 'board_canvas_not_found');
  end if;
  -- Increase the revision, so that another computer's next save is rejected. Its program then keeps the unsaved
  -- content.
  if v_private then
    update boards set revision = revision + 1, updated_at = now(), references_synced_revision = null,
      catalog_thumbnail_asset_id = internal.list_picture(p_board_id)
    where id = p_board_id returning * into v_board;
  else
    update boards set references_synced_revision = null, catalog_thumbnail_asset_id = internal.list_picture(p_board_id)
    where id = p_board_id;
  end if;
  return internal.canvas_answer(v_board);
end $$;

create function read_board_canvas_thumbnails(p_board_id text) returns table (canvas_id text, asset_id text)
language sql stable security definer set search_path = public as $$
  select id, picture from board_canvases, internal.first_picture(nodes_json) as picture
  where board_id = p_board_id and deleted_at is null and picture is not null
    and auth.uid() in (select internal.board_people(p_board_id))
  order by position, created_at, id
$$;

-- Returns the nodes in a project that contain an id. Programs use it to find an AI result without downloading the whole
-- project. Policies restrict the result to readable projects.
create function read_board_nodes_naming(p_board_id text, p_id text) returns json language sql stable as $$
  select json_build_object('nodes', coalesce(json_agg(node), '[]'))
  from board_canvases c, json_array_elements(c.nodes_json) as node
  where c.board_id = p_board_id and c.deleted_at is null and position(to_json(p_id)::text in node::text) > 0
$$;
