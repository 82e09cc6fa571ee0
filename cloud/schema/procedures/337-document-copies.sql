-- Copies documents to other projects: pages, sheets, slides, office files and files of the library. Everything that
-- copies cards uses `copy_documents`: a copied project or board (canvas), a project that keeps one version after a
-- conflict, and pasted cards. Within a project, copied cards show the same document.

-- Returns whether a document is copied together with a card of the source. Older versions pasted cards that show the
-- documents of another project. Such documents are not copied if somebody else may have added the card, because knowing
-- the id of a private document would be enough to get a copy. The source is null for programs that don't send it.
create function internal.goes_with_card(p_document_board_id text, p_source_board_id text) returns boolean
language sql stable set search_path = public as $$
  select coalesce(p_document_board_id = p_source_board_id, true) or (not internal.has_had_guests(p_source_board_id)
    and not exists (select from api.boards_with_closed_cards where board_id = p_source_board_id)
    and coalesce(source = internal.owning_organization(p_document_board_id), source is null))
  from internal.owning_organization(p_source_board_id) as source
$$;

-- Call it for all documents of copied cards. Cards keep the ids of documents that were not copied with them. Without this,
-- a second copy, from the target to another project, would copy these documents.
create function internal.note_closed_cards(p_document_ids text[], p_source_board_id text, p_target_board_id text) returns void
language sql set search_path = public as $$
  insert into api.boards_with_closed_cards (board_id)
  select p_target_board_id where exists (select from internal.documents() d
    where d.id = any(p_document_ids) and d.board_id <> p_target_board_id and not internal.goes_with_card(d.board_id, p_source_board_id))
  on conflict do nothing
$$;

-- `p_with_trash` also allows deleted documents, and those of a deleted project.
create function internal.may_copy_document(p_board_id text, p_deleted_at timestamptz, p_with_trash boolean) returns boolean
language sql stable set search_path = public as $$
  select internal.may_copy_from(p_board_id) and case
    when not p_with_trash then p_deleted_at is null and deleted_at is null
    when deleted_at is null then p_deleted_at is null or internal.is_restorable(p_board_id, p_deleted_at)
    else coalesce(p_deleted_at > now() - interval '30 days', true) end
  from boards where id = p_board_id
$$;

-- Copies the documents that the account can read, with their pictures and the office files that their pages link to.
-- Returns the new ids by old id. A repeated request with the same key makes no second copy. `p_with_trash` is true for pasted
-- cards, whose documents may have been deleted since they were copied.
create function internal.copy_documents(p_ids text[], p_target boards, p_key text, p_with_trash boolean default false) returns jsonb
language plpgsql set search_path = public as $$
declare
  v_document record;
  v_new_id text;
  v_new_ids jsonb := '{}';
begin
  for v_document in
    select d.* from internal.documents() d
    where d.id = any(p_ids || internal.office_files_linked_in(p_ids)) and d.board_id <> p_target.id
      and internal.may_copy_document(d.board_id, d.deleted_at, p_with_trash)
    -- Office files come before the pages that link to them.
    order by d.kind, d.place, d.id
  loop
    v_new_id := internal.id_of_copy(v_document.kind, p_key || v_document.id);
    if not exists (select from internal.documents() where id = v_new_id) then
      perform internal.copy_document(v_document.kind, v_document.id, v_new_id, p_target, v_new_ids);
    end if;
    v_new_ids := v_new_ids || jsonb_build_object(v_document.id, v_new_id);
  end loop;
  return v_new_ids;
end $$;

create function internal.copy_document(p_kind text, p_id text, p_new_id text, p_target boards, p_new_ids jsonb) returns void
language plpgsql set search_path = public as $$
declare
  v_page pages;
  v_sheet api.sheets;
  v_drawing api.drawing_documents;
  v_office_file api.office_files;
begin
  case p_kind
    when 'page' then
      select * into v_page from pages where id = p_id;
      v_page.content := internal.readdressed(v_page.content, p_new_ids);
      perform internal.insert_page_copy(p_new_id, v_page, p_target, v_page.title);
    when 'sheet' then
      select * into v_sheet from api.sheets where id = p_id;
      perform internal.insert_sheet(p_new_id, p_target.id, v_sheet.title, v_sheet.snapshot);
    when 'slides' then
      select * into v_drawing from api.drawing_documents where id = p_id;
      perform internal.insert_drawing_copy(p_new_id, v_drawing, p_target, v_drawing.title);
    when 'office' then
      select * into v_office_file from api.office_files where id = p_id;
      perform internal.insert_office_copy(p_new_id, v_office_file, p_target.id, v_office_file.title);
    when 'file' then
      perform internal.insert_library_copy(p_new_id::uuid, p_id::uuid, p_target);
  end case;
