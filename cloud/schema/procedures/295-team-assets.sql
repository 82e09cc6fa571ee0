-- Finalizes uploads whose picture is shown by a saved board or page, and stores the revision of that save.
create function internal.finalize_team_uploads(p_ref_ids text[]) returns void
language plpgsql security definer set search_path = public as $$
declare
  v_upload api.team_asset_uploads;
  v_document board_collaboration_documents;
begin
  for v_upload in
    select upload.* from api.team_asset_uploads as upload join api.asset_references as shown using (ref_type, ref_id, asset_id)
    where upload.ref_id = any (p_ref_ids) and state = 'verified' for update of upload
  loop
    select * into v_document from board_collaboration_documents where board_id = v_upload.board_id order by updated_at desc limit 1;
    update api.team_asset_uploads set state = 'finalized',
      store_id = case when ref_type = 'board_node' then coalesce(
        substring(v_document.document_id from '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}')::uuid, reference_id) end,
      state_revision = coalesce(case when ref_type = 'board_node' then v_document.state_revision
        else (select revision from pages where id = target_id) end, 0)
    where id = v_upload.id;
  end loop;
end $$;

create function internal.finalize_shown_uploads() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.finalize_team_uploads(array(select ref_id from saved));
  return null;
end $$;
create trigger finalize_shown_uploads after insert on api.asset_references
  referencing new table as saved for each statement execute function internal.finalize_shown_uploads();

-- Returns the team's stored object of a file if the account may read it through this project. Members can see all
-- projects of their team.
create function internal.team_object(p_board_id text, p_account uuid, p_asset_id text) returns setof api.asset_objects
language sql stable security definer set search_path = public as $$
  select object.* from internal.team_rights(p_board_id, p_account) as rights
  join api.asset_objects as object on object.owner_organization_id = rights.organization_id and object.asset_id = p_asset_id
  where rights.authority_kind = 'team_member'
    or exists (select from api.team_board_assets where board_id = p_board_id and asset_id = p_asset_id)
$$;
