-- Each folder has a row in two tables. This trigger copies a changed name or picture to the other one.
create function internal.follow_folder() returns trigger language plpgsql security definer set search_path = public as $$
begin
  update board_folders set name = new.name, thumbnail_asset_id = new.thumbnail_asset_id,
    last_opened_at = new.last_opened_at, updated_at = new.updated_at
  where id = new.id and user_id = new.user_id;
  return null;
end $$;
create trigger follow_folder after update of name, thumbnail_asset_id, last_opened_at on projects
for each row execute function internal.follow_folder();

create function internal.recount_folder(p_folder_id text, out board_count integer, out node_count integer)
language plpgsql set search_path = public as $$
#variable_conflict use_column
declare
  v_boards integer;
  v_nodes integer;
begin
  select count(*), coalesce(sum(node_count), 0) into v_boards, v_nodes from boards
  where project_id = p_folder_id and deleted_at is null and not home_library;
  update projects set board_count = v_boards, node_count = v_nodes, updated_at = now() where id = p_folder_id;
  update board_folders set board_count = v_boards, node_count = v_nodes, updated_at = now() where id = p_folder_id;
  recount_folder.board_count := v_boards;
  recount_folder.node_count := v_nodes;
end $$;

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
  -- Lock the workspace, so that two computers can't both create the default folder.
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
language sql as $$
  select internal.create_folder(p_expected_user_id, p_project_id, p_name, false)
$$;

create function create_default_project_catalog_entry(p_expected_user_id uuid, p_project_id text, p_name text) returns jsonb
language sql as $$
  select internal.create_folder(p_expected_user_id, p_project_id, '__default__', true)
$$;

-- Clients can add rows to `projects` directly, even with the id of a team's folder. Only `board_folders` shows who owns
-- the folder.
create function internal.owns_folder(p_folder_id text, p_account uuid) returns boolean
language sql stable set search_path = public as $$
  select exists (select from projects p join board_folders f on f.id = p.id and f.user_id = p_account
    where p.id = p_folder_id and p.user_id = p_account)
$$;

-- Moving a project doesn't count as editing it. Otherwise, all projects of a deleted folder would be the last edited ones.
create function internal.put_into_folder(p_board_ids text[], p_folder_id text) returns void
language sql set search_path = public as $$
  update boards set project_id = p_folder_id, board_folder_id = p_folder_id, revision = revision + 1,
    references_synced_revision = case when references_synced_revision = revision then revision + 1 end
  where id = any (p_board_ids)
$$;

create function delete_project_move_boards(p_project_id text, p_target_project_id text, p_user_id uuid)
returns table (deleted_project_id text, moved_board_count integer, target_board_count integer, target_node_count integer)
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_user_id);
  v_source projects;
  v_moved text[];
begin
  select * into v_source from projects where id = p_project_id and user_id = v_account for update;
  if not found then
    raise exception 'source_project_not_found';
  end if;
  if v_source.is_default or p_target_project_id = p_project_id then
    raise exception 'project_delete_refused' using errcode = '22023';
  end if;
  if not internal.owns_folder(p_target_project_id, v_account) then
    raise exception 'target_project_not_found';
  end if;
  v_moved := array(select id from boards where project_id = p_project_id and user_id = v_account for update);
  perform internal.put_into_folder(v_moved, p_target_project_id);
  delete from projects where id = p_project_id;
  delete from board_folders where id = p_project_id and user_id = v_account;
  return query select p_project_id, cardinality(v_moved), counts.board_count, counts.node_count
    from internal.recount_folder(p_target_project_id) as counts;
end $$;

-- Notifies the programs of an account that one of their lists is outdated. The message contains no data, so one per
-- transaction is enough.
create function internal.tell_account(p_account uuid, p_kind text) returns void language plpgsql as $$
declare
  v_notice text := format('[%s %s]', p_account, p_kind);
  v_told text := coalesce(current_setting('internal.told_accounts', true), '');
begin
  if position(v_notice in v_told) > 0 then
    return;
  end if;
  perform set_config('internal.told_accounts', v_told || v_notice, true);
  perform realtime.send(jsonb_build_object('kind', p_kind), 'changed', 'board-invites:' || p_account, true);
end $$;

-- Notifies other windows and computers of an account when its list of folders or projects changes.
create function internal.announce_catalogue() returns trigger language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := case when tg_op = 'DELETE' then old.user_id else new.user_id end;
begin
  if v_account is not null then
    perform internal.tell_account(v_account, 'personal_board_catalog_changed');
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
