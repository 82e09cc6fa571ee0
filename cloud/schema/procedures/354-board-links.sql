-- Returns the stored object of a picture that a guest sees on a board. It depends only on who owns the picture and who
-- has added it to the board, because guests have no rights of their own.
create function internal.picture_for_guests(board text, asset text) returns setof api.asset_objects
language sql stable security definer set search_path = public as $$
  select * from internal.objects_on_board(board) where asset_id = asset
  union all
  select object.* from boards b join projects_v2 w on w.id = b.real_project_id
  join api.asset_objects as object on object.owner_organization_id = w.org_id and object.asset_id = asset
  where b.id = board and b.user_id is null and (
    exists (select from api.team_board_assets t where t.board_id = board and t.asset_id = asset)
    or exists (select from api.board_pictures p join organization_members m on m.user_id = p.user_id and m.organization_id = w.org_id
      where p.board_id = board and p.asset_id = asset))
  limit 1
$$;

-- If a project has only one board (canvas), the name of the project is enough. Clients don't know a board by its name alone.
create function internal.title_of_canvas(canvas text) returns text language sql stable as $$
  select case when exists (select from board_canvases other where other.board_id = c.board_id and other.id <> c.id and other.deleted_at is null)
    then b.name || ' – ' || c.name else b.name end
  from board_canvases c join boards b on b.id = c.board_id where c.id = canvas
$$;
