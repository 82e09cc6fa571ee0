-- Block pages: everybody who sees a project can read its pages, and its editors can change them, one window at a time.
-- That window holds a lease, which expires if it is not renewed.

grant select, update (sort_order) on pages to authenticated;
create policy pages_of_readable_boards on pages for select to authenticated
  using (pages.deleted_at is null and exists (select from boards where id = board_id and deleted_at is null));
create policy order_of_editable_boards on pages for update to authenticated
  using (internal.may_edit_board(board_id, (select auth.uid())));

grant select, insert, update on account_business_profiles to authenticated;
create policy own_business_profile on account_business_profiles to authenticated using (user_id = (select auth.uid()));

-- Locks and returns the page, or the reason why this account can't change it.
create function internal.page_for_editing(p_page_id text, out refusal text, out page pages)
language plpgsql set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
begin
  select p.* into page from pages p join boards b on b.id = p.board_id and b.deleted_at is null
  where p.id = p_page_id and p.deleted_at is null for update of p;
  refusal := case
    when page.id is null or internal.board_role(page.board_id, v_account) is null then 'page_not_found'
    when not internal.may_edit_board(page.board_id, v_account) then 'page_edit_forbidden' end;
end $$;

create function rpc_page_edit_acquire(p_page_id text, p_holder_session_id uuid) returns jsonb
language sql security definer set search_path = public as $$
  select internal.acquire_edit_lease(refusal, p_page_id, p_holder_session_id, 'page_edit_locked')
  from internal.page_for_editing(p_page_id)
$$;

create function rpc_page_edit_status(p_page_id text) returns jsonb
language plpgsql stable security definer set search_path = public as $$
declare
  v_lease api.edit_leases := internal.live_edit_lease(p_page_id);
begin
  if not exists (select from pages where id = p_page_id and deleted_at is null
    and internal.signed_in_account() in (select internal.board_people(board_id))) then
    return internal.refusal('page_not_found');
  end if;
  return internal.edit_lease_answer(v_lease, null) || internal.edit_lease_holder(v_lease);
end $$;

create function rpc_page_edit_renew(p_page_id text, p_holder_session_id uuid, p_lease_token text) returns jsonb
language sql security definer set search_path = public as $$
  select internal.renew_edit_lease(refusal, p_page_id, p_holder_session_id, p_lease_token, 'page_edit_lease_lost')
  from internal.page_for_editing(p_page_id)
$$;

create function rpc_page_edit_release(p_page_id text, p_holder_session_id uuid, p_lease_token text) returns jsonb
language sql security definer set search_path = public as $$
  select internal.release_edit_lease(p_page_id, p_holder_session_id, p_lease_token)
$$;

-- Stores which pictures a page shows, so that everybody who sees the project can load them. New pictures are read from
-- the storage of the account that saves the page.
create function internal.note_page_pictures(p_page pages) returns void language sql set search_path = public as $$
  select internal.put_pictures_of_content(p_page.board_id, auth.uid(), array(
    select internal.pictures_on_page(p_page.content)
    except select asset_id from api.asset_references where ref_type = 'page_image' and starts_with(ref_id, 'page:' || p_page.id || ':')));
  select internal.note_ids_of_others(p_page.board_id, auth.uid(), p_page.content);
  delete from api.asset_references where ref_type = 'page_image' and starts_with(ref_id, 'page:' || p_page.id || ':');
  insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id, uses)
  select 'page_image', format('page:%s:image:%s', p_page.id, found[1]), found[1], p_page.user_id, p_page.board_id, count(*)
  from regexp_matches(p_page.content::text, '"tarvexbrd-asset:([A-Za-z0-9._-]{1,128})"', 'g') as found
  where p_page.deleted_at is null group by found[1];
$$;

create function internal.forget_page_pictures() returns trigger language plpgsql security definer set search_path = public as $$
begin
  delete from api.asset_references where ref_type = 'page_image' and starts_with(ref_id, 'page:' || old.id || ':');
  return null;
end $$;
create trigger forget_pictures after delete on pages for each row execute function internal.forget_page_pictures();
create trigger forget_edit_lease after delete on pages for each row execute function internal.forget_edit_lease();

-- Clients can write any number. After the largest one, nobody could create pages in the project.
create function internal.next_page_place(p_board_id text) returns integer language sql stable set search_path = public as $$
  select least(coalesce(max(sort_order), -1), 2147483646) + 1 from pages where board_id = p_board_id and deleted_at is null
$$;

-- A repeated request returns the same result, because the first response may have been lost.
create function rpc_page_create_with_lease(p_page_id text, p_board_id text, p_title text, p_content json, p_holder_session_id uuid)
returns json language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_board boards;
  v_page pages;
