-- Spreadsheets: everybody who sees a project can read its sheets, and its editors can change them, one window at a
-- time.

-- Returns the size in the same way as the program, which checks it before it sends a snapshot.
create function internal.snapshot_bytes(p_snapshot json) returns integer language sql immutable as $$
  select octet_length(p_snapshot::jsonb::text)
$$;

create function internal.snapshot_refusal(p_snapshot json) returns jsonb language sql immutable as $$
  select case
    when p_snapshot is null or json_typeof(p_snapshot) <> 'object' then internal.refusal('sheet_snapshot_invalid')
    when internal.snapshot_bytes(p_snapshot) > 2 * 1024 * 1024 then
      internal.refusal('sheet_too_large') || jsonb_build_object('bytes', internal.snapshot_bytes(p_snapshot)) end
$$;

create function internal.sheet_answer(p_sheet api.sheets) returns json language sql stable as $$
  select json_build_object('id', p_sheet.id, 'boardId', p_sheet.board_id, 'title', p_sheet.title, 'revision', p_sheet.revision,
    'snapshotBytes', p_sheet.snapshot_bytes, 'updatedAt', p_sheet.updated_at, 'deleted', p_sheet.deleted_at is not null)
$$;

-- Locks and returns the sheet, or the reason why this account can't change it.
create function internal.sheet_for_editing(p_sheet_id text, out refusal text, out sheet api.sheets)
language plpgsql set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
begin
  select s.* into sheet from api.sheets s join boards b on b.id = s.board_id and b.deleted_at is null
  where s.id = p_sheet_id and s.deleted_at is null for update of s;
  refusal := case
    when sheet.id is null or internal.board_role(sheet.board_id, v_account) is null then 'sheet_not_found'
    when not internal.may_edit_board(sheet.board_id, v_account) then 'sheet_edit_forbidden' end;
end $$;

create function rpc_sheet_edit_acquire(p_sheet_id text, p_holder_session_id uuid) returns jsonb
language sql security definer set search_path = public as $$
  select internal.acquire_edit_lease(refusal, p_sheet_id, p_holder_session_id, 'sheet_edit_locked')
  from internal.sheet_for_editing(p_sheet_id)
$$;

create function rpc_sheet_edit_status(p_sheet_id text) returns jsonb
language plpgsql stable security definer set search_path = public as $$
declare
  v_lease api.edit_leases := internal.live_edit_lease(p_sheet_id);
begin
  if not exists (select from api.sheets where id = p_sheet_id and deleted_at is null
    and internal.signed_in_account() in (select internal.board_people(board_id))) then
    return internal.refusal('sheet_not_found');
  end if;
  return internal.edit_lease_answer(v_lease, null) || internal.edit_lease_holder(v_lease);
end $$;

create function rpc_sheet_edit_renew(p_sheet_id text, p_holder_session_id uuid, p_lease_token text) returns jsonb
language sql security definer set search_path = public as $$
  select internal.renew_edit_lease(refusal, p_sheet_id, p_holder_session_id, p_lease_token, 'sheet_edit_lease_lost')
  from internal.sheet_for_editing(p_sheet_id)
$$;

create function rpc_sheet_edit_release(p_sheet_id text, p_holder_session_id uuid, p_lease_token text) returns jsonb
language sql security definer set search_path = public as $$
  select internal.release_edit_lease(p_sheet_id, p_holder_session_id, p_lease_token)
$$;

create trigger forget_edit_lease after delete on api.sheets for each row execute function internal.forget_edit_lease();

create function rpc_sheet_get(p_sheet_id text) returns json
language plpgsql stable security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_sheet api.sheets;
begin
  select * into v_sheet from api.sheets
  where id = p_sheet_id and deleted_at is null and v_account in (select internal.board_people(board_id));
  if not found then
    return internal.refusal('sheet_not_found');
  end if;
  -- Build the result as text, because jsonb would change the order of the keys.
  return json_build_object('success', true, 'sheet',
    (rtrim(internal.sheet_answer(v_sheet)::text, '}') || ', "snapshot": ' || v_sheet.snapshot || '}')::json);
end $$;

