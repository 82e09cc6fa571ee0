-- The history of a team. All members can read it, but external editors can't.

create function internal.require_organization_member(p_organization_id text) returns void
language plpgsql stable security definer set search_path = public as $$
begin
  if not exists (select from organization_members where organization_id = p_organization_id and user_id = auth.uid()) then
    raise exception 'team_history_access_denied' using errcode = '42501';
  end if;
end $$;

create function internal.organization_history_item(p_entry organization_history) returns jsonb language sql stable as $$
  select jsonb_build_object('historyId', p_entry.id, 'organizationId', p_entry.organization_id,
    'projectId', p_entry.project_id, 'boardFolderId', p_entry.board_folder_id, 'boardId', p_entry.board_id,
    'actorUserId', p_entry.actor_user_id, 'historyFeature', p_entry.history_feature,
    'historySurface', p_entry.history_surface, 'displayLabel', p_entry.display_label, 'type', p_entry.type,
    'status', p_entry.status, 'createdAt', p_entry.created_at)
$$;

-- Returns the newest entries first. The cursor is the last entry of the page, or null if there are no older ones.
create function team_plan_phase4_m2_list_organization_history(
  organization_id text, "limit" integer, cursor_created_at timestamptz default null, cursor_history_id text default null
) returns jsonb language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_answer jsonb;
begin
  perform internal.require_organization_member($1);
  with found as (
    select e.* from organization_history e
    where e.organization_id = $1 and ($4 is null or (e.created_at, e.id) < ($3, $4))
    order by e.created_at desc, e.id desc limit least(greatest($2, 1), 50) + 1
  ), page as (
    select found::organization_history as entry, row_number() over (order by created_at desc, id desc) as place from found
  )
  select jsonb_build_object('schemaVersion', 1, 'organizationId', $1,
    'items', coalesce(jsonb_agg(internal.organization_history_item(entry) order by place) filter (where place <= $2), '[]'),
    'nextCursor', case when count(*) > $2 then (select jsonb_build_object(
      'createdAt', (entry).created_at, 'historyId', (entry).id) from page where place = $2) end)
  into v_answer from page;
  return v_answer;
end $$;

create function team_plan_read_organization_history_details(organization_id text, history_ids text[]) returns jsonb
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_items jsonb;
begin
  perform internal.require_organization_member($1);
  select jsonb_agg(internal.organization_history_item(e) || jsonb_build_object(
    -- An entry can't be restored without its file, so the recipe is omitted too.
    'recipe', case when o.id is not null then e.recipe end,
    'result', case when o.id is not null then jsonb_build_object('assetId', o.asset_id, 'mimeType', o.mime_type,
      'fileExt', o.file_ext, 'sizeBytes', o.size_bytes) end) order by asked.place)
  into v_items
  from unnest($2) with ordinality as asked (id, place)
  join organization_history e on e.id = asked.id and e.organization_id = $1
  left join api.asset_objects o on o.owner_organization_id = $1 and o.asset_id = e.result_asset_id;
  if jsonb_array_length(coalesce(v_items, '[]')) <> cardinality($2) or cardinality($2) > 50 then
    raise exception 'team_history_details_not_found' using errcode = 'P0002';
  end if;
  return jsonb_build_object('schemaVersion', 1, 'organizationId', $1, 'items', v_items);
end $$;

-- The window that shows a new 3D model sends a picture of it. Only the first one is stored.
create function team_ai_attach_threed_history_thumbnail(p_organization_id text, p_history_id text, p_thumbnail_asset_id text)
returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_present text;
begin
  perform internal.require_organization_member(p_organization_id);
  select recipe ->> 'thumbnailAssetId' into v_present from organization_history
  where id = p_history_id and organization_id = p_organization_id and recipe ->> 'feature' = 'threed' for update;
  if not found then
    raise exception 'team_history_details_not_found' using errcode = 'P0002';
  end if;
  if v_present <> p_thumbnail_asset_id then
    raise exception 'team_history_thumbnail_already_set' using errcode = '23505';
  end if;
  if not exists (select from api.asset_objects where owner_organization_id = p_organization_id and asset_id = p_thumbnail_asset_id) then
    raise exception 'team_history_thumbnail_not_found' using errcode = 'P0002';
  end if;
  update organization_history set recipe = recipe || jsonb_build_object('thumbnailAssetId', p_thumbnail_asset_id)
  where id = p_history_id;
  return jsonb_build_object('schemaVersion', 1, 'organizationId', p_organization_id, 'historyId', p_history_id,
    'thumbnailAssetId', p_thumbnail_asset_id, 'idempotent', v_present is not null);
end $$;

-- Stores a tile picture that a member's computer has drawn. The same operation id can be sent again.
create function team_tile_manager_commit_result(
  p_board_id text, p_operation_id uuid, p_source_asset_id text, p_result_asset_object_id uuid, p_recipe jsonb
) returns jsonb language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
  v_id text := 'team_tile_' || replace(p_operation_id::text, '-', '');
  v_board boards;
  v_organization text;
  v_result api.asset_objects;
  v_entry organization_history;
begin
  select organization_id into v_organization from internal.team_rights(p_board_id, v_account)
  where authority_kind = 'team_member' and may_edit;
  if not found then
    raise exception 'team_history_access_denied' using errcode = '42501';
  end if;
  select * into v_board from boards where id = p_board_id;
  select * into v_result from api.asset_objects where id = p_result_asset_object_id and owner_organization_id = v_organization;
  if not found or p_recipe ->> 'feature' is distinct from 'tile_manager'
    or p_recipe ->> 'sourceAssetId' is distinct from p_source_asset_id
    or not exists (select from internal.team_object(p_board_id, v_account, p_source_asset_id)) then
    raise exception 'team_tile_result_invalid' using errcode = '22023';
  end if;
  insert into organization_history
  values (v_id, v_organization, v_board.real_project_id, v_board.board_folder_id, p_board_id, v_account, 'tile_manager', 'texture',
    'Tile Manager', 'TILE_MANAGER', 'success', p_recipe, v_result.asset_id, now())
  on conflict (id) do nothing returning * into v_entry;
  if v_entry.id is null and not exists (
    select from organization_history where id = v_id and actor_user_id = v_account and board_id = p_board_id
      and recipe = p_recipe and result_asset_id = v_result.asset_id) then
    raise exception 'team_tile_operation_conflict' using errcode = '23505';
  end if;
  return jsonb_build_object('schemaVersion', 1, 'organizationId', v_organization, 'projectId', v_board.real_project_id,
    'boardId', p_board_id, 'operationId', p_operation_id, 'historyId', v_id, 'sourceAssetId', p_source_asset_id,
    'resultAssetId', v_result.asset_id, 'idempotent', v_entry.id is null);
end $$;