end $$;

-- Each kind has its own format of ids.
create function internal.id_of_copy(p_kind text, p_key text) returns text language sql immutable as $$
  select case p_kind
    when 'page' then 'page_' || internal.uuid_of(p_key)
    when 'sheet' then 'sheet_' || internal.uuid_of(p_key)
    when 'slides' then 'drawing_' || md5(p_key)
    when 'office' then 'office_' || left(md5(p_key), 24)
    when 'file' then internal.uuid_of(p_key)::text end
$$;

-- Returns the id for a single copy that a user makes. If the answer to a request was lost, the program repeats it with the
-- same key. The repeated request waits for the first one and gets its id, unless the original was edited or the first copy
-- was deleted since. The key is null for programs that don't send one.
create function internal.new_id_of_copy(p_kind text, p_source_id text, p_key text) returns text
language plpgsql set search_path = public as $$
declare
  v_id text := internal.id_of_copy(p_kind, internal.signed_in_account() || p_key || p_source_id
    || (select updated_at from internal.documents() where id = p_source_id));
begin
  perform pg_advisory_xact_lock(hashtextextended(v_id, 0));
  if v_id is null or exists (select from internal.documents() where id = v_id and deleted_at is not null) then
    return internal.id_of_copy(p_kind, gen_random_uuid()::text);
  end if;
  return v_id;
end $$;

create function internal.office_files_linked_in(p_page_ids text[]) returns text[] language sql stable set search_path = public as $$
  select coalesce(array_agg(f.id), '{}') from pages p join api.office_files f on f.board_id = p.board_id
  where p.id = any(p_page_ids) and position(to_json(f.id)::text in p.content::text) > 0
$$;

-- Makes the pictures of a document readable on another project. Its people may not see the storage that contains them, so
-- the account, or the team of the project, gets copies. Only pictures that the account can see are copied. Otherwise,
-- knowing the id of a picture would be enough to read it.
create function internal.bring_pictures(p_asset_ids text[], p_from_board_id text, p_target boards) returns void
language plpgsql set search_path = public as $$
declare
  v_organization_id text := case when p_target.user_id is null then internal.owning_organization(p_target.id) end;
  v_heir uuid := case when p_target.user_id is not null then auth.uid() end;
  v_picture api.asset_objects;
begin
  perform internal.keep_pictures_of_copy(p_asset_ids, p_from_board_id, p_target.id);
  p_asset_ids := array(select unnest(p_asset_ids) except select internal.closed_pictures(p_from_board_id, p_asset_ids));
  for v_picture in
    select distinct on (asset_id) * from (
      select * from api.asset_objects where owner_user_id = auth.uid() and asset_id = any(p_asset_ids)
      union all select * from internal.objects_on_board(p_from_board_id) where asset_id = any(p_asset_ids)
      union all select object.* from unnest(p_asset_ids) as id, internal.team_object(p_from_board_id, auth.uid(), id) as object
    ) as found
    order by asset_id, owner_user_id = auth.uid() desc nulls last
  loop
    perform internal.store_picture_for(v_picture, v_heir, v_organization_id);
    perform internal.put_pictures_on_board(p_target.id, v_heir, array[v_picture.asset_id]);
    insert into api.team_board_assets (board_id, asset_id)
    select p_target.id, v_picture.asset_id where v_organization_id is not null on conflict do nothing;
  end loop;
end $$;

-- Stores a picture for another account or team. Both files have the same bytes.
create function internal.store_picture_for(p_picture api.asset_objects, p_heir uuid, p_organization_id text) returns void
language plpgsql set search_path = public as $$
declare
  v_key text := case when p_heir is null then format('organizations/%s/%s.%s', p_organization_id, p_picture.asset_id, p_picture.file_ext)
    -- Documents have keys of another form, which the copy keeps.
    when p_picture.owner_user_id is not null then replace(p_picture.object_key, p_picture.owner_user_id::text, p_heir::text)
    else format('users/%s/assets/%s.%s', p_heir, p_picture.asset_id, p_picture.file_ext) end;
