-- Programs never escape the characters of an id, but somebody could do so to hide the id of a private picture until its
-- owner saves the content again. Only jsonb resolves such escapes, and it fails for content with null characters.
create function internal.text_with_plain_ids(value anyelement) returns text language sql stable as $$
  select case when value::text ~ '\\u00[2-7]' then value::text::jsonb::text else value::text end
$$;

-- Returns all asset ids in a JSON value, including duplicates.
create function internal.asset_ids_in(value anyelement) returns setof text language sql stable as $$
  select found[1] from regexp_matches(internal.text_with_plain_ids(value), '"(?:tarvexbrd-asset:)?([0-9a-f]{64})"', 'g') as found
$$;

-- Also returns ids that are only part of a text, for example between spaces, which programs remove when they save the content
-- again.
create function internal.asset_ids_within(value anyelement) returns setof text language sql stable as $$
  select distinct found[1] from regexp_matches(
    regexp_replace(internal.text_with_plain_ids(value), '\\(u[0-9a-f]{4}|.)', ' ', 'gi'), '[0-9a-f]{64,}', 'g') as found
  where length(found[1]) = 64
$$;

-- Returns the pictures in those fields of board content that contain pictures, such as `assetId`. Use this, and not
-- `asset_ids_in`, to decide which pictures somebody has added: programs also save texts of other people, for example the titles
-- of links, and somebody may have hidden the id of a private picture there. `picturesInFields` reads the same fields.
create function internal.pictures_in_fields(value anyelement) returns setof text language sql stable as $$
  select found[1] from regexp_matches(internal.text_with_plain_ids(value),
    '(?:asset_?ids?|"(?:references|left|back|right))"\s*:\s*("[^"]*"|\[[^][{}]*\])', 'gi') as field,
    regexp_matches(field[1], '"([0-9a-f]{64})"', 'g') as found
$$;

-- Pages contain pictures only as the addresses of images.
create function internal.pictures_on_page(content json) returns setof text language sql stable as $$
  select found[1] from regexp_matches(internal.text_with_plain_ids(content), '"url"\s*:\s*"tarvexbrd-asset:([0-9a-f]{64})"', 'g') as found
$$;

-- Updates the asset references of a project from its saved content. Each save marks them as outdated; copies need
-- current ones. The pictures of a deleted board (canvas) are kept as long as it can be restored.
create function internal.settle_board_references(board text) returns void language plpgsql as $$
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
    from public.board_canvases, json_array_elements(nodes_json) as node, internal.asset_ids_in(node) as asset_id
    where board_canvases.board_id = board and coalesce(deleted_at, now()) > now() - interval '30 days'
    group by node ->> 'id', asset_id;
  insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id, uses)
    select 'board_global_reference', format('board:%s:global', board), asset_id, owner, board, count(*)
    from (
      select json_build_array(global_references_json, object_analysis_json, draw_strokes_map_json) as rest
      from public.board_canvases where board_canvases.board_id = board and coalesce(deleted_at, now()) > now() - interval '30 days'
      union all
      select json_build_array(thumbnail_asset_id, planning_json) from public.boards where id = board
    ) as bodies, internal.asset_ids_in(rest) as asset_id
    group by asset_id;
  update public.boards set references_synced_revision = revision where id = board;
end $$;

-- Adds pictures to a project. Everybody who sees the project can then read them from the storage of this account.
create function internal.put_pictures_on_board(p_board_id text, p_account uuid, p_asset_ids text[]) returns void
language sql set search_path = public as $$
  insert into api.board_pictures (board_id, asset_id, user_id)
  select distinct p_board_id, asset_id, p_account from unnest(p_asset_ids) as asset_id
  where p_account is not null on conflict do nothing
$$;

-- Returns those of the pictures that the project can't show, because nobody who has added them can read them. A member may
-- have added the id of somebody else's private picture.
create function internal.closed_pictures(p_board_id text, p_asset_ids text[]) returns setof text
language plpgsql stable set search_path = public as $$
begin
  return query select p.asset_id from api.board_pictures p where p.board_id = p_board_id and p.asset_id = any(p_asset_ids)
  except select p.asset_id from api.board_pictures p
  where p.board_id = p_board_id and p.asset_id = any(p_asset_ids) and (
    exists (select from api.asset_objects o where o.owner_user_id = p.user_id and o.asset_id = p.asset_id)
    or exists (select from api.team_board_assets t where t.board_id = p.board_id and t.asset_id = p.asset_id)
    or exists (select from internal.team_object(p.board_id, p.user_id, p.asset_id)));
