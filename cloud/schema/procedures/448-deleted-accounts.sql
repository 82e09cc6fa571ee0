-- Gives the owner or team of each project a copy of the pictures that the account has added to it. They are stored with the
-- account, which may delete them.
create function internal.hand_over_pictures(p_account uuid, p_board_id text default null) returns void
language plpgsql security definer set search_path = public as $$
declare
  v_board record;
  v_picture api.asset_objects;
begin
  for v_board in
    select b.id, b.user_id, w.org_id from boards b
    join projects_v2 w on w.id = b.real_project_id and num_nonnulls(b.user_id, w.org_id) = 1
    where b.id = coalesce(p_board_id, b.id) and b.user_id is distinct from p_account
      and b.id in (select board_id from api.board_pictures where user_id = p_account)
  loop
    for v_picture in
      select o.* from api.board_pictures p join api.asset_objects o on o.owner_user_id = p.user_id and o.asset_id = p.asset_id
      where p.board_id = v_board.id and p.user_id = p_account and exists (select from api.objects where key = o.object_key)
    loop
      perform internal.store_picture_for(v_picture, v_board.user_id, v_board.org_id);
      perform internal.put_pictures_on_board(v_board.id, v_board.user_id, array[v_picture.asset_id]);
      insert into api.team_board_assets (board_id, asset_id)
      select v_board.id, v_picture.asset_id where v_board.org_id is not null on conflict do nothing;
    end loop;
  end loop;
end $$;

-- Former members can no longer be asked for their pictures, so the owner could not cut or copy them anymore.
create function internal.keep_pictures_of_member() returns trigger language plpgsql as $$
begin
  perform internal.hand_over_pictures(new.member_user_id, new.board_id);
  return null;
end $$;
create trigger keep_pictures after update of status on board_memberships
  for each row when (old.status = 'active' and new.status = 'revoked') execute function internal.keep_pictures_of_member();

-- Keeps the work of an account on the projects of other people. Call this before deleting the stored objects of the account.
create function internal.leave_work_on_projects(p_account uuid) returns void
language plpgsql security definer set search_path = public as $$
begin
  perform internal.hand_over_image_documents(p_account);
  perform internal.hand_over_pictures(p_account);
  -- Comments stay too, and people can only read pictures with a reference.
  update api.asset_references r set user_id = b.user_id from boards b
  where b.id = r.board_id and r.user_id = p_account and r.ref_type = 'board_review_comment' and b.user_id is distinct from p_account;
end $$;
