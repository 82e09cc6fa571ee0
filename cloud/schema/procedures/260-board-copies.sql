-- Replaces an id in a JSON value.
create function internal.readdressed(p_record json, p_old_id text, p_new_id text) returns json language sql immutable as $$
  select replace(p_record::text, to_json(p_old_id)::text, to_json(p_new_id)::text)::json
$$;

-- Replaces ids by their new ones.
create function internal.readdressed(p_record json, p_new_ids jsonb) returns json language plpgsql immutable as $$
declare
  v_text text := p_record::text;
  v_id record;
begin
  for v_id in select * from jsonb_each(p_new_ids) loop
    v_text := replace(v_text, to_json(v_id.key)::text, v_id.value::text);
  end loop;
  return v_text::json;
end $$;

-- Replaces the ids of documents, only in the fields that contain them. Members choose these ids: if one of them creates a sheet
-- with the id "position", all nodes of a copy would otherwise lose their position.
create function internal.with_new_documents(p_content json, p_new_ids jsonb) returns json language sql stable as $$
  with found as (
    select '("(?:pageId|sheetId|documentId|officeFileId|libraryItemId|docId)"\s*:\s*)"([\w-]+)"' as pattern, p_content::text as content)
  select string_agg(concat(part, field[1], coalesce((p_new_ids -> field[2])::text, '"' || field[2] || '"')), '' order by place)::json
  from found, regexp_split_to_table(content, pattern) with ordinality as parts(part, place)
  left join (select * from found, regexp_matches(content, pattern, 'g') with ordinality as fields(field, place)) as fields using (place)
$$;

-- The documents of all projects, including deleted ones.
create function internal.documents() returns table (id text, kind text, board_id text, place integer, deleted_at timestamptz,
  updated_at timestamptz)
language sql stable as $$
  select id, 'page', board_id, sort_order, deleted_at, updated_at from public.pages
  union all select id, 'sheet', board_id, 0, deleted_at, updated_at from api.sheets
  union all select id, 'slides', board_id, 0, deleted_at, updated_at from api.drawing_documents
  union all select id, 'office', board_id, 0, deleted_at, updated_at from api.office_files
  union all select id::text, 'file', board_id, 0, removed_at, updated_at from api.file_library_files
$$;