end $$;

-- Adds the pictures of content that the account saves or copies, but may not have written itself. Closed pictures stay
-- closed. Otherwise, a member could add the id of the owner's private picture, and read it as soon as the owner makes a copy.
create function internal.put_pictures_of_content(p_board_id text, p_account uuid, p_asset_ids text[]) returns void
language sql set search_path = public as $$
  select internal.put_pictures_on_board(p_board_id, p_account, array(
    select unnest(p_asset_ids) except select internal.closed_pictures(p_board_id, p_asset_ids)))
$$;

-- Keeps pictures closed whose ids the account has written without having them. Otherwise, the next person who saves the
-- content would seem to have added them. Pictures that the account can read stay out: this would open them.
create function internal.note_ids_of_others(p_board_id text, p_account uuid, p_content json) returns void
language plpgsql set search_path = public as $$
begin
  perform internal.put_pictures_on_board(p_board_id, p_account, array(
    select written from internal.asset_ids_within(p_content) as written
    where not exists (select from api.board_pictures where board_id = p_board_id and asset_id = written)
      and not exists (select from api.asset_objects where owner_user_id = p_account and asset_id = written)
      and not exists (select from internal.team_object(p_board_id, p_account, written))));
end $$;

-- Records the pictures that an edit adds to a shared board. `p_new_ids` are all ids that the board did not contain before,
-- including those in texts. If a text already contained the id of an added picture, somebody else may have planted it.
create function internal.put_pictures_of_edit(p_board_id text, p_account uuid, p_asset_ids text[], p_new_ids text[]) returns void
language plpgsql set search_path = public as $$
begin
  -- Most edits, such as moves, contain no pictures. They must stay fast.
  if p_asset_ids = '{}' and p_new_ids = '{}' then
    return;
  end if;
  perform internal.put_pictures_of_content(p_board_id, p_account, array(select unnest(p_asset_ids) except select unnest(p_new_ids)));
  perform internal.put_pictures_on_board(p_board_id, p_account, array(select unnest(p_asset_ids) intersect select unnest(p_new_ids)));
  perform internal.note_ids_of_others(p_board_id, p_account, to_json(p_new_ids));
end $$;

-- The pictures that were added to a private project belong to its owner. Register them before other people get access.
-- Leave out those that a member added while the project was shared: a member who only knew the id of the owner's picture
-- could otherwise read it when sharing starts again.
create function internal.put_own_pictures_on_board(board text) returns void language plpgsql set search_path = public as $$
begin
  perform internal.settle_board_references(board);
  perform internal.put_pictures_on_board(board, user_id, array(
    select internal.pictures_in_fields(json_build_object('thumbnailAssetId', thumbnail_asset_id, 'planning', planning_json))
    union
    select internal.pictures_in_fields(json_build_array(nodes_json, global_references_json, object_analysis_json, draw_strokes_map_json))
    from board_canvases where board_id = board
    except select asset_id from api.board_pictures where board_id = board))
  from boards where id = board;
  perform internal.place_own_image_documents(board);
end $$;

-- Gives access to the pictures of a copy, because people who can copy a project can see its pictures anyway. They are
-- read from the storage of people who share both projects. Closed pictures stay closed.
create function internal.keep_pictures_of_copy(p_asset_ids text[], p_from_board_id text, p_to_board_id text) returns void
language sql set search_path = public as $$
  insert into api.board_pictures (board_id, asset_id, user_id)
  select p_to_board_id, asset_id, user_id from api.board_pictures
  where board_id = p_from_board_id and asset_id = any(p_asset_ids)
    and (user_id in (select internal.board_contributors(p_to_board_id))
      or asset_id in (select internal.closed_pictures(p_from_board_id, p_asset_ids)))
  on conflict do nothing;
  insert into api.team_board_assets (board_id, asset_id)
  select p_to_board_id, asset_id from api.team_board_assets
  where board_id = p_from_board_id and asset_id = any(p_asset_ids) on conflict do nothing
$$;

-- Returns the stored objects of a project's pictures.
create function internal.objects_on_board(board text) returns setof api.asset_objects language sql stable as $$
  select object.* from api.board_pictures as picture
  join api.asset_objects as object on object.owner_user_id = picture.user_id and object.asset_id = picture.asset_id
  where picture.board_id = board
$$;

create function internal.forget_references() returns trigger language plpgsql security definer set search_path = public as $$
begin
  delete from api.asset_references where board_id = old.id;
  return null;
end $$;
create trigger forget_references after delete on boards for each row execute function internal.forget_references();
