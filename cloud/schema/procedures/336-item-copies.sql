-- Common procedures for copying, deleting and restoring board items (pages, slides and sheets).

create function internal.owning_organization(p_board_id text) returns text language sql stable set search_path = public as $$
  select w.org_id from boards b join projects_v2 w on w.id = b.real_project_id where b.id = p_board_id
$$;

-- Returns the given pictures that the project can show: those already on it, those of the account, or those of the
-- project's team.
create function internal.pictures_within_reach(p_asset_ids text[], p_board_id text) returns setof text
language sql stable set search_path = public as $$
  select asset_id from api.asset_objects where asset_id = any(p_asset_ids) and case
    when internal.owning_organization(p_board_id) is null then owner_user_id = auth.uid()
    else owner_organization_id = internal.owning_organization(p_board_id) end
  union
  select asset_id from internal.objects_on_board(p_board_id)
  where asset_id = any(p_asset_ids) and internal.owning_organization(p_board_id) is null
$$;

-- Returns the target project for a copy, or null fields if this account may not copy there. Items can be copied within
-- a project, or to another project of the same person or team.
create function internal.board_for_copy(p_from_board_id text, p_to_board_id text) returns boards
language plpgsql set search_path = public as $$
declare
  v_source boards;
  v_target boards;
begin
  select * into v_source from boards where id = p_from_board_id;
  select * into v_target from boards where id = p_to_board_id and deleted_at is null for share;
  if internal.may_edit_board(v_target.id, internal.signed_in_account()) and (v_target.id = v_source.id
    or v_target.user_id = v_source.user_id
    or internal.owning_organization(v_target.id) = internal.owning_organization(v_source.id)) then
    return v_target;
  end if;
  return null;
end $$;

create function internal.copied_item(p_id text, p_board boards, p_title text) returns jsonb language sql immutable as $$
  select jsonb_build_object('success', true, 'id', p_id, 'boardId', p_board.id, 'title', p_title, 'teamBoard', p_board.user_id is null)
$$;

-- Returns whether the account had access to the project at this time. Guests must not see what was deleted before they
-- were invited. Owners and members of the team see everything.
create function internal.had_access(p_board_id text, p_account uuid, p_time timestamptz) returns boolean
language sql stable security definer set search_path = public as $$
  select coalesce(max(joined_at), '-infinity') <= p_time or exists (select from api.earlier_access
    where board_id = p_board_id and user_id = p_account and p_time between joined_at and left_at)
  from (
    select accepted_at as joined_at from board_memberships where board_id = p_board_id and member_user_id = p_account
    union all
    select created_at from board_external_editors where board_id = p_board_id and user_id = p_account) as guest
$$;

create function internal.note_earlier_access() returns trigger language plpgsql security definer set search_path = public as $$
declare
  v_old jsonb := to_jsonb(old);
begin
  insert into api.earlier_access (board_id, user_id, joined_at)
  select b.id, u.id, coalesce(v_old ->> 'accepted_at', v_old ->> 'created_at')::timestamptz
  -- Neither exists while the project or the account is deleted.
  from boards b, auth.users u where b.id = old.board_id and u.id = coalesce(v_old ->> 'member_user_id', v_old ->> 'user_id')::uuid;
  return null;
end $$;
create trigger note_earlier_access after update on board_memberships for each row
  when (old.status = 'active' and (new.status <> 'active' or new.accepted_at <> old.accepted_at))
  execute function internal.note_earlier_access();
create trigger note_earlier_access after delete on board_external_editors for each row
  execute function internal.note_earlier_access();

-- A former member of a team may be invited to one of its projects later.
create function internal.note_earlier_team_access() returns trigger language plpgsql security definer set search_path = public as $$
begin
  insert into api.earlier_access (board_id, user_id, joined_at)
  select b.id, u.id, old.joined_at from boards b join projects_v2 w on w.id = b.real_project_id, auth.users u
  where w.org_id = old.organization_id and u.id = old.user_id;
  return null;
end $$;
create trigger note_earlier_team_access after delete on organization_members for each row
  execute function internal.note_earlier_team_access();

-- Items can be restored for 30 days by people who may edit the project.
create function internal.is_restorable(p_board_id text, p_deleted_at timestamptz) returns boolean
language sql stable set search_path = public as $$
  select p_deleted_at > now() - interval '30 days' and internal.may_edit_board(p_board_id, internal.signed_in_account())
    and exists (select from boards where id = p_board_id and deleted_at is null)
    and internal.had_access(p_board_id, auth.uid(), p_deleted_at)
$$;
