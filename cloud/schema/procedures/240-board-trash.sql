-- A project in the trash keeps all its data until it expires. Its lifecycle version increases when it is deleted or
-- restored, so that outdated saves and repeated commands are recognized.

create function internal.trash_board(p_board_id text, p_account uuid, p_mutation_id text) returns boards
language sql set search_path = public as $$
  update boards set deleted_at = now(), deleted_by = p_account, purge_after = now() + interval '30 days',
    lifecycle_version = lifecycle_version + 1, last_mutation_id = coalesce(p_mutation_id, last_mutation_id)
  where id = p_board_id returning *
$$;

create function delete_board(p_user_id uuid, p_board_id text, p_mutation_id text default null)
returns table (deleted_board_id text, project_id text, board_count integer, node_count integer, already_deleted boolean)
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account(p_user_id);
  v_board boards;
begin
  select * into v_board from boards b where b.id = p_board_id and b.user_id = v_account for update;
  if not found then
    raise exception 'board_not_found';
  end if;
  if v_board.deleted_at is null then
    perform internal.trash_board(p_board_id, v_account, p_mutation_id);
  end if;
  return query select v_board.id, v_board.project_id, counts.board_count, counts.node_count, v_board.deleted_at is not null
    from internal.recount_folder(v_board.project_id) as counts;
end $$;

-- The API server calls these procedures as the signed-in account. `p_organization_id` is null for the account's own
-- projects. Errors are returned as a record with `error`.
create function internal.may_manage_trash(p_board boards, p_account uuid) returns boolean language sql stable as $$
  select coalesce(internal.board_role(p_board.id, p_account) in ('owner', 'admin'), false)
$$;

-- Cards can be pasted after their project was moved to the trash, and a window that still shows it can save it as a new
-- project. Only those who could restore the project can copy from it then.
create function internal.may_copy_from(p_board_id text) returns boolean language sql stable set search_path = public as $$
  select auth.uid() in (select internal.board_people(p_board_id)) or exists (select from boards b
    where b.id = p_board_id and b.deleted_at is not null and internal.may_manage_trash(b, auth.uid()))
$$;

-- `newPeople` are the names of those who have joined the folder of a shared project since it is in the trash, or are invited to
-- it. They could open the project as soon as it is restored, or as soon as they accept.
create function internal.board_trash(p_organization_id text default null) returns jsonb
language plpgsql stable security definer set search_path = public as $$
begin
  return (select coalesce(jsonb_agg(jsonb_build_object(
    'boardId', b.id, 'name', b.name, 'projectId', b.project_id, 'lifecycleVersion', b.lifecycle_version,
    'deletedAt', b.deleted_at, 'purgeAfter', b.purge_after, 'nodeCount', b.node_count,
    'thumbnailAssetId', coalesce(b.thumbnail_asset_id, b.catalog_thumbnail_asset_id),
    'newPeople', array(select internal.name_of(m.member_user_id) from board_memberships m
      where m.board_id = b.id and m.status = 'active' and m.accepted_at > b.deleted_at
      union all select internal.name_of(i.invitee_user_id) from project_invites i join projects f on f.id = i.project_id
      where f.id = b.project_id and f.user_id = b.user_id and internal.sharing_mode(b.id) = 'shared'
        and internal.invite_state(i.status, i.expires_at) = 'pending' and not exists (select from board_memberships m
          where m.board_id = b.id and m.member_user_id = i.invitee_user_id and m.status = 'active'))) order by b.deleted_at desc), '[]')
  from boards b join projects_v2 w on w.id = b.real_project_id
  where b.deleted_at is not null and w.org_id is not distinct from p_organization_id
    and internal.may_manage_trash(b, auth.uid()));
end $$;

create function internal.board_lifecycle(p_board_id text) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object('boardId', id, 'lifecycleVersion', lifecycle_version, 'deletedAt', deleted_at)
  from boards b where id = p_board_id and internal.may_manage_trash(b, auth.uid())
$$;

-- Moves a project to the trash or restores it. A repeated command succeeds without another change.
create function internal.set_board_trashed(p_board_id text, p_expected_lifecycle_version integer, p_trashed boolean) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_board boards;
  v_done boolean;
begin
  select * into v_board from boards b where id = p_board_id for update;
  if not found or not internal.may_manage_trash(v_board, v_account) then
    return jsonb_build_object('error', 'board_trash_not_found');
  end if;
  v_done := (v_board.deleted_at is not null) = p_trashed;
  if v_board.lifecycle_version <> p_expected_lifecycle_version + v_done::integer then
    return jsonb_build_object('error', 'board_trash_stale', 'lifecycleVersion', v_board.lifecycle_version);
  end if;
  if not v_done and p_trashed then
    v_board := internal.trash_board(p_board_id, v_account, null);
  elsif not v_done then
    update boards set deleted_at = null, deleted_by = null, purge_after = null, lifecycle_version = lifecycle_version + 1
    where id = p_board_id returning * into v_board;
  end if;
  perform internal.recount_folder(v_board.project_id);
  return jsonb_build_object('boardId', v_board.id, 'projectId', v_board.project_id, 'lifecycleVersion', v_board.lifecycle_version)
    || case when p_trashed
      then jsonb_build_object('deletedAt', v_board.deleted_at, 'purgeAfter', v_board.purge_after, 'alreadyTrashed', v_done)
      else jsonb_build_object('alreadyRestored', v_done) end;
end $$;

-- `p_items` are records with `boardId` and `expectedLifecycleVersion`. Returns skipped projects with the reason.
create function internal.purge_boards(p_items jsonb, p_organization_id text default null) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_item record;
  v_board boards;
  v_reason text;
  v_purged jsonb := '[]';
  v_skipped jsonb := '[]';
begin
  for v_item in select * from jsonb_to_recordset(p_items) as i("boardId" text, "expectedLifecycleVersion" integer) loop
    select b.* into v_board from boards b join projects_v2 w on w.id = b.real_project_id
    where b.id = v_item."boardId" and w.org_id is not distinct from p_organization_id for update of b;
    v_reason := case
      when v_board.id is null or not internal.may_manage_trash(v_board, v_account) then 'not_found'
      when v_board.deleted_at is null then 'not_trashed'
      when v_board.lifecycle_version <> v_item."expectedLifecycleVersion" then 'stale'
    end;
    if v_reason is null then
      delete from boards where id = v_board.id;
      v_purged := v_purged || to_jsonb(v_board.id);
    else
      v_skipped := v_skipped || jsonb_build_object('boardId', v_item."boardId", 'reason', v_reason);
    end if;
  end loop;
  return jsonb_build_object('purgedBoardIds', v_purged, 'skipped', v_skipped);
end $$;

-- The server calls this regularly.
create function internal.purge_expired_boards() returns integer language sql set search_path = public as $$
  with purged as (delete from boards where purge_after <= now() returning 1),
    purged_pages as (delete from pages where deleted_at <= now() - interval '30 days'),
    purged_drawings as (delete from api.drawing_documents where deleted_at <= now() - interval '30 days'),
    purged_office_files as (delete from api.office_files where deleted_at <= now() - interval '30 days'),
    purged_sheets as (delete from api.sheets where deleted_at <= now() - interval '30 days'),
    purged_canvases as (delete from board_canvases where deleted_at <= now() - interval '30 days' returning id, board_id),
    purged_documents as (delete from board_collaboration_documents d using purged_canvases c
      where d.name = format('board:%s:canvas:%s', c.board_id, c.id)),
    forgotten_requests as (delete from api.team_requests where created_at <= now() - interval '30 days')
  select count(*)::integer from purged
$$;
