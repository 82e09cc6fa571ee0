-- Copying, deleting and restoring board items of all kinds.

create function rpc_board_item_copy(p_kind text, p_item_id text, p_target_board_id text, p_title text, p_key text default null)
returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_new_id text := internal.new_id_of_copy(p_kind, p_item_id, p_key);
begin
  return case p_kind
    when 'page' then internal.copy_page(p_item_id, p_target_board_id, p_title, v_new_id)
    when 'sheet' then internal.copy_sheet(p_item_id, p_target_board_id, p_title, v_new_id)
    when 'slides' then internal.copy_drawing(p_item_id, p_target_board_id, p_title, v_new_id)
    else internal.refusal('item_copy_input_invalid') end;
end $$;

-- Returns whether the account may edit the item and it is not in the trash. Somebody else may have restored it at the same
-- time, or the first response to this account was lost.
create function internal.is_live_item(p_kind text, p_item_id text) returns boolean language sql volatile as $$
  select exists (select from internal.documents() d join public.boards b on b.id = d.board_id and b.deleted_at is null
    where d.id = p_item_id and d.kind = p_kind and d.deleted_at is null
      and internal.may_edit_board(b.id, internal.signed_in_account()))
$$;

create function rpc_board_item_restore(p_kind text, p_item_id text) returns jsonb
language sql security definer set search_path = public as $$
  select case when case p_kind
    when 'page' then internal.restore_page(p_item_id)
    when 'sheet' then internal.restore_sheet(p_item_id)
    when 'slides' then internal.restore_drawing(p_item_id) end or internal.is_live_item(p_kind, p_item_id)
  then '{"success": true}' else internal.refusal('item_not_in_trash') end
$$;

create function rpc_board_item_trash_list(p_board_ids text[]) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object('success', true, 'items', coalesce(jsonb_agg(jsonb_build_object(
    'kind', i.kind, 'id', i.id, 'boardId', i.board_id, 'title', i.title, 'deletedAt', i.deleted_at,
    'restoreUntil', i.deleted_at + interval '30 days', 'teamBoard', b.user_id is null) order by i.deleted_at desc), '[]'))
  from boards b join (
    select 'page' as kind, id, board_id, title, deleted_at from pages
    union all
    select 'sheet', id, board_id, title, deleted_at from api.sheets
    union all
    select 'slides', id, board_id, title, deleted_at from api.drawing_documents
  ) as i on i.board_id = b.id
  where b.id = any(p_board_ids) and internal.is_restorable(b.id, i.deleted_at)
$$;

-- Returns the items of cards whose item was deleted. Existing items, items of other projects and items that were not
-- uploaded yet are omitted.
create function rpc_board_card_targets_deleted(p_board_id text, p_sheet_ids text[], p_office_file_ids text[], p_page_ids text[],
  p_slide_ids text[]) returns jsonb
language sql stable security definer set search_path = public as $$
  select case when internal.signed_in_account() not in (select internal.board_people(p_board_id)) then internal.refusal('board_not_found')
  else jsonb_build_object('success', true,
    'sheets', array(select id from api.sheets where id = any(p_sheet_ids) and board_id = p_board_id and deleted_at is not null),
    -- Office files that users have deleted have no row.
    'officeFiles', array(select id from unnest(p_office_file_ids) as id where id not in (select id from api.office_files where deleted_at is null)),
    'pages', array(select id from pages where id = any(p_page_ids) and board_id = p_board_id and deleted_at is not null),
    'slides', array(select id from api.drawing_documents where id = any(p_slide_ids) and board_id = p_board_id and deleted_at is not null))
  end
$$;