begin
  insert into api.asset_objects (asset_id, owner_user_id, owner_organization_id, object_key, file_ext, mime_type, size_bytes)
  values (p_picture.asset_id, p_heir, p_organization_id, v_key, p_picture.file_ext, p_picture.mime_type, p_picture.size_bytes)
  on conflict do nothing;
  -- Also restores the file of an existing entry if it is missing.
  insert into api.objects (bucket, key, sha256, size, content_type, cache_control)
  select source.bucket, kept.object_key, source.sha256, source.size, source.content_type, source.cache_control
  from api.objects source, api.asset_objects kept
  where source.key = p_picture.object_key and kept.asset_id = p_picture.asset_id
    and (kept.owner_user_id = p_heir or kept.owner_organization_id = p_organization_id)
  on conflict do nothing;
end $$;

-- Returns the key for the copies of pasted documents. As in `new_id_of_copy`, a repeated request gets the first copies, unless
-- an original was edited or a copy was deleted since.
create function internal.key_of_pasted_copies(p_document_ids text[], p_key text) returns text language sql set search_path = public as $$
  with originals as (select id, kind, p_key || max(updated_at) over () as key from internal.documents() where id = any(p_document_ids))
  select case when bool_or(copy.deleted_at is not null) then gen_random_uuid()::text else max(key) end
  from originals left join internal.documents() copy on copy.id = internal.id_of_copy(originals.kind, key || originals.id)
$$;

-- Copies the documents of pasted cards, and returns their ids. Documents that are in the project already keep their id. Slides
-- lose their review comments.
-- `p_new_node_ids` contains the new ids of pasted images by old id. Slides that were drawn on them have no card: the program
-- finds them by the id of the image's node.
create function rpc_board_documents_copy(p_document_ids text[], p_target_board_id text, p_key text,
  p_source_board_id text default null, p_new_node_ids jsonb default '{}') returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_target boards;
  v_new_ids jsonb;
begin
  select * into v_target from boards where id = p_target_board_id and deleted_at is null for share;
  if not found or not internal.may_edit_board(p_target_board_id, v_account) then
    return internal.refusal('board_not_found');
  end if;
  perform internal.note_closed_cards(p_document_ids, p_source_board_id, p_target_board_id);
  p_document_ids := array(select id from internal.documents()
    where id = any(p_document_ids) and (board_id = v_target.id or internal.goes_with_card(board_id, p_source_board_id)));
  v_new_ids := internal.copy_documents(p_document_ids, v_target,
    internal.key_of_pasted_copies(p_document_ids, v_account || p_key), true);
  -- A repeated request must not remove comments that were added to the copies since.
  perform internal.remove_review_comments(array(select d.id from jsonb_each_text(v_new_ids) as copy
    join api.drawing_documents d on d.id = copy.value and d.created_at = now()));
  update api.drawing_documents set manifest = jsonb_set(manifest::jsonb, '{sourceNodeId}', to_jsonb(
    (p_new_node_ids ->> split_part(source_node_id, '@', 1)) || coalesce(substring(source_node_id from '@.*'), '')))::json
  where id in (select value from jsonb_each_text(v_new_ids)) and p_new_node_ids ? split_part(source_node_id, '@', 1);
  return jsonb_build_object('success', true, 'newIds', v_new_ids
    || (select coalesce(jsonb_object_agg(id, id), '{}') from internal.documents() where id = any(p_document_ids) and board_id = v_target.id));
end $$;

-- Gives the account its own copies of what colleagues have added to a shared project: pictures and image documents. The
-- account can read theirs only while the project shows them, so a program needs the copies before it cuts their nodes.
create function rpc_board_files_keep(p_board_id text, p_asset_ids text[], p_image_document_ids text[]) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_asset_ids text[] := p_asset_ids;
  v_document api.image_documents;
  v_pictures text[];
  v_picture api.asset_objects;
