-- Keeps the pictures of a document stored until the document is deleted.
create function internal.settle_image_document_references() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  if tg_op <> 'INSERT' then
    delete from api.asset_references where ref_type = 'image_document' and ref_id = old.owner || ':' || old.id;
  end if;
  if tg_op <> 'DELETE' then
    insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id)
      select distinct 'image_document', new.owner || ':' || new.id, asset_id, new.user_id, new.board_id
      from internal.asset_ids_in(json_build_array(new.doc, new.preview)) as asset_id;
  end if;
  return null;
end $$;
create trigger settle_references after insert or update or delete on api.image_documents
  for each row execute function internal.settle_image_document_references();

-- Copies the documents of a copied project or board (canvas), so that changes of one don't affect the other.
create function internal.copy_image_documents(p_source_board_id text, p_copy boards, p_canvas_id text default null) returns void
language plpgsql set search_path = public as $$
declare
  v_old_id text;
  v_new_id text;
  v_new_ids jsonb := '{}';
begin
  for v_old_id in
    select distinct doc_id from board_canvases c, internal.image_documents_on(c.nodes_json) as doc_id
    where c.board_id = p_copy.id and (p_canvas_id is null or c.id = p_canvas_id)
  loop
    v_new_id := gen_random_uuid()::text;
    insert into api.image_documents (id, user_id, board_id, save_id, doc, preview)
      select v_new_id, p_copy.user_id, case when p_copy.user_id is null then p_copy.id end, d.save_id,
        internal.with_new_documents(d.doc, jsonb_build_object(v_old_id, v_new_id)), d.preview
      from internal.image_document_on(p_source_board_id, v_old_id) as d;
    if found then
      perform internal.place_image_documents(p_copy.id, p_copy.user_id, array[v_new_id]);
      v_new_ids := v_new_ids || jsonb_build_object(v_old_id, v_new_id);
    else
      -- The program may not have created this document yet. The copy will show it for the same people, not for those who
      -- have only added the id of somebody else's document.
      insert into api.placed_image_documents (board_id, doc_id, user_id)
      select p_copy.id, v_old_id, user_id from api.placed_image_documents where board_id = p_source_board_id and doc_id = v_old_id
      on conflict do nothing;
      if internal.sharing_mode(p_source_board_id) = 'private' then
        perform internal.place_image_documents(p_copy.id, p_copy.user_id, array[v_old_id]);
      end if;
    end if;
  end loop;
  update board_canvases set nodes_json = internal.with_new_documents(nodes_json, v_new_ids)
  where board_id = p_copy.id and (p_canvas_id is null or id = p_canvas_id) and v_new_ids <> '{}';
end $$;

-- Deletes a document of an account together with the last project that shows it. Documents of a team are deleted with
-- their project. Documents stay if somebody else has added them to the project.
create function internal.forget_image_documents() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  delete from api.image_documents d using board_canvases c, internal.image_documents_on(c.nodes_json) as doc_id
  where c.board_id = old.id and d.user_id = old.user_id and d.id = doc_id
    and old.id = all (select p.board_id from api.placed_image_documents p where p.doc_id = d.id and p.user_id = d.user_id)
    and (not exists (select from api.placed_image_documents p where p.doc_id = d.id and p.board_id = old.id)
      or exists (select from api.placed_image_documents p where p.doc_id = d.id and p.board_id = old.id and p.user_id = d.user_id))
    and not exists (select from board_canvases other join boards b on b.id = other.board_id
      where b.user_id = old.user_id and b.id <> old.id and position(to_json(doc_id)::text in other.nodes_json::text) > 0);
  return old;
end $$;
create trigger forget_image_documents before delete on boards
  for each row execute function internal.forget_image_documents();

-- Returns another account's document if it is on a project that this account may edit. If it is on several, the first one
-- counts: others can only have been added by people who knew the id.
create function internal.shared_image_document(p_doc_id text, p_account uuid) returns table (owner text, owner_user_id uuid, board_id text)
language sql stable security definer set search_path = public as $$
  select d.owner, d.user_id, b.id
  from boards b
  join board_canvases c on c.board_id = b.id and c.deleted_at is null and position(to_json(p_doc_id)::text in c.nodes_json::text) > 0
  cross join internal.image_document_on(b.id, p_doc_id) as d
  where b.deleted_at is null and b.user_id is not null
    and (b.user_id = p_account or b.id in (select m.board_id from board_memberships m where m.member_user_id = p_account))
    and internal.may_edit_board(b.id, p_account) and p_doc_id in (select internal.image_documents_on(c.nodes_json))
    and d.user_id <> p_account and not exists (select from api.image_documents own
      where own.owner = p_account::text and own.id = p_doc_id and own.updated_at >= d.updated_at)
  order by (select min(placed_at) from api.placed_image_documents p where p.board_id = b.id and p.doc_id = p_doc_id) nulls first
  limit 1
$$;