create function internal.insert_sheet(p_sheet_id text, p_board_id text, p_title text, p_snapshot json) returns api.sheets
language sql set search_path = public as $$
  insert into api.sheets (id, board_id, title, snapshot, snapshot_bytes)
  values (p_sheet_id, p_board_id, p_title, p_snapshot, internal.snapshot_bytes(p_snapshot)) returning *
$$;

-- A repeated request returns the same result, because the first response may have been lost.
create function rpc_sheet_create_with_lease(p_sheet_id text, p_board_id text, p_title text, p_snapshot json, p_holder_session_id uuid)
returns json language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_sheet api.sheets;
begin
  perform from boards where id = p_board_id and deleted_at is null for share;
  if not found or not internal.may_edit_board(p_board_id, v_account) then
    return internal.refusal('sheet_edit_forbidden');
  elsif internal.snapshot_refusal(p_snapshot) is not null then
    return internal.snapshot_refusal(p_snapshot);
  end if;
  -- All kinds of items share the table of edit leases. A sheet with the id of somebody's page would lock that page.
  if p_sheet_id !~ '^sheet_' then
    return internal.refusal('sheet_already_exists');
  end if;
  select * into v_sheet from api.sheets where id = p_sheet_id;
  if not found then
    v_sheet := internal.insert_sheet(p_sheet_id, p_board_id, p_title, p_snapshot);
  elsif v_sheet.board_id <> p_board_id or v_sheet.revision > 0 or v_sheet.deleted_at is not null
    or v_sheet.snapshot::text <> p_snapshot::text then
    return internal.refusal('sheet_already_exists');
  end if;
  return json_build_object('success', true, 'sheet', internal.sheet_answer(v_sheet),
    'lease', internal.take_edit_lease(p_sheet_id, p_holder_session_id));
end $$;

create function rpc_sheet_mutate_locked(p_sheet_id text, p_holder_session_id uuid, p_lease_token text, p_operation text, p_value json,
  p_expected_revision integer) returns json language plpgsql security definer set search_path = public as $$
declare
  v_found record := internal.sheet_for_editing(p_sheet_id);
  v_sheet api.sheets := v_found.sheet;
begin
  if v_found.refusal is not null then
    return internal.refusal(v_found.refusal);
  elsif not internal.holds_edit_lease(p_sheet_id, p_holder_session_id, p_lease_token) then
    return internal.refusal('sheet_edit_lease_lost');
  end if;
  case p_operation
    when 'title' then v_sheet.title := p_value #>> '{}';
    when 'snapshot' then
      if v_sheet.revision is distinct from p_expected_revision then
        return internal.refusal('sheet_revision_conflict') || jsonb_build_object('revision', v_sheet.revision);
      elsif internal.snapshot_refusal(p_value) is not null then
        return internal.snapshot_refusal(p_value);
      end if;
      v_sheet.snapshot := p_value;
      v_sheet.snapshot_bytes := internal.snapshot_bytes(p_value);
      v_sheet.revision := v_sheet.revision + 1;
    when 'soft_delete' then
      v_sheet.deleted_at := now();
      delete from api.edit_leases where item_id = p_sheet_id;
    else return internal.refusal('sheet_operation_invalid');
  end case;
  update api.sheets set title = v_sheet.title, snapshot = v_sheet.snapshot, snapshot_bytes = v_sheet.snapshot_bytes,
    revision = v_sheet.revision, deleted_at = v_sheet.deleted_at, updated_at = clock_timestamp()
  where id = p_sheet_id returning * into v_sheet;
  return json_build_object('success', true, 'sheet', internal.sheet_answer(v_sheet));
end $$;

create function rpc_sheet_list(p_board_ids text[], p_before_updated_at timestamptz, p_before_id text, p_limit integer) returns jsonb
language sql stable security definer set search_path = public as $$
  with listed as (
    select s as sheet, row_number() over (order by s.updated_at desc, s.id desc) as place
    from api.sheets s join internal.readable_boards(p_board_ids, 'auth_required') b on b.id = s.board_id
    where s.deleted_at is null and (p_before_updated_at is null or (s.updated_at, s.id) < (p_before_updated_at, p_before_id))
    order by s.updated_at desc, s.id desc limit greatest(p_limit, 1) + 1
  )
  select jsonb_build_object('success', true, 'more', count(*) > greatest(p_limit, 1), 'sheets', coalesce(
    jsonb_agg(internal.sheet_answer(sheet)::jsonb order by place) filter (where place <= greatest(p_limit, 1)), '[]'))
  from listed