begin
  select * into v_board from boards where id = p_board_id and deleted_at is null for share;
  if not found or not internal.may_edit_board(p_board_id, v_account) then
    return internal.refusal('page_edit_forbidden');
  end if;
  select * into v_page from pages where id = p_page_id;
  if not found then
    insert into pages (id, board_id, user_id, title, content, sort_order)
    values (p_page_id, p_board_id, v_board.user_id, p_title, p_content, internal.next_page_place(p_board_id)) returning * into v_page;
    perform internal.note_page_pictures(v_page);
  elsif v_page.board_id <> p_board_id or v_page.revision > 0 or v_page.deleted_at is not null
    or v_page.content::text <> p_content::text then
    return internal.refusal('page_already_exists');
  end if;
  return json_build_object('success', true, 'page', v_page, 'lease', internal.take_edit_lease(p_page_id, p_holder_session_id));
end $$;

create function rpc_page_mutate_locked(p_page_id text, p_holder_session_id uuid, p_lease_token text, p_operation text, p_value json,
  p_expected_revision integer) returns json language plpgsql security definer set search_path = public as $$
declare
  v_found record := internal.page_for_editing(p_page_id);
  v_page pages := v_found.page;
begin
  if v_found.refusal is not null then
    return internal.refusal(v_found.refusal);
  elsif not internal.holds_edit_lease(p_page_id, p_holder_session_id, p_lease_token) then
    return internal.refusal('page_edit_lease_lost');
  elsif p_operation = 'content' and v_page.revision is distinct from p_expected_revision then
    return internal.refusal('page_revision_conflict');
  end if;
  case p_operation
    when 'title' then v_page.title := p_value #>> '{}';
    when 'icon' then v_page.icon := p_value #>> '{}';
    when 'content' then
      v_page.content := p_value;
      v_page.revision := v_page.revision + 1;
    when 'soft_delete' then v_page.deleted_at := now();
    else return internal.refusal('page_operation_invalid');
  end case;
  update pages set title = v_page.title, icon = v_page.icon, content = v_page.content, revision = v_page.revision,
    deleted_at = v_page.deleted_at, updated_at = clock_timestamp()
  where id = p_page_id returning * into v_page;
  if p_operation in ('content', 'soft_delete') then
    perform internal.note_page_pictures(v_page);
  end if;
  if p_operation = 'soft_delete' then
    delete from api.edit_leases where item_id = p_page_id;
  end if;
  return json_build_object('success', true, 'page', v_page);
end $$;

create function internal.insert_page_copy(p_new_id text, p_source pages, p_target boards, p_title text) returns void
language plpgsql set search_path = public as $$
declare
  v_page pages;
begin
  perform internal.bring_pictures(array(select internal.pictures_on_page(p_source.content)), p_source.board_id, p_target);
  perform internal.keep_pictures_of_copy(array(select internal.asset_ids_within(p_source.content)), p_source.board_id, p_target.id);
  insert into pages (id, board_id, user_id, title, icon, content, sort_order)
  values (p_new_id, p_target.id, p_target.user_id, p_title, p_source.icon, p_source.content, internal.next_page_place(p_target.id))
  returning * into v_page;
  perform internal.note_page_pictures(v_page);
end $$;

create function internal.copy_page(p_page_id text, p_target_board_id text, p_title text, p_new_id text) returns jsonb
language plpgsql set search_path = public as $$
declare
  v_found record := internal.page_for_editing(p_page_id);
  v_source pages := v_found.page;
  v_target boards := internal.board_for_copy(v_source.board_id, p_target_board_id);
begin
  if v_found.refusal is not null or v_target.id is null then
    return internal.refusal(coalesce(v_found.refusal, 'page_edit_forbidden'));
  elsif exists (select from pages where id = p_new_id) then
    return internal.copied_item(p_new_id, v_target, coalesce(p_title, v_source.title));
  end if;
  -- Otherwise, links in the copy would open and change the office files of the other project.
  v_source.content := internal.readdressed(v_source.content,
    internal.copy_documents(internal.office_files_linked_in(array[p_page_id]), v_target, p_new_id));
  perform internal.insert_page_copy(p_new_id, v_source, v_target, coalesce(p_title, v_source.title));
  return internal.copied_item(p_new_id, v_target, coalesce(p_title, v_source.title));
end $$;

create function internal.restore_page(p_page_id text) returns boolean language plpgsql set search_path = public as $$
declare
  v_page pages;
begin
  update pages set deleted_at = null, sort_order = internal.next_page_place(board_id), updated_at = clock_timestamp()
  where id = p_page_id and internal.is_restorable(board_id, deleted_at) returning * into v_page;
  if found then
    perform internal.note_page_pictures(v_page);
  end if;
  return v_page.id is not null;
end $$;