-- Returns the ids of the documents that have a card on a board (canvas).
create function internal.items_on_canvas(p_canvas_id text) returns setof text language sql stable set search_path = public as $$
  select item from board_canvases, json_array_elements(nodes_json) as node, unnest(array[node #>> '{data,pageId}',
    node #>> '{data,sheetId}', node #>> '{data,documentId}', node #>> '{data,officeFileId}', node #>> '{data,libraryItemId}']) as item
  where id = p_canvas_id and item is not null
$$;

-- Returns the same UUID whenever the key is the same. Programs reject UUIDs without a valid version and variant.
create function internal.uuid_of(p_key text) returns uuid language sql immutable as $$
  select overlay(overlay(md5(p_key) placing '4' from 13) placing '8' from 17)::uuid
$$;

-- Replaces the UUID at the end of an id. Short ids of older versions have none, and stay.
create function internal.with_new_uuid(p_id text, p_key text) returns text language sql immutable as $$
  select regexp_replace(p_id, '[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$', internal.uuid_of(p_key || p_id)::text)
$$;

-- Returns the ids of the slides that were made by drawing on an image of this board (canvas). They have no card: the program
-- finds them by the image. Slides for the same image on another board are left out, because people who receive a copy of
-- this board must not see them. The nodes of a new copy already have new ids.
create function internal.markups_on_canvas(p_board_id text, p_canvas_id text) returns setof text
language sql stable set search_path = public as $$
  with nodes as materialized (select c.id as canvas_id, node from board_canvases c, json_array_elements(c.nodes_json) as node
    where c.id = p_canvas_id or c.board_id = p_board_id)
  select d.id from api.drawing_documents d, split_part(d.source_node_id, '@', 1) as drawn_on
  where d.board_id = p_board_id and d.deleted_at is null
    and d.source_asset_id in (
      select unnest(array[node #>> '{data,assetId}', node #>> '{data,thumbnailAssetId}']) from nodes where canvas_id = p_canvas_id)
    and (not exists (select from nodes where canvas_id <> p_canvas_id and node ->> 'id' = drawn_on)
      or exists (select from nodes where canvas_id = p_canvas_id
        and node ->> 'id' in (drawn_on, internal.with_new_uuid(drawn_on, p_canvas_id))))
$$;

-- Returns the pictures that a copy of a project, or of one of its boards (canvases), contains. `p_with_items` is true if
-- the board is copied to another project, because its pages and slides are then copied too.
create function internal.pictures_of_copy(p_board_id text, p_canvas_id text default null, p_with_items boolean default false)
returns setof text language sql stable set search_path = public as $$
  with body as (
    select json_build_array(nodes_json, global_references_json, object_analysis_json, draw_strokes_map_json) as content
    from board_canvases where board_id = p_board_id and deleted_at is null and id = coalesce(p_canvas_id, id)
    union all
    select json_build_array(thumbnail_asset_id, planning_json) from boards where id = p_board_id and p_canvas_id is null
    union all
    select content from pages where board_id = p_board_id and deleted_at is null
      and (p_canvas_id is null or (p_with_items and id in (select internal.items_on_canvas(p_canvas_id))))
    union all
    select to_json(media_asset_ids) from api.drawing_documents where board_id = p_board_id and deleted_at is null
      and (p_canvas_id is null or (p_with_items and id in (
        select internal.items_on_canvas(p_canvas_id) union select internal.markups_on_canvas(p_board_id, p_canvas_id))))
    union all
    select d.doc from board_canvases c, internal.image_documents_on(c.nodes_json) as doc_id,
      internal.image_document_on(p_board_id, doc_id) as d
    where c.board_id = p_board_id and c.deleted_at is null and c.id = coalesce(p_canvas_id, c.id)
  )
  select distinct asset_id from internal.objects_on_board(p_board_id)
  where asset_id in (select internal.asset_ids_in(content) from body)
$$;

-- All pictures in a copy must belong to the account. If this returns true, the client must first copy the pictures that
-- only other people have stored.
create function internal.takes_foreign_pictures(p_board_id text, p_canvas_id text, p_account uuid, p_with_items boolean default false)
returns boolean language sql stable as $$
  select exists (select internal.pictures_of_copy(p_board_id, p_canvas_id, p_with_items)
    except select asset_id from api.asset_objects where owner_user_id = p_account)
$$;

-- Removes the placeholders of running AI jobs. A job has only one result, so either the copy or the original would wait
-- for it forever.
create function internal.without_placeholders(p_nodes json) returns json language sql stable as $$
  select coalesce(json_agg(node order by place), '[]') from json_array_elements(p_nodes) with ordinality as n(node, place)
  where node #>> '{data,isGhost}' is distinct from 'true'
$$;

-- Leaves out the connections to placeholders.
create function internal.edges_between(p_edges json, p_nodes json) returns json language sql stable as $$
  select coalesce(json_agg(edge order by place), '[]') from json_array_elements(p_edges) with ordinality as e(edge, place)
  where edge ->> 'source' in (select node ->> 'id' from json_array_elements(p_nodes) as node)
    and edge ->> 'target' in (select node ->> 'id' from json_array_elements(p_nodes) as node)
$$;

create function internal.copy_canvas(p_canvas_id text, p_new_id text, p_board_id text, p_name text, p_position integer)
returns void language sql set search_path = public as $$
  insert into board_canvases (id, board_id, name, position, nodes_json, edges_json, draw_strokes_map_json, flow_strokes_json,
    global_references_json, object_analysis_json)
  select p_new_id, p_board_id, p_name, p_position, internal.readdressed(nodes, board_id, p_board_id),
    internal.readdressed(internal.edges_between(edges_json, nodes), board_id, p_board_id), draw_strokes_map_json,
    flow_strokes_json, global_references_json, object_analysis_json
  from board_canvases, internal.without_placeholders(nodes_json) as nodes where id = p_canvas_id;
  -- Photos from a phone wait until somebody opens the board. They can be on it already, if this was not reported yet.
  insert into api.waiting_photos (id, board_id, canvas_id, asset_id, mime_type, width, height, file_name, photo_date)
  select gen_random_uuid(), p_board_id, p_new_id, asset_id, mime_type, width, height, file_name, photo_date
  from api.waiting_photos where canvas_id = p_canvas_id
    and not exists (select from board_canvases where id = p_canvas_id and strpos(nodes_json::text, asset_id) > 0)
$$;

-- Replaces the ids of nodes and edges, also where other records refer to them. Within a project, comments and AI results
-- find their node by its id, so two boards (canvases) must not have the same ids.
create function internal.with_new_ids(p_records json, p_key text) returns json language sql stable as $$
  select coalesce(json_agg(internal.readdressed(record, coalesce(new_ids, '{}')) order by place), '[]')
  from json_array_elements(p_records) with ordinality as r(record, place), lateral (
    select jsonb_object_agg(id, internal.with_new_uuid(id, p_key)) as new_ids
    from unnest(array[record ->> 'id', record ->> 'parentId', record ->> 'source', record ->> 'target',
      record #>> '{data,sourceNodeId}', record #>> '{data,placeholderId}']) as id
    where id <> internal.with_new_uuid(id, p_key)) as renewed
$$;

-- Returns true if people have had access to the project who can't see the other projects of its owner or team.
create function internal.has_had_guests(p_board_id text) returns boolean language sql stable set search_path = public as $$
  select exists (select from board_memberships where board_id = p_board_id)
    or exists (select from board_external_invites where board_id = p_board_id)
    or exists (select from api.board_links where board_id = p_board_id and kind = 'edit')
$$;

-- Lists show the newest documents first. Without this, those of a duplicated project would be listed in random order.
create function internal.keep_order_of_copies(p_new_ids jsonb) returns void language sql as $$
  -- Pages with the same place are sorted by the time of their creation.
  update public.pages copy set sort_order = source.sort_order, created_at = source.created_at
  from jsonb_each_text(p_new_ids) as ids join public.pages source on source.id = ids.key where copy.id = ids.value;
  update api.sheets copy set updated_at = source.updated_at
  from jsonb_each_text(p_new_ids) as ids join api.sheets source on source.id = ids.key where copy.id = ids.value;
  update api.office_files copy set updated_at = source.updated_at
  from jsonb_each_text(p_new_ids) as ids join api.office_files source on source.id = ids.key where copy.id = ids.value;
  update api.drawing_documents copy set updated_at = source.updated_at
  from jsonb_each_text(p_new_ids) as ids join api.drawing_documents source on source.id = ids.key where copy.id = ids.value
$$;

-- Gives a copied project, or one of its copied boards (canvases), its own documents. Otherwise, its cards would show those
-- of the source, and lose them when the source is deleted.
create function internal.own_documents(p_copy boards, p_source_board_id text, p_canvas_id text default null,
  p_with_trash boolean default false) returns void
language plpgsql set search_path = public as $$
declare
  v_ids text[] := array(select d.id from board_canvases c, internal.items_on_canvas(c.id) as item
    join internal.documents() d on d.id = item and internal.goes_with_card(d.board_id, p_source_board_id)
    where c.board_id = p_copy.id and c.id = coalesce(p_canvas_id, c.id));
  v_new_ids jsonb;
begin
  if p_canvas_id is null then
    v_ids := v_ids || array(select id from internal.documents() where board_id = p_source_board_id);
  else
    v_ids := v_ids || array(select internal.markups_on_canvas(p_source_board_id, p_canvas_id));
  end if;
  perform internal.note_closed_cards(array(select internal.items_on_canvas(id) from board_canvases
    where board_id = p_copy.id and id = coalesce(p_canvas_id, id)), p_source_board_id, p_copy.id);
  v_new_ids := internal.copy_documents(v_ids, p_copy, coalesce(p_canvas_id, p_copy.id), p_with_trash);
  if p_canvas_id is null then
    perform internal.keep_order_of_copies(v_new_ids);
  end if;
  -- A project that keeps one version after a conflict also keeps its comments.
  if not p_with_trash then
    perform internal.remove_review_comments(array(select value from jsonb_each_text(v_new_ids)));
  end if;
  update board_canvases set nodes_json = internal.with_new_documents(nodes_json, v_new_ids)
  where board_id = p_copy.id and id = coalesce(p_canvas_id, id) and v_new_ids <> '{}';
  perform internal.copy_image_documents(p_source_board_id, p_copy, p_canvas_id);
end $$;

create function internal.new_canvas_id() returns text language sql volatile as $$
  select 'cv_' || translate(encode(substr(uuid_send(gen_random_uuid()) || uuid_send(gen_random_uuid()), 1, 24), 'base64'), '+/', '-_')
$$;

-- Counts the documents that have a card in a copy, but weren't copied with it.
create function internal.skipped_documents(p_copy_id text, p_canvas_id text default null) returns jsonb language sql stable as $$
  select coalesce(jsonb_object_agg(kind, number), '{}') from (
    select case when d.kind = 'office' then 'office' when d.kind = 'file' then 'library' else 'document' end as kind,
      count(distinct d.id) as number
    from public.board_canvases c cross join internal.items_on_canvas(c.id) as item
      join internal.documents() d on d.id = item join public.boards b on b.id = d.board_id
    where c.board_id = p_copy_id and c.deleted_at is null and c.id = coalesce(p_canvas_id, c.id)
      and d.board_id <> p_copy_id and d.deleted_at is null and b.deleted_at is null
    group by 1) as counted
$$;

-- Counts the AI results that a copy lacks because they are still being made. The source is a project or one of its boards
-- (canvases).
create function internal.skipped_placeholders(p_source_id text) returns jsonb language sql stable as $$
  select case count(*) when 0 then '{}' else jsonb_build_object('ghost', count(*)) end
  from public.board_canvases c, json_array_elements(c.nodes_json) as node
  where (c.id = p_source_id or c.board_id = p_source_id) and c.deleted_at is null and node #>> '{data,isGhost}' = 'true'
    and node #>> '{data,failure}' is null
    -- A repeated request can name any board as its source.
    and internal.board_role(c.board_id, auth.uid()) is not null
$$;

create function internal.copied_canvas_answer(p_target boards, p_source_canvas_id text, p_canvas_id text, p_replay boolean)
returns jsonb language sql stable as $$
  select internal.canvas_answer(p_target, null, jsonb_build_object('canvasId', p_canvas_id, 'replay', p_replay,
    'skipped', internal.skipped_documents(p_target.id, p_canvas_id) || internal.skipped_placeholders(p_source_canvas_id)))
$$;

create function internal.copy_answer(p_copy boards, p_replay boolean) returns jsonb language sql stable as $$
  select jsonb_build_object('success', true, 'boardId', p_copy.id, 'title', p_copy.name, 'replay', p_replay,
    'canvases', internal.canvas_list(p_copy.id),
    'skipped', internal.skipped_documents(p_copy.id) || internal.skipped_placeholders(p_copy.copied_from),
    'counts', jsonb_build_object('canvases', jsonb_array_length(internal.canvas_list(p_copy.id))) || (
      select coalesce(jsonb_object_agg(case kind when 'page' then 'pages' when 'sheet' then 'sheets' when 'file' then 'library' else kind end, number), '{}')
      from (select kind, count(*) as number from internal.documents() where board_id = p_copy.id and deleted_at is null group by kind) as counted))
$$;

-- Copies a project within its folder, with all its boards and documents.
create function internal.copy_board(p_source boards, p_new_board_id text, p_name text) returns boards
language plpgsql set search_path = public as $$
declare
  v_copy boards;
begin
  insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name, thumbnail_asset_id,
    catalog_thumbnail_asset_id, node_count, planning_json, schema_version, copied_from)
  values (p_new_board_id, p_source.user_id, p_source.project_id, p_source.board_folder_id, p_source.real_project_id, trim(p_name),
    p_source.thumbnail_asset_id, p_source.catalog_thumbnail_asset_id, p_source.node_count, p_source.planning_json,
    p_source.schema_version, p_source.id)
  returning * into v_copy;
  perform internal.copy_canvas(id, case place when 1 then 'cv1_' || v_copy.id else internal.new_canvas_id() end, v_copy.id, name,
    place::integer - 1)
  from (
    select id, name, row_number() over (order by position, created_at, id) as place
    from board_canvases where board_id = p_source.id and deleted_at is null
  ) as source;
  perform internal.keep_pictures_of_copy(array(select asset_id from api.board_pictures where board_id = p_source.id
    union select asset_id from api.team_board_assets where board_id = p_source.id), p_source.id, v_copy.id);
  perform internal.own_documents(v_copy, p_source.id);
  perform internal.settle_board_references(v_copy.id);
  perform internal.recount_folder(v_copy.project_id);
  return v_copy;
end $$;

create function rpc_project_duplicate(p_source_board_id text, p_new_board_id text, p_title text) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_source boards;
  v_copy boards;
begin
  -- Copying a large project can take longer than programs wait. The repeated request then waits for the first one.
  perform from boards where id = p_source_board_id and user_id = v_account for update;
  select * into v_copy from boards where id = p_new_board_id;
  if found then
    if v_copy.user_id is distinct from v_account or v_copy.copied_from is distinct from p_source_board_id then
      return '{"success": false, "error": "board_already_exists"}';
    end if;
    return internal.copy_answer(v_copy, true);
  end if;
  if p_new_board_id !~ '^board_[A-Za-z0-9_-]{4,70}$' or char_length(trim(coalesce(p_title, ''))) not between 1 and 200 then
    return '{"success": false, "error": "project_copy_input_invalid"}';
  end if;
  select * into v_source from boards where id = p_source_board_id and user_id = v_account and deleted_at is null for share;
  if not found then
    return '{"success": false, "error": "board_not_found"}';
  end if;
  if internal.takes_foreign_pictures(p_source_board_id, null, v_account) then
    return '{"success": false, "error": "project_copy_foreign_assets"}';
  end if;
  v_copy := internal.copy_board(v_source, p_new_board_id, p_title);
  return internal.copy_answer(v_copy, false);
end $$;

-- The suffix is added if the target already has a board of the same name.
create function internal.add_canvas_copy(p_target boards, p_source_canvas_id text, p_new_canvas_id text, p_name text, p_copy_suffix text)
returns jsonb language plpgsql set search_path = public as $$
declare
  v_name text := internal.canvas_name(p_name);
  v_source board_canvases;
  v_content json;
  v_markups text[];
begin
  if internal.is_full(p_target.id) then
    return internal.canvas_answer(p_target, 'board_canvas_limit', '{"limit": 20}');
  end if;
  if exists (select from board_canvases where board_id = p_target.id and deleted_at is null and name = v_name) then
    v_name := left(v_name, 80 - char_length(coalesce(p_copy_suffix, ''))) || coalesce(p_copy_suffix, '');
  end if;
  perform internal.copy_canvas(p_source_canvas_id, p_new_canvas_id, p_target.id, v_name,
    internal.next_canvas_position(p_target.id));
  update board_canvases set nodes_json = internal.with_new_ids(nodes_json, id), edges_json = internal.with_new_ids(edges_json, id)
  where id = p_new_canvas_id;
  select * into v_source from board_canvases where id = p_source_canvas_id;
  perform internal.own_documents(p_target, v_source.board_id, p_new_canvas_id);
  if v_source.board_id = p_target.id then
    -- Within a project, cards show the same documents, but marks on the copy of an image must not change the original.
    v_markups := array(select d.id from internal.markups_on_canvas(p_target.id, p_new_canvas_id) as markup_id
      join api.drawing_documents d on d.id = markup_id join json_array_elements(v_source.nodes_json) as node
        on node ->> 'id' = split_part(d.source_node_id, '@', 1));
    perform internal.copy_document('slides', id, internal.id_of_copy('slides', p_new_canvas_id || id), p_target, '{}')
    from unnest(v_markups) as id;
    perform internal.remove_review_comments(array(
      select internal.id_of_copy('slides', p_new_canvas_id || id) from unnest(v_markups) as id));
  end if;
  -- The copied slides must refer to the new nodes. Otherwise, two nodes with the same image would open the same slides.
  -- `sourceNodeId` can end with the rotation of the image: "node@1".
  update api.drawing_documents set manifest = jsonb_set(manifest::jsonb, '{sourceNodeId}', to_jsonb(
    internal.with_new_uuid(split_part(source_node_id, '@', 1), p_new_canvas_id)
      || coalesce(substring(source_node_id from '@.*'), '')))::json
  where board_id = p_target.id and created_at = now() and source_node_id is not null;
  v_content := json_build_array(v_source.nodes_json, v_source.global_references_json, v_source.object_analysis_json,
    v_source.draw_strokes_map_json);
  perform internal.keep_pictures_of_copy(array(select internal.asset_ids_in(v_content)
    union select asset_id from api.waiting_photos where canvas_id = p_new_canvas_id), v_source.board_id, p_target.id);
  perform internal.put_pictures_of_content(p_target.id, auth.uid(), array(select internal.pictures_in_fields(v_content)));
  update boards set references_synced_revision = null where id = p_target.id;
  return internal.copied_canvas_answer(p_target, p_source_canvas_id, p_new_canvas_id, false);
end $$;

create function rpc_board_canvas_copy(p_source_board_id text, p_source_canvas_id text, p_target_board_id text, p_new_canvas_id text,
  p_name text, p_copy_suffix text default null) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_target boards := internal.board_for_canvases(p_target_board_id);
  v_owner text := (select board_id from board_canvases where id = p_new_canvas_id);
begin
  perform internal.require_new_canvas_id(p_new_canvas_id);
  if v_owner = p_target_board_id then
    return internal.copied_canvas_answer(v_target, p_source_canvas_id, p_new_canvas_id, true);
  end if;
  if v_target.user_id is distinct from v_account or not exists (
    select from board_canvases c join boards b on b.id = c.board_id and b.user_id = v_account and b.deleted_at is null
    where c.id = p_source_canvas_id and c.board_id = p_source_board_id and c.deleted_at is null) then
    return internal.canvas_answer(v_target, 'board_canvas_not_found');
  end if;
  if v_owner is not null then
    return internal.canvas_answer(v_target, 'board_canvas_id_taken');
  end if;
  if internal.takes_foreign_pictures(p_source_board_id, p_source_canvas_id, v_account, p_source_board_id <> p_target_board_id) then
    return internal.canvas_answer(v_target, 'project_copy_foreign_assets');
  end if;
  return internal.add_canvas_copy(v_target, p_source_canvas_id, p_new_canvas_id, p_name, p_copy_suffix);
end $$;