$$;

create function rpc_sheet_states(p_sheet_ids text[]) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object('success', true, 'states',
    coalesce(jsonb_agg(jsonb_build_object('id', id, 'deleted', deleted_at is not null)), '[]'))
  from api.sheets where id = any(p_sheet_ids) and internal.signed_in_account() in (select internal.board_people(board_id))
$$;

create function rpc_sheet_pending_placements_v2(p_board_id text, p_session_id uuid) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_sheets jsonb;
begin
  if not internal.may_use_waiting_items(p_board_id) then
    return internal.refusal('board_not_found');
  end if;
  with listed as (
    update api.waiting_sheets w set claimed_by = p_session_id, claimed_until = now() + interval '10 minutes'
    from api.sheets s, boards b
    where s.id = w.sheet_id and s.board_id = p_board_id and s.deleted_at is null and b.id = p_board_id
      -- In a private project, every program of the owner may place the card, because all of them save the same content.
      -- On a shared board, there would be two cards.
      and (internal.sharing_mode(p_board_id) = 'private' or w.claimed_by = p_session_id or coalesce(w.claimed_until < now(), true))
      and (b.user_id is not null or w.made_for = v_account)
    returning s.id, s.title, s.created_at
  )
  select coalesce(jsonb_agg(jsonb_build_object('id', id, 'title', title) order by created_at), '[]') into v_sheets from listed;
  return jsonb_build_object('success', true, 'sheets', v_sheets);
end $$;

create function rpc_sheet_mark_placed(p_board_id text, p_sheet_ids text[], p_card_removed boolean) returns jsonb
language sql security definer set search_path = public as $$
  with placed as (
    delete from api.waiting_sheets w using api.sheets s
    where s.id = w.sheet_id and s.id = any(p_sheet_ids) and s.board_id = p_board_id
      and internal.may_edit_board(p_board_id, internal.signed_in_account())
    returning 1
  )
  select jsonb_build_object('success', true, 'placed', count(*)) from placed
$$;

create function internal.new_sheet_id() returns text language sql volatile as $$
  select 'sheet_' || gen_random_uuid()
$$;

create function internal.copy_sheet(p_sheet_id text, p_target_board_id text, p_title text, p_new_id text) returns jsonb
language plpgsql set search_path = public as $$
declare
  v_found record := internal.sheet_for_editing(p_sheet_id);
  v_source api.sheets := v_found.sheet;
  v_target boards := internal.board_for_copy(v_source.board_id, p_target_board_id);
  v_sheet api.sheets;
begin
  if v_found.refusal is not null or v_target.id is null then
    return internal.refusal(coalesce(v_found.refusal, 'sheet_edit_forbidden'));
  end if;
  select * into v_sheet from api.sheets where id = p_new_id;
  if not found then
    v_sheet := internal.insert_sheet(p_new_id, v_target.id, left(coalesce(p_title, v_source.title), 200), v_source.snapshot);
  end if;
  return internal.copied_item(v_sheet.id, v_target, v_sheet.title);
end $$;

create function internal.restore_sheet(p_sheet_id text) returns boolean language plpgsql set search_path = public as $$
begin
  update api.sheets set deleted_at = null, updated_at = clock_timestamp()
  where id = p_sheet_id and internal.is_restorable(board_id, deleted_at);
  return found;
end $$;

-- Stores sheets that AI programs create for an account.
create function internal.leave_sheet(p_account uuid, p_board_id text, p_title text, p_snapshot json) returns jsonb
language plpgsql set search_path = public as $$
declare
  v_sheet api.sheets;
begin
  if not exists (select from boards where id = p_board_id and deleted_at is null) or not internal.may_edit_board(p_board_id, p_account) then
    return internal.refusal('board_not_found');
  elsif internal.snapshot_refusal(p_snapshot) is not null then
    return internal.snapshot_refusal(p_snapshot);
  end if;
  v_sheet := internal.insert_sheet(internal.new_sheet_id(), p_board_id, p_title, p_snapshot);
  insert into api.waiting_sheets (sheet_id, made_for) values (v_sheet.id, p_account);
  return jsonb_build_object('success', true, 'id', v_sheet.id);
end $$;