begin
  -- Members of a deleted project keep their role, but can't see it anymore.
  if not internal.may_edit_board(p_board_id, v_account) or not internal.may_copy_from(p_board_id) then
    return internal.refusal('board_not_found');
  end if;
  for v_document in
    select d.* from board_canvases c, internal.image_documents_on(c.nodes_json) as shown, internal.image_document_on(p_board_id, shown) as d
    where c.board_id = p_board_id and c.deleted_at is null and shown = any(p_image_document_ids) and d.user_id <> v_account
      -- Somebody else may have used the id of a private document of the account, which must not be replaced.
      and (not exists (select from api.image_documents own where own.user_id = v_account and own.id = d.id)
        or exists (select from api.placed_image_documents p where p.board_id = p_board_id and p.doc_id = d.id and p.user_id = v_account))
  loop
    v_pictures := internal.pictures_of_image_document(v_document);
    perform internal.show_document_pictures(p_board_id, v_document.id, v_document.user_id, v_pictures);
    v_asset_ids := v_asset_ids || v_pictures;
    insert into api.image_documents (id, user_id, save_id, doc, preview, updated_at)
    -- Must be older than the original, which stays the newest version if the cut is undone.
    values (v_document.id, v_account, v_document.save_id, v_document.doc, v_document.preview, v_document.updated_at - interval '1 ms')
    on conflict (owner, id) do update set save_id = excluded.save_id, doc = excluded.doc, preview = excluded.preview,
      revision = image_documents.revision + 1, updated_at = excluded.updated_at
    where image_documents.updated_at < excluded.updated_at;
    insert into api.placed_image_documents (board_id, doc_id, user_id) values (p_board_id, v_document.id, v_account)
    on conflict do nothing;
  end loop;
  perform internal.settle_board_references(p_board_id);
  for v_picture in
    select object.* from internal.objects_on_board(p_board_id) as object
    where object.asset_id = any(v_asset_ids) and object.owner_user_id <> v_account
      and exists (select from api.asset_references r where r.board_id = p_board_id and r.asset_id = object.asset_id)
  loop
    perform internal.store_picture_for(v_picture, v_account, null);
  end loop;
  return '{"success": true}';
end $$;

-- Older versions pasted cards without copying their documents. If such a document is still shown by another project of the
-- same owner, it moves there before its project is purged. If only projects with guests show it, it moves to the hidden
-- project of the owner instead, because a guest could have added the card to see the document.
create function internal.keep_documents_shown_elsewhere() returns trigger
language plpgsql security definer set search_path = public as $$
declare
  v_office_file_ids text[] := array(select id from api.office_files where board_id = old.id);
  v_shown record;
  v_page pages;
begin
  -- The account is missing while it is being deleted with all its projects.
  if not exists (select from internal.documents() where board_id = old.id and deleted_at is null)
    or not exists (select from auth.users where id = old.user_id) then
    return old;
  end if;
  for v_shown in
    select distinct on (d.id) d.id, d.kind, b.id as board_id, internal.has_had_guests(b.id) as has_guests
    from boards b join board_canvases c on c.board_id = b.id
    -- Reading all cards of the account would take too long.
      and (position(old.id in c.nodes_json::text) > 0
        or exists (select from unnest(v_office_file_ids) as id where position(id in c.nodes_json::text) > 0))
    cross join internal.items_on_canvas(c.id) as item
    join internal.documents() d on d.id = item and d.board_id = old.id and d.deleted_at is null
    where b.user_id = old.user_id and b.id <> old.id
    order by d.id, b.deleted_at is not null, has_guests
  loop
    if v_shown.has_guests then
      v_shown.board_id := internal.home_project(old.user_id);
    end if;
    case v_shown.kind
      when 'page' then
        update pages set board_id = v_shown.board_id where id = v_shown.id returning * into v_page;
        perform internal.note_page_pictures(v_page);
      when 'sheet' then update api.sheets set board_id = v_shown.board_id where id = v_shown.id;
      when 'slides' then
        update api.drawing_documents set board_id = v_shown.board_id,
          manifest = internal.readdressed(manifest, old.id, v_shown.board_id) where id = v_shown.id;
      when 'office' then update api.office_files set board_id = v_shown.board_id where id = v_shown.id;
      when 'file' then update api.file_library_files set board_id = v_shown.board_id where id::text = v_shown.id;
    end case;
  end loop;
  return old;
end $$;
create trigger keep_documents before delete on boards
  for each row execute function internal.keep_documents_shown_elsewhere();
