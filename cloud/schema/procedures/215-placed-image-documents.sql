-- Which image documents a project shows, and whose version of them.

create function internal.image_documents_on(p_nodes json) returns setof text language sql immutable as $$
  select distinct node #>> '{data,imageDocRef,docId}' from json_array_elements(p_nodes) as node
  where node ->> 'type' = 'imageDocNode' and node #>> '{data,imageDocRef,docId}' is not null
$$;

-- Returns the version of a document that a project shows: the newest one of the people who have placed it there and still
-- have access. There are several if its node was deleted while a member edited it, because the editor then creates it again
-- in the member's account.
create function internal.image_document_on(p_board_id text, p_doc_id text) returns setof api.image_documents
language sql stable set search_path = public as $$
  select d.* from boards b join api.image_documents d on d.id = p_doc_id
  where b.id = p_board_id and case
    when b.user_id is null then d.board_id = b.id
    when exists (select from api.placed_image_documents p where p.board_id = b.id and p.doc_id = d.id) then
      d.user_id in (select p.user_id from api.placed_image_documents p where p.board_id = b.id and p.doc_id = d.id)
      and internal.board_role(b.id, d.user_id) is not null
    -- Only the owner can add documents to a private project.
    else d.user_id = b.user_id and internal.sharing_mode(b.id) = 'private' end
  order by d.updated_at desc limit 1
$$;

-- Records that an account has added documents to a project. Adding a document again, for example with undo, counts only if
-- the project could show it before: the first person may have used the id of somebody else's document.
create function internal.place_image_documents(p_board_id text, p_account uuid, p_doc_ids text[]) returns void
language sql set search_path = public as $$
  insert into api.placed_image_documents (board_id, doc_id, user_id)
  select distinct p_board_id, added.id, p_account from unnest(p_doc_ids) as added (id)
  where not exists (select from api.placed_image_documents p where p.board_id = p_board_id and p.doc_id = added.id)
    or (p_account is not null and exists (select from internal.image_document_on(p_board_id, added.id)))
  on conflict do nothing
$$;

-- Records the documents of new nodes. `p_documents` are records with `id`, and with `sourceId` and `sourceBoardId` if the
-- account has copied the node. Other people can't open the copy if they could not open the original: they may have added
-- the id of a private document, and the account has copied its node without noticing.
create function internal.place_nodes_of_image_documents(p_board_id text, p_account uuid, p_documents jsonb) returns void
language sql set search_path = public as $$
  select internal.place_image_documents(p_board_id, case when not exists (
      select from api.image_documents own join api.placed_image_documents p on p.doc_id = own.id and p.board_id = "sourceBoardId"
      where own.user_id = p_account and own.id = "sourceId" and not exists (
        select from internal.image_document_on(p.board_id, own.id) as shown
        where shown.save_id = own.save_id or shown.updated_at >= own.updated_at)) then p_account end, array[id])
  from jsonb_to_recordset(p_documents) as added (id text, "sourceId" text, "sourceBoardId" text)
$$;

-- Returns true if only other people have added nodes with this document.
create function internal.is_image_document_of_others(p_doc_id text, p_account uuid) returns boolean
language sql stable set search_path = public as $$
  select coalesce(bool_and(user_id is distinct from p_account), false) from api.placed_image_documents where doc_id = p_doc_id
$$;

-- Returns true if somebody else has added a private document of the account to a project, by its id. Other people can't open
-- it there. They could open a copy that the account makes without noticing whose node it is.
create function internal.is_closed_image_document(p_doc_id text, p_account uuid) returns boolean
language sql stable set search_path = public as $$
  select internal.is_image_document_of_others(p_doc_id, p_account) and exists (
    select from api.image_documents own where own.user_id = p_account and own.id = p_doc_id and not exists (
      select from api.placed_image_documents p, internal.image_document_on(p.board_id, own.id) as shown
      where p.doc_id = own.id and (shown.save_id = own.save_id or shown.updated_at >= own.updated_at)))
$$;

create function internal.is_image_document_of_team(p_doc_id text) returns boolean language sql stable set search_path = public as $$
  select exists (select from api.placed_image_documents p join boards b on b.id = p.board_id and b.user_id is null where doc_id = p_doc_id)
$$;

-- Records the documents that the owner has added while the project was private. Call it before other people get access.
create function internal.place_own_image_documents(p_board_id text) returns void language sql set search_path = public as $$
  insert into api.placed_image_documents (board_id, doc_id, user_id)
  select distinct b.id, shown.id, b.user_id
  from boards b join board_canvases c on c.board_id = b.id cross join internal.image_documents_on(c.nodes_json) as shown (id)
  where b.id = p_board_id and b.user_id is not null
    and not exists (select from api.placed_image_documents p where p.board_id = b.id and p.doc_id = shown.id)
$$;
