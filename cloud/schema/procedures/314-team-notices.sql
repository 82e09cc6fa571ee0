-- Notifies windows when the people, folders or projects of a team change, so that they reload their lists. People who
-- have just lost access are notified too, because their windows must close the team's data.

create function internal.tell_team(p_organization_id text, p_kind text default 'team_folder_catalog_changed') returns void
language sql security definer set search_path = public as $$
  select internal.tell_account(user_id, p_kind) from organization_members where organization_id = p_organization_id
$$;

create function internal.tell_email(p_email text) returns void language sql security definer set search_path = public as $$
  select internal.tell_account(id, 'board_invite_inbox_changed') from auth.users where email = p_email
$$;

create function internal.tell_of_member() returns trigger language plpgsql security definer set search_path = public as $$
begin
  if tg_op = 'DELETE' then
    perform internal.tell_account(old.user_id, 'team_folder_catalog_changed');
  end if;
  perform internal.tell_team(coalesce(new.organization_id, old.organization_id));
  return null;
end $$;
create trigger tell_of_member after insert or update or delete on organization_members
for each row execute function internal.tell_of_member();

create function internal.tell_of_organization() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_team(new.id);
  return null;
end $$;
create trigger tell_of_new_name after update on organizations
for each row when (old.name <> new.name) execute function internal.tell_of_organization();

create function internal.tell_of_transfer() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_team(new.organization_id);
  return null;
end $$;
create trigger tell_of_transfer after insert or update on organization_owner_transfers
for each row execute function internal.tell_of_transfer();

create function internal.tell_of_invite() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_email(coalesce(new.email, old.email));
  perform internal.tell_team(coalesce(new.organization_id, old.organization_id));
  return null;
end $$;
-- Deleting a team deletes its invitations.
create trigger tell_of_invite after insert or update or delete on organization_invites
for each row execute function internal.tell_of_invite();

create function internal.tell_of_team_folder() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_team(org_id) from projects_v2 where id = coalesce(new.project_id, old.project_id) and org_id is not null;
  return null;
end $$;
create trigger tell_of_team_folder after insert or delete on board_folders
for each row execute function internal.tell_of_team_folder();
create trigger tell_of_renamed_team_folder after update on board_folders
for each row when (old.name <> new.name) execute function internal.tell_of_team_folder();

create function internal.tell_of_team_board() returns trigger language plpgsql security definer set search_path = public as $$
declare
  v_board boards := coalesce(new, old);
  v_kind text := case when tg_op = 'UPDATE' and old.name <> new.name then 'team_board_name_changed' else 'team_folder_catalog_changed' end;
begin
  perform internal.tell_team(org_id, v_kind) from projects_v2 where id = v_board.real_project_id;
  perform internal.tell_account(user_id, v_kind) from board_external_editors where board_id = v_board.id;
  return null;
end $$;
create trigger tell_of_new_team_board after insert on boards
for each row when (new.user_id is null) execute function internal.tell_of_team_board();
create trigger tell_of_deleted_team_board after delete on boards
for each row when (old.user_id is null) execute function internal.tell_of_team_board();
create trigger tell_of_changed_team_board after update on boards
for each row when (new.user_id is null
  and (old.name, old.board_folder_id, old.deleted_at) is distinct from (new.name, new.board_folder_id, new.deleted_at))
execute function internal.tell_of_team_board();

create function internal.tell_of_external_editor() returns trigger language plpgsql security definer set search_path = public as $$
declare
  v_editor board_external_editors := coalesce(new, old);
begin
  perform internal.tell_account(v_editor.user_id, 'team_folder_catalog_changed');
  perform internal.tell_team(w.org_id) from boards b join projects_v2 w on w.id = b.real_project_id where b.id = v_editor.board_id;
  return null;
end $$;
create trigger tell_of_external_editor after insert or update or delete on board_external_editors
for each row execute function internal.tell_of_external_editor();

create function internal.tell_of_external_invite() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_email(coalesce(new.email, old.email));
  perform internal.tell_team(w.org_id) from boards b join projects_v2 w on w.id = b.real_project_id
  where b.id = coalesce(new.board_id, old.board_id);
  return null;
end $$;
create trigger tell_of_external_invite after insert or update or delete on board_external_invites
for each row execute function internal.tell_of_external_invite();

-- Invitations to a project are hidden while it is in the trash.
create function internal.tell_invited_people() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_account(invitee_user_id, 'board_invite_inbox_changed') from board_invites
  where board_id = new.id and status = 'pending';
  perform internal.tell_email(email) from board_external_invites where board_id = new.id and status = 'pending';
  return null;
end $$;
create trigger tell_invited_people after update on boards
for each row when ((old.name, old.deleted_at) is distinct from (new.name, new.deleted_at))
execute function internal.tell_invited_people();