create function rpc_note_card_pending_placements(p_board_id text, p_session_id uuid) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_notes jsonb;
begin
  if not internal.may_use_waiting_items(p_board_id) then
    return internal.refusal('board_not_found');
  end if;
  with listed as (
    update api.waiting_notes w set claimed_by = p_session_id, claimed_until = now() + interval '10 minutes'
    from pages p
    where p.id = w.page_id and p.board_id = p_board_id and p.deleted_at is null
      -- In a private project, every program of the owner may place the card, because all of them save the same content.
      -- On a shared board, there would be two cards.
      and (internal.sharing_mode(p_board_id) = 'private' or w.claimed_by = p_session_id or coalesce(w.claimed_until < now(), true))
    returning p.id, p.title, p.created_at
  )
  select coalesce(jsonb_agg(jsonb_build_object('id', id, 'title', title) order by created_at), '[]') into v_notes from listed;
  return jsonb_build_object('success', true, 'notes', v_notes);
end $$;

create function rpc_note_card_mark_placed(p_board_id text, p_page_ids text[], p_card_removed boolean) returns jsonb
language sql security definer set search_path = public as $$
  with placed as (
    delete from api.waiting_notes w using pages p
    where p.id = w.page_id and p.id = any(p_page_ids) and p.board_id = p_board_id
      and internal.may_edit_board(p_board_id, internal.signed_in_account())
    returning 1
  )
  select jsonb_build_object('success', true, 'placed', count(*)) from placed
$$;

create function rpc_mobile_photo_pending_placements(p_board_id text, p_canvas_id text, p_session_id uuid) returns jsonb
language sql security definer set search_path = public as $$
  with listed as (
    update api.waiting_photos set claimed_by = p_session_id, claimed_until = now() + interval '10 minutes'
    where board_id = p_board_id and canvas_id = p_canvas_id and internal.may_use_waiting_items(p_board_id)
      and (claimed_by = p_session_id or coalesce(claimed_until < now(), true))
    returning *
  )
  select jsonb_build_object('success', true, 'photos', coalesce(jsonb_agg(jsonb_build_object(
    'id', id, 'assetId', asset_id, 'mimeType', mime_type, 'width', width, 'height', height, 'fileName', file_name,
    'photoDate', photo_date) order by photo_date, id), '[]'))
  from listed
$$;

create function rpc_mobile_photo_mark_placed(p_board_id text, p_ids uuid[], p_card_removed boolean) returns jsonb
language sql security definer set search_path = public as $$
  with placed as (
    delete from api.waiting_photos where board_id = p_board_id and id = any(p_ids)
      and internal.may_edit_board(p_board_id, internal.signed_in_account())
    returning 1
  )
  select jsonb_build_object('success', true, 'placed', count(*)) from placed
$$;

-- Stores notes that AI programs write for an account.
create function internal.leave_note(p_account uuid, p_board_id text, p_title text, p_content json) returns jsonb
language plpgsql set search_path = public as $$
declare
  v_id text := 'page_' || gen_random_uuid();
begin
  if not exists (select from boards where id = p_board_id and deleted_at is null) or not internal.may_edit_board(p_board_id, p_account) then
    return internal.refusal('board_not_found');
  end if;
  insert into pages (id, board_id, user_id, title, content, sort_order)
  select v_id, id, user_id, p_title, p_content, internal.next_page_place(id) from boards where id = p_board_id;
  insert into api.waiting_notes (page_id) values (v_id);
  perform internal.note_ids_of_others(p_board_id, p_account, p_content);
  return jsonb_build_object('success', true, 'id', v_id);
end $$;

-- Stores photos that a phone has uploaded to the account. Repeated requests store a photo only once.
create function internal.leave_photo(p_account uuid, p_board_id text, p_canvas_id text, p_photo jsonb) returns jsonb
language plpgsql set search_path = public as $$
declare
  v_asset_id text := p_photo ->> 'assetId';
begin
  if not exists (select from boards where id = p_board_id and deleted_at is null) or not internal.may_edit_board(p_board_id, p_account) then
    return internal.refusal('board_not_found');
  elsif not exists (select from board_canvases where id = p_canvas_id and board_id = p_board_id and deleted_at is null) then
    return internal.refusal('board_canvas_not_found');
  elsif not exists (select from api.asset_objects where owner_user_id = p_account and asset_id = v_asset_id) then
    return internal.refusal('asset_not_found');
  end if;
  insert into api.waiting_photos (id, board_id, canvas_id, asset_id, mime_type, width, height, file_name, photo_date)
  values ((p_photo ->> 'id')::uuid, p_board_id, p_canvas_id, v_asset_id, p_photo ->> 'mimeType', (p_photo ->> 'width')::integer,
    (p_photo ->> 'height')::integer, p_photo ->> 'fileName', p_photo ->> 'photoDate')
  on conflict (id) do nothing;
  perform internal.put_pictures_on_board(p_board_id, p_account, array[v_asset_id]);
  return jsonb_build_object('success', true, 'id', p_photo ->> 'id');
end $$;
