-- Keeps the work of an account on the projects of other people. Its pictures and image documents there are stored with
-- the account and would be deleted with it, so the owner or team of each project gets copies. Call this before deleting
-- the stored objects of the account.
create function internal.leave_work_on_projects(p_account uuid) returns void
language plpgsql security definer set search_path = public as $$
declare
  v_picture record;
begin
  perform internal.hand_over_image_documents(p_account);
  for v_picture in
    select p.board_id, b.user_id as heir, w.org_id, o.asset_id, o.object_key, o.file_ext, o.mime_type, o.size_bytes
    from api.board_pictures p
    join boards b on b.id = p.board_id and b.user_id is distinct from p_account
    join projects_v2 w on w.id = b.real_project_id and num_nonnulls(b.user_id, w.org_id) = 1
    join api.asset_objects o on o.owner_user_id = p_account and o.asset_id = p.asset_id
    where p.user_id = p_account and exists (select from api.objects where key = o.object_key)
  loop
    insert into api.asset_objects (asset_id, owner_user_id, owner_organization_id, object_key, file_ext, mime_type, size_bytes)
    values (v_picture.asset_id, v_picture.heir, v_picture.org_id,
      case when v_picture.heir is null then format('organizations/%s/%s.%s', v_picture.org_id, v_picture.asset_id, v_picture.file_ext)
        else replace(v_picture.object_key, p_account::text, v_picture.heir::text) end,
      v_picture.file_ext, v_picture.mime_type, v_picture.size_bytes)
    on conflict do nothing;
    -- Also restores the file of an existing entry if it is missing.
    insert into api.objects (bucket, key, sha256, size, content_type, cache_control)
    select source.bucket, kept.object_key, source.sha256, source.size, source.content_type, source.cache_control
    from api.objects source, api.asset_objects kept
    where source.key = v_picture.object_key and kept.asset_id = v_picture.asset_id
      and (kept.owner_user_id = v_picture.heir or kept.owner_organization_id = v_picture.org_id)
    on conflict do nothing;
    perform internal.put_pictures_on_board(v_picture.board_id, v_picture.heir, array[v_picture.asset_id]);
    insert into api.team_board_assets (board_id, asset_id)
    select v_picture.board_id, v_picture.asset_id where v_picture.org_id is not null
    on conflict do nothing;
  end loop;

  -- Comments stay too, and people can only read pictures with a reference.
  update api.asset_references r set user_id = b.user_id from boards b
  where b.id = r.board_id and r.user_id = p_account and r.ref_type = 'board_review_comment' and b.user_id is distinct from p_account;
end $$;
