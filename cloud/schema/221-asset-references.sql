-- What uses which asset. Boards are entered from their saved bodies; whatever else keeps an asset (history, library)
-- enters itself under a type and an id of its own.
create table api.asset_references (
  ref_type text not null,
  ref_id text not null,
  asset_id text not null,
  user_id uuid references auth.users on delete cascade,
  board_id text,
  node_id text,
  uses bigint not null default 1,
  primary key (ref_type, ref_id, asset_id)
);
create index on api.asset_references (asset_id);
create index on api.asset_references (board_id);

-- Requests that settled the references of a board revision, so that a repeated one is recognised.
create table api.board_reference_writes (
  idempotency_key text primary key,
  board_id text not null,
  written_at timestamptz not null default now()
);

-- Who may see a board. Every way of sharing boards adds its people here.
create function api.board_people(board text) returns setof uuid language plpgsql stable as $$
begin
  return query select user_id from public.boards where id = board and user_id is not null and deleted_at is null;
end $$;

-- Every text of a JSON value that has the form of an asset id, as often as it stands there. The value stays as it was
-- saved: as jsonb, a body with a null character would be refused.
create function api.asset_ids_in(value anyelement) returns setof text language sql stable as $$
  select found[1] from regexp_matches(value::text, '"([0-9a-f]{64})"', 'g') as found
$$;

-- Brings a board's references up to its saved body. Saving clears the mark; the copy of a board needs it.
create function api.settle_board_references(board text) returns void language plpgsql as $$
declare
  owner uuid;
begin
  select user_id into owner from public.boards
    where id = board and references_synced_revision is distinct from revision for update;
  if not found then
    return;
  end if;
  delete from api.asset_references where board_id = board and ref_type in ('board_node', 'board_global_reference');
  insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id, node_id, uses)
    select 'board_node', format('board:%s:node:%s', board, node ->> 'id'), asset_id, owner, board, node ->> 'id', count(*)
    from public.board_canvases, json_array_elements(nodes_json) as node, api.asset_ids_in(node) as asset_id
    where board_canvases.board_id = board and deleted_at is null
    group by node ->> 'id', asset_id;
  insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id, uses)
    select 'board_global_reference', format('board:%s:global', board), asset_id, owner, board, count(*)
    from (
      select json_build_array(global_references_json, object_analysis_json, draw_strokes_map_json) as rest
      from public.board_canvases where board_canvases.board_id = board and deleted_at is null
      union all
      select json_build_array(thumbnail_asset_id, planning_json) from public.boards where id = board
    ) as bodies, api.asset_ids_in(rest) as asset_id
    group by asset_id;
  update public.boards set references_synced_revision = revision where id = board;
end $$;
