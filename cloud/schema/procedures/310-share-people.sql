-- Common procedures for sharing projects and folders: finding people and notifying them.

-- Programs reject a whole list if one id or text is invalid, so all values must be checked before others receive them.
-- Texts are trimmed and measured as in the programs, in UTF-16 code units.
create function internal.is_client_id(p_id uuid) returns boolean language sql immutable as $$
  select coalesce(p_id::text ~ '^.{14}[1-5].{4}[89ab]', false)
$$;

create function internal.trimmed(p_text text) returns text language sql immutable as $$
  select btrim(p_text, E' \t\n\x0b\f\r\u00a0\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u2028\u2029\u202f\u205f\u3000\ufeff')
$$;

-- Returns null for blank text.
create function internal.label(p_text text, p_longest integer) returns text language sql immutable as $$
  select nullif(internal.trimmed(left(head, greatest(p_longest - regexp_count(head, '[\U00010000-\U0010ffff]'), p_longest / 2))), '')
  from left(internal.trimmed(p_text), p_longest) as head
$$;

-- Returns the name that everybody may see. After a sign-up by mail, the address is used as the name, so omit its domain.
create function internal.public_name(p_display_name text) returns text language sql immutable as $$
  select internal.label(split_part(p_display_name, '@', 1), 120)
$$;

-- Returns whether an account may see the address of another one: they share a project, or are in the same team. External
-- editors of a team's project may not.
create function internal.may_see_address(p_account uuid, p_other uuid) returns boolean
language sql stable security definer set search_path = public as $$
  select p_account = p_other
    or exists (select from organization_members one join organization_members other using (organization_id)
      where one.user_id = p_account and other.user_id = p_other)
    or exists (
      select from (
        select id, user_id as account from boards where user_id in (p_account, p_other) and deleted_at is null
        union all
        select board_id, member_user_id from board_memberships where member_user_id in (p_account, p_other) and status = 'active'
      ) as people group by id having count(*) > 1)
$$;

-- Finds accounts by their name or address. Exact matches come first. Any part is enough for people whose address the account
-- may see. All others need the whole name, or the address up to its "@". Otherwise, typing a few letters would list the
-- addresses of strangers.
create function internal.find_people(p_query text, p_account uuid, p_limit integer)
returns table (user_id uuid, display_name text, email text, avatar_source_url text, match_kind text)
language sql stable security definer set search_path = public as $$
  select u.id, internal.label(p.display_name, 120), u.email, p.avatar_source_url, found.kind
  from auth.users u left join profiles p on p.id = u.id
  cross join lateral (select case
    when u.email = lower(p_query) then 'exact_email'
    when lower(trim(p.display_name)) = lower(p_query) then 'exact_name'
    when p_query like '_%@%' and starts_with(u.email, lower(p_query)) then 'email_prefix'
    when strpos(u.email, lower(p_query)) > 0 and internal.may_see_address(p_account, u.id) then 'email_prefix'
    when strpos(lower(p.display_name), lower(p_query)) > 0 and internal.may_see_address(p_account, u.id) then 'name_prefix'
    end as kind) as found
  where found.kind is not null and u.id <> p_account and u.email is not null and u.email_confirmed_at is not null
  order by array_position(array['exact_email', 'exact_name', 'email_prefix', 'name_prefix'], found.kind), u.email
  limit p_limit
$$;

create function internal.account_of_email(p_email text) returns uuid
language sql stable security definer set search_path = public as $$
  select id from auth.users where email = lower(p_email) and email_confirmed_at is not null
$$;

create function internal.invite_state(p_status text, p_expires_at timestamptz) returns text language sql stable as $$
  select case when p_status = 'pending' and p_expires_at <= now() then 'expired' else p_status end
$$;

create function internal.require_expiry(p_expires_at timestamptz, p_code text) returns void language plpgsql stable as $$
begin
  if p_expires_at is null or p_expires_at <= now() or p_expires_at > now() + interval '1 year' then
    raise exception '%', p_code using errcode = '22023';
  end if;
end $$;

create function internal.tell_invitee() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_account(coalesce(new.invitee_user_id, old.invitee_user_id), 'board_invite_inbox_changed');
  return null;
end $$;
create trigger tell_invitee after insert or update or delete on board_invites
for each row execute function internal.tell_invitee();
-- Deleting a folder deletes its invitations.
create trigger tell_invitee after insert or update or delete on project_invites
for each row execute function internal.tell_invitee();

-- Also notifies the owner, because a member may have joined or left.
create function internal.tell_board_people() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_account(account, 'personal_board_catalog_changed')
  from (select new.member_user_id union select user_id from boards where id = new.board_id) as people (account);
  return null;
end $$;
create trigger tell_board_people after insert or update on board_memberships
  for each row execute function internal.tell_board_people();

-- Notifies the other people of a project when its name or its list of boards changes, and when it is deleted or restored:
-- they may still have it open.
create function internal.tell_members() returns trigger language plpgsql security definer set search_path = public as $$
declare
  v_board text := case when tg_table_name = 'boards' then new.id else to_jsonb(new) ->> 'board_id' end;
begin
  perform internal.tell_account(account, 'personal_board_catalog_changed') from internal.board_members(v_board) as account
  where account is distinct from auth.uid();
  return null;
end $$;
create trigger tell_members after update on boards for each row
when (new.user_id is not null and (old.name, old.deleted_at) is distinct from (new.name, new.deleted_at))
execute function internal.tell_members();
create trigger tell_members_of_canvas after insert on board_canvases for each row execute function internal.tell_members();
create trigger tell_members_of_changed_canvas after update on board_canvases for each row
when ((old.name, old.position, old.deleted_at) is distinct from (new.name, new.position, new.deleted_at))
execute function internal.tell_members();

create function internal.tell_owner() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_account(user_id, 'personal_board_catalog_changed') from boards where id = new.board_id and user_id is not null;
  return null;
end $$;
create trigger tell_owner after insert or update on board_share_settings for each row execute function internal.tell_owner();
create trigger tell_owner_of_declined_invite after update on board_invites
  for each row when (new.status = 'declined') execute function internal.tell_owner();

-- Notifies the owner when somebody declines an invitation to a folder, joins it or leaves it. Otherwise, the share dialog
-- would still show the invitation.
create function internal.tell_folder_owner() returns trigger language plpgsql security definer set search_path = public as $$
begin
  perform internal.tell_account(user_id, 'personal_board_catalog_changed') from projects where id = new.project_id;
  return null;
end $$;
create trigger tell_owner_of_declined_invite after update on project_invites
  for each row when (new.status = 'declined') execute function internal.tell_folder_owner();
create trigger tell_folder_owner after insert or update on project_memberships
  for each row execute function internal.tell_folder_owner();
