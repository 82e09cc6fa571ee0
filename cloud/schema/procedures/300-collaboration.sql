-- Projects that several people edit together. Their content is in the documents of the collaboration server, which
-- regularly saves a copy to these rows. Only that server calls these functions.

-- Returns the rights of an account on a project's documents, or null if the project doesn't exist.
create function internal.collaboration_access(p_board_id text, p_account uuid) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_build_object('role', internal.board_role(id, p_account), 'isDeleted', deleted_at is not null,
    'sharingMode', internal.sharing_mode(id), 'canvases', internal.canvas_list(id))
  from boards where id = p_board_id
$$;

-- Returns the pictures of one document with their nodes, to recognize changes.
create function internal.pictures_in_document(p_board_id text, p_canvas_id text) returns text
language sql stable set search_path = public as $$
  with parts as (
    select node as part from board_canvases, json_array_elements(nodes_json) as node where id = p_canvas_id
    union all
    select json_build_array(global_references_json, object_analysis_json, draw_strokes_map_json) from board_canvases where id = p_canvas_id
    union all
    select planning_json from boards where id = p_board_id and p_canvas_id is null
  )
  select string_agg(concat(part ->> 'id', ' ', asset_id), ',' order by part ->> 'id', asset_id)
  from parts, internal.asset_ids_in(part) as asset_id
$$;

-- Stores the state of a document together with its readable content. Does nothing if the board (canvas) was deleted, or
-- if the project is private again and therefore has newer content. The state includes all logged edits.
create function internal.store_collaboration_document(p_name text, p_board_id text, p_canvas_id text, p_document_id text,
  p_state bytea, p_body json) returns jsonb
language plpgsql security definer set search_path = public as $$
declare
  v_board boards;
  v_document board_collaboration_documents;
  v_pictures text;
  v_was_synced boolean;
begin
  select * into v_board from boards where id = p_board_id for update;
  if not found or internal.sharing_mode(p_board_id) = 'private' then
    return null;
  end if;
  v_was_synced := v_board.references_synced_revision = v_board.revision;
  v_pictures := internal.pictures_in_document(p_board_id, p_canvas_id);
  insert into board_collaboration_documents as d (name, board_id, document_id, state, state_revision, materialized_state_revision)
  values (p_name, p_board_id, p_document_id, p_state, 1, 1)
  on conflict (name) do update set document_id = excluded.document_id, state = excluded.state, updated_at = now(),
    state_revision = d.state_revision + 1, materialized_state_revision = d.state_revision + 1
  returning * into v_document;
  delete from api.collaboration_updates where name = p_name;
  if p_canvas_id is not null then
    perform internal.write_canvas_body(p_canvas_id, json_populate_record(null::internal.board_record, p_body));
  end if;
  update boards set
    planning_json = case when p_canvas_id is null then coalesce(p_body -> 'planning_json', planning_json) else planning_json end,
    node_count = (select coalesce(sum(json_array_length(nodes_json)), 0) from board_canvases
      where board_id = p_board_id and deleted_at is null),
    catalog_thumbnail_asset_id = internal.list_picture(p_board_id),
    revision = revision + 1, references_synced_revision = null, updated_at = now()
  where id = p_board_id returning * into v_board;
  -- Most edits don't change any pictures. Reading those of a large project takes seconds, and everybody would have to
  -- wait.
  if v_was_synced and v_pictures is not distinct from internal.pictures_in_document(p_board_id, p_canvas_id) then
    update boards set references_synced_revision = revision where id = p_board_id;
  end if;
  perform internal.settle_board_references(p_board_id);
  return internal.collaboration_receipt(v_document, v_board);
end $$;

create function internal.collaboration_receipt(p_document board_collaboration_documents, p_board boards) returns jsonb
language sql stable as $$
  select jsonb_build_object('documentId', p_document.document_id, 'serverStateRevision', p_document.state_revision::text,
    'serverUpdatedAt', p_document.updated_at, 'boardRevision', p_board.revision, 'boardUpdatedAt', p_board.updated_at)
$$;

create function internal.read_collaboration_receipt(p_name text) returns jsonb
language sql stable security definer set search_path = public as $$
  select internal.collaboration_receipt(d, b) from board_collaboration_documents d join boards b on b.id = d.board_id
  where d.name = p_name
$$;
