-- Deleted boards (canvases) can be restored for 30 days: by the owner, by members of the team, and by the person who
-- deleted them. Others may have been invited later, so they must not see what was deleted before.

create function internal.restorable_canvases(p_board_id text) returns setof board_canvases
language sql stable set search_path = public as $$
  select c.* from board_canvases c join boards b on b.id = c.board_id
  where c.board_id = p_board_id and internal.is_restorable(p_board_id, c.deleted_at) and (c.deleted_by = auth.uid()
    or internal.board_role(p_board_id, auth.uid()) = any (case when b.user_id is null
      then array['owner', 'admin', 'editor'] else array['owner'] end))
$$;

create function read_deleted_board_canvases(p_board_id text)
returns table (canvas_id text, name text, deleted_at timestamptz, restore_until timestamptz)
language sql stable security definer set search_path = public as $$
  select id, name, deleted_at, deleted_at + interval '30 days'
  from internal.restorable_canvases(p_board_id) order by deleted_at desc, id
$$;

-- The revision stays unchanged, as for a new board: deleting has already increased it.
create function rpc_board_canvas_restore(p_board_id text, p_canvas_id text) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_board boards := internal.board_for_canvases(p_board_id);
begin
  if exists (select from board_canvases where id = p_canvas_id and board_id = p_board_id and deleted_at is null) then
    return internal.canvas_answer(v_board, null, jsonb_build_object('canvasId', p_canvas_id));
  end if;
  if not exists (select from internal.restorable_canvases(p_board_id) where id = p_canvas_id) then
    return internal.canvas_answer(v_board, 'board_canvas_not_found');
  end if;
  if internal.is_full(p_board_id) then
    return internal.canvas_answer(v_board, 'board_canvas_limit', '{"limit": 20}');
  end if;
  update board_canvases set deleted_at = null, deleted_by = null where id = p_canvas_id;
  update boards set references_synced_revision = null, catalog_thumbnail_asset_id = internal.list_picture(p_board_id)
  where id = p_board_id;
  -- Another computer of this account may have the board open, with edits that it could not save. Other people are notified
  -- by a trigger.
  perform internal.tell_account(auth.uid(), 'personal_board_catalog_changed');
  return internal.canvas_answer(v_board, null, jsonb_build_object('canvasId', p_canvas_id));
end $$;
