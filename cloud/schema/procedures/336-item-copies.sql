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

-- Returns when the account was invited to the project, or "-infinity" for its owner and members of its team.
create function internal.guest_since(p_board_id text, p_account uuid) returns timestamptz
language sql stable security definer set search_path = public as $$
  select coalesce(max(joined_at), '-infinity') from (
    select accepted_at as joined_at from board_memberships where board_id = p_board_id and member_user_id = p_account
    union all
    select created_at from board_external_editors where board_id = p_board_id and user_id = p_account) as guest
$$;

-- Items can be restored for 30 days by people who may edit the project. Guests must not see what was deleted before they
-- were invited.
create function internal.is_restorable(p_board_id text, p_deleted_at timestamptz) returns boolean
language sql stable set search_path = public as $$
  select p_deleted_at > now() - interval '30 days' and internal.may_edit_board(p_board_id, internal.signed_in_account())
    and exists (select from boards where id = p_board_id and deleted_at is null)
    and p_deleted_at >= internal.guest_since(p_board_id, auth.uid())
$$;
