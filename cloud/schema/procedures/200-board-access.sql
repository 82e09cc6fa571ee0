-- Access rights for projects (rows of `boards`). Clients change projects only through procedures. Folders contain only
-- a name and counts, so clients can also write them directly.

create function internal.board_members(p_board_id text) returns table (account uuid, role text)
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

create function internal.board_role(p_board_id text, p_account uuid) returns text language sql stable as $$
  select role from internal.board_members(p_board_id) where account = p_account limit 1
$$;

create function internal.may_edit_board(p_board_id text, p_account uuid) returns boolean language sql stable as $$
  select coalesce(internal.board_role(p_board_id, p_account) in ('owner', 'admin', 'editor', 'external_editor'), false)
$$;

-- Waiting items are drafts, documents and photos that the board adds when it is opened. Without this check, members could
-- list those of a project that its owner has moved to the trash.
create function internal.may_use_waiting_items(p_board_id text) returns boolean language sql stable as $$
  select internal.may_edit_board(p_board_id, internal.signed_in_account())
    and exists (select from public.boards where id = p_board_id and deleted_at is null)
$$;

-- The same people can read everything that the project shows.
create function internal.board_people(board text) returns setof uuid language sql stable as $$
  select account from internal.board_members(board)
  where exists (select from public.boards where id = board and deleted_at is null)
$$;

-- Accounts whose storage contains pictures of the project. Includes former members, because their pictures stay on it.
create function internal.board_contributors(board text) returns setof uuid language sql stable as $$
  select internal.board_people(board) union select member_user_id from public.board_memberships where board_id = board
$$;

-- The content of a team project is always in its shared documents, so it can't become private.
create function internal.sharing_mode(p_board_id text) returns text language sql stable as $$
  select case when exists (select from public.boards where id = p_board_id and user_id is null) then 'shared'
    else coalesce((select sharing_mode from public.board_share_settings where board_id = p_board_id), 'private') end
$$;

-- Programs limit names and titles. Lists send them to everybody who sees the project, so a text of many megabytes would
-- block the programs of all these people.
create function internal.shorten_name() returns trigger language plpgsql as $$
begin
  new.name := left(new.name, 200);
  return new;
end $$;
create trigger shorten_name before insert or update of name on boards
  for each row when (char_length(new.name) > 200) execute function internal.shorten_name();
create trigger shorten_name before insert or update of name on projects
  for each row when (char_length(new.name) > 200) execute function internal.shorten_name();
create trigger shorten_name before insert or update of name on board_folders
  for each row when (char_length(new.name) > 200) execute function internal.shorten_name();

-- The same for other texts in these lists. Longer ones can't be ids.
create function internal.drop_long_thumbnail() returns trigger language plpgsql as $$
begin
  new.thumbnail_asset_id := null;
  return new;
end $$;
create trigger drop_long_thumbnail before insert or update of thumbnail_asset_id on boards
  for each row when (char_length(new.thumbnail_asset_id) > 200) execute function internal.drop_long_thumbnail();
create trigger drop_long_thumbnail before insert or update of thumbnail_asset_id on projects
  for each row when (char_length(new.thumbnail_asset_id) > 200) execute function internal.drop_long_thumbnail();
create trigger drop_long_thumbnail before insert or update of thumbnail_asset_id on board_folders
  for each row when (char_length(new.thumbnail_asset_id) > 200) execute function internal.drop_long_thumbnail();

create function internal.drop_long_mutation() returns trigger language plpgsql as $$
begin
  new.last_mutation_id := null;
  return new;
end $$;
create trigger drop_long_mutation before insert or update of last_mutation_id on boards
  for each row when (char_length(new.last_mutation_id) > 200) execute function internal.drop_long_mutation();

create function internal.shorten_title() returns trigger language plpgsql as $$
begin
  new.title := left(new.title, 300);
  new.icon := left(new.icon, 300);
  return new;
end $$;
create trigger shorten_title before insert or update of title, icon on pages
  for each row when (char_length(new.title) > 300 or char_length(new.icon) > 300) execute function internal.shorten_title();

grant select, insert, update on projects, board_folders to authenticated;
grant select, insert on projects_v2 to authenticated;
grant select on boards, board_canvases to authenticated;

create policy own_folders on projects to authenticated using (user_id = (select auth.uid()));
-- The ids that `create_folder` accepts. People who share the folder get it in their lists.
create policy new_folders on projects as restrictive for insert to authenticated with check (id ~ '^proj_[A-Za-z0-9_-]{1,155}$');
create policy new_board_folders on board_folders as restrictive for insert to authenticated
  with check (id ~ '^proj_[A-Za-z0-9_-]{1,155}$');
-- `org_id` must be null. Otherwise a user could access the files of a team by entering its id.
create policy own_workspace on projects_v2 to authenticated
  using (user_id = (select auth.uid()) and scope_type = 'personal')
  with check (user_id = (select auth.uid()) and scope_type = 'personal' and org_id is null and id = 'personal_' || (select auth.uid()));
create policy own_board_folders on board_folders to authenticated
  using (user_id = (select auth.uid()))
  with check (user_id = (select auth.uid()) and project_id = 'personal_' || (select auth.uid()));
create policy readable_boards on boards for select to authenticated
  using (user_id = (select auth.uid()) or (deleted_at is null and internal.board_role(id, (select auth.uid())) is not null));
-- Everybody who can read the project can read its boards (canvases). Deleted boards are visible only to the owner,
-- because they may be older than the sharing.
create policy canvases_of_readable_boards on board_canvases for select to authenticated
  using (exists (select from boards b where b.id = board_id and (board_canvases.deleted_at is null or b.user_id = (select auth.uid()))));