-- Returns true if the account has placed the document on a project that it can no longer edit. The project has a copy, and
-- nobody would see further changes of the original.
create function internal.has_left_image_document(p_doc_id text, p_account uuid) returns boolean
language sql stable security definer set search_path = public as $$
  select exists (select from api.placed_image_documents p join boards b on b.id = p.board_id and b.user_id is not null
    where p.doc_id = p_doc_id and p.user_id = p_account and not internal.may_edit_board(b.id, p_account))
$$;

-- Returns true if the account has lost access to a project that shows the document. If its editor is still open, it would
-- create the document again.
create function internal.has_lost_image_document(p_doc_id text, p_account uuid) returns boolean
language sql stable security definer set search_path = public as $$
  select internal.has_left_image_document(p_doc_id, p_account)
    or exists (select from board_memberships m join board_canvases c on c.board_id = m.board_id
      where m.member_user_id = p_account and m.status = 'revoked' and position(to_json(p_doc_id)::text in c.nodes_json::text) > 0
        and not internal.may_edit_board(m.board_id, p_account))
$$;

-- Returns the pictures of which a document consists. Its texts can also contain ids: a colleague could write that of a private
-- picture of the author into a text layer.
create function internal.pictures_of_image_document(p_document api.image_documents) returns text[]
language sql immutable as $$
  select array(select distinct found[1] from regexp_matches(json_build_array(p_document.doc, p_document.preview)::text,
    '"assetId"\s*:\s*"([0-9a-f]{64})"', 'g') as found)
$$;

-- Gives everybody who can open the document through the project access to its pictures. They are read from the storage of
-- this account, which must be the author of the document or of the save that added them.
create function internal.show_document_pictures(p_board_id text, p_doc_id text, p_account uuid, p_asset_ids text[]) returns void
language sql security definer set search_path = public as $$
  insert into api.board_pictures (board_id, asset_id, user_id)
    select p_board_id, asset_id, owner_user_id from api.asset_objects
    where asset_id = any(p_asset_ids) and owner_user_id = p_account
    on conflict do nothing;
  insert into api.asset_references (ref_type, ref_id, asset_id, board_id)
    select 'image_document_on_board', p_board_id || ':' || p_doc_id, asset_id, p_board_id from unnest(p_asset_ids) as asset_id
    on conflict do nothing;
  -- External editors of a team project can only read files that are registered for it.
  insert into api.team_board_assets (board_id, asset_id)
    select id, asset_id from boards, unnest(p_asset_ids) as asset_id where id = p_board_id and user_id is null
    on conflict do nothing;
$$;

-- Gives project owners copies of the documents that an account has placed on their projects. Without a project, this
-- includes all projects. The documents then stay on the project, but the account no longer sees or changes them. Owners
-- may have a private document with the same id. It is neither replaced nor shown on the project.
create function internal.hand_over_image_documents(p_account uuid, p_board_id text default null) returns void
language plpgsql security definer set search_path = public as $$
declare
  v_document record;
begin
  for v_document in
    select distinct b.id as board_id, b.user_id as heir, p.doc_id as id
    from api.placed_image_documents p
    join boards b on b.id = p.board_id and b.user_id <> p_account
    join board_canvases c on c.board_id = b.id and position(to_json(p.doc_id)::text in c.nodes_json::text) > 0
    join api.image_documents d on d.user_id = p_account and d.id = p.doc_id
    where p.user_id = p_account and b.id = coalesce(p_board_id, b.id)
      and (not exists (select from api.image_documents own where own.user_id = b.user_id and own.id = p.doc_id)
        or exists (select from api.placed_image_documents own where own.board_id = b.id and own.doc_id = p.doc_id and own.user_id = b.user_id))
  loop
    perform internal.show_document_pictures(v_document.board_id, d.id, p_account, internal.pictures_of_image_document(d))
    from api.image_documents d where user_id = p_account and id = v_document.id;
    -- The copy must be newer than the original. If the account returns, everybody then edits the copy.
    insert into api.image_documents (id, user_id, revision, save_id, doc, preview, updated_at)
    select id, v_document.heir, revision, save_id, doc, preview, updated_at + interval '1 microsecond'
    from api.image_documents where user_id = p_account and id = v_document.id
    -- The owner may have an older version of the same document, see `image_document_on`.
    on conflict (owner, id) do update set revision = excluded.revision, save_id = excluded.save_id, doc = excluded.doc,
      preview = excluded.preview, updated_at = excluded.updated_at
    where image_documents.updated_at < excluded.updated_at;
    insert into api.placed_image_documents (board_id, doc_id, user_id)
    values (v_document.board_id, v_document.id, v_document.heir) on conflict do nothing;
  end loop;
end $$;

create function internal.keep_image_documents_of_member() returns trigger language plpgsql as $$
begin
  perform internal.hand_over_image_documents(new.member_user_id, new.board_id);
  return null;
end $$;
create trigger keep_image_documents after update of status on board_memberships
  for each row when (old.status = 'active' and new.status = 'revoked') execute function internal.keep_image_documents_of_member();
