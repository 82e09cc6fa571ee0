-- People who share a folder become members of each shared project in it. Their invitation to the folder counts as their
-- invitation to the project, unless they have left the project or were removed from it after the invitation was sent.

create function internal.admit_folder_editors(p_project_id text, p_board_id text default null, p_account uuid default null)
returns void language sql security definer set search_path = public as $$
  insert into board_memberships as m (board_id, member_user_id, source_invite_id)
  select b.id, e.member_user_id, e.source_invite_id
  from project_memberships e join projects f on f.id = e.project_id join boards b on b.project_id = f.id and b.user_id = f.user_id
  where e.project_id = p_project_id and e.status = 'active' and internal.sharing_mode(b.id) = 'shared'
    and b.id = coalesce(p_board_id, b.id) and e.member_user_id = coalesce(p_account, e.member_user_id)
  on conflict (board_id, member_user_id) do update set status = 'active', source_invite_id = excluded.source_invite_id,
    state_version = m.state_version + 1, accepted_at = now(), left_at = null, updated_at = now()
  where m.status = 'revoked' and (m.left_at is null or m.left_at < (
    select coalesce(i.created_at, e.accepted_at)
    from project_memberships e left join project_invites i on i.id = e.source_invite_id
    where e.project_id = p_project_id and e.member_user_id = m.member_user_id and e.status = 'active'))
$$;

create function internal.follow_sharing_mode() returns trigger language plpgsql security definer set search_path = public as $$
begin
  if new.sharing_mode = 'shared' and (tg_op = 'INSERT' or old.sharing_mode <> 'shared') then
    perform internal.admit_folder_editors(project_id, id) from boards where id = new.board_id;
  end if;
  return null;
end $$;
create trigger follow_sharing_mode after insert or update on board_share_settings
  for each row execute function internal.follow_sharing_mode();

create function internal.follow_shared_folder() returns trigger language plpgsql security definer set search_path = public as $$
begin
  update board_memberships set status = 'revoked', state_version = state_version + 1, updated_at = now()
  where board_id = new.id and status = 'active'
    and source_invite_id in (select source_invite_id from project_memberships where project_id = old.project_id);
  perform internal.admit_folder_editors(new.project_id, new.id);
  return null;
end $$;
create trigger follow_shared_folder after update of project_id on boards
  for each row when (old.project_id <> new.project_id) execute function internal.follow_shared_folder();

create function internal.follow_folder_membership() returns trigger language plpgsql security definer set search_path = public as $$
begin
  if new.status = 'active' then
    perform internal.admit_folder_editors(new.project_id, null, new.member_user_id);
  else
    update board_memberships set status = 'revoked', state_version = state_version + 1, updated_at = now()
    where member_user_id = new.member_user_id and source_invite_id = new.source_invite_id and status = 'active'
      and board_id in (select id from boards where project_id = new.project_id);
  end if;
  return null;
end $$;
create trigger follow_folder_membership after insert or update of status on project_memberships
  for each row execute function internal.follow_folder_membership();

create function internal.own_project(p_project_id text) returns projects language sql security definer set search_path = public as $$
  select * from projects where id = p_project_id and user_id = internal.signed_in_account() for update
$$;

create function internal.name_of(p_account uuid) returns text language sql stable security definer set search_path = public as $$
  select coalesce(internal.label(p.display_name, 120), internal.label(u.email, 120))
  from auth.users u left join profiles p on p.id = u.id where u.id = p_account
$$;

create function search_project_invite_candidates(p_project_id text, p_query text, p_limit integer)
returns table (candidate_user_id uuid, display_name text, email_label text, match_kind text, availability text)
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
begin
  if coalesce(p_query, '') !~ '^([가-힣]{2}|.{3,120})$' then
    raise exception 'project_member_search_query_invalid' using errcode = '22023';
  end if;
  if p_limit is null or p_limit not between 1 and 10 then
    raise exception 'project_member_search_limit_invalid' using errcode = '22023';
  end if;
  if not exists (select from projects where id = p_project_id and user_id = v_account) then
    raise exception 'project_collaboration_project_unavailable';
  end if;
  return query select p.user_id, internal.name_of(p.user_id), p.email, p.match_kind, case
      when exists (select from project_memberships m where m.project_id = p_project_id and m.member_user_id = p.user_id and m.status = 'active')
        then 'member'
      when exists (select from project_invites i where i.project_id = p_project_id and i.invitee_user_id = p.user_id
        and internal.invite_state(i.status, i.expires_at) = 'pending') then 'pending'
      else 'available' end
    from internal.find_people(p_query, v_account, p_limit) as p;
end $$;

create function list_project_collaboration_members(p_project_id text)
returns table (member_kind text, user_id uuid, display_name text, email_label text, role text, status text, invite_id uuid,
  state_version integer, activity_at timestamptz)
language sql stable security definer set search_path = public as $$
  with own as (select * from projects where id = p_project_id and user_id = internal.signed_in_account()),
  people as (
    select 1 as place, 'owner' as kind, user_id as account, null as role, 'active' as status, null::uuid as invite, null::integer as version, updated_at
    from own
    union all
    select 2, 'member', m.member_user_id, m.role, m.status, m.source_invite_id, m.state_version, m.updated_at
    from project_memberships m join own on own.id = m.project_id where m.status = 'active'
    union all
    select 3, 'invite', i.invitee_user_id, i.role, i.status, i.id, null, i.created_at
    from project_invites i join own on own.id = i.project_id where internal.invite_state(i.status, i.expires_at) = 'pending'
  )
  select p.kind, p.account, internal.name_of(p.account), u.email, p.role, p.status, p.invite, p.version, p.updated_at
  from people p join auth.users u on u.id = p.account and u.email is not null order by p.place, u.email limit 500
$$;

-- Only the caller's own row contains the fields that are needed to leave the folder.
create function list_project_collaboration_profile_cards(p_project_id text)
returns table (user_id uuid, display_name text, avatar_source_url text, source_invite_id uuid, state_version integer)
language sql stable security definer set search_path = public as $$
  with people as (
    select user_id as account from projects where id = p_project_id
    union
    select member_user_id from project_memberships where project_id = p_project_id and status = 'active'
  )
  select account, internal.public_name(internal.name_of(account)), p.avatar_source_url, own.source_invite_id, own.state_version
  from people join auth.users u on u.id = account and u.email is not null left join profiles p on p.id = account
  left join project_memberships own on own.project_id = p_project_id and own.member_user_id = account and account = auth.uid()
  where auth.uid() in (select account from people) order by account = auth.uid() desc, 2 limit 500
$$;

create function list_project_share_inbox()
returns table (invite_id uuid, project_id text, project_name text, owner_user_id uuid, owner_display_name text, owner_email_label text,
  role text, expires_at timestamptz, created_at timestamptz)
language sql stable security definer set search_path = public as $$
  select i.id, f.id, coalesce(internal.label(f.name, 200), 'Untitled'), f.user_id, internal.name_of(f.user_id), u.email,
    i.role, i.expires_at, i.created_at
  from project_invites i join projects f on f.id = i.project_id join auth.users u on u.id = f.user_id and u.email is not null
  where i.invitee_user_id = auth.uid() and internal.invite_state(i.status, i.expires_at) = 'pending'
    and f.id = internal.label(f.id, 200)
  order by i.created_at desc limit 100
$$;

create function create_project_invite(p_project_id text, p_invitee_user_id uuid, p_role text, p_expires_at timestamptz, p_request_id uuid)
returns table (status text, project_id text, invitee_user_id uuid, role text, expires_at timestamptz, invite_id uuid)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_project projects := internal.own_project(p_project_id);
  v_invite project_invites;
  v_status text;
begin
  if not internal.is_client_id(p_request_id) then
    raise exception 'project_invite_request_id_required' using errcode = '22023';
  end if;
  if p_role is distinct from 'editor' then
    raise exception 'project_invite_role_invalid' using errcode = '22023';
  end if;
  select * into v_invite from project_invites where id = p_request_id;
  if found and (v_invite.project_id, v_invite.invitee_user_id, v_invite.expires_at) <> (p_project_id, p_invitee_user_id, p_expires_at) then
    raise exception 'project_invite_request_reused';
  end if;
  v_status := case
    when v_project.id is null then 'project_not_found'
    when v_invite.id is not null then internal.invite_state(v_invite.status, v_invite.expires_at)
    when p_invitee_user_id = v_project.user_id
      or not exists (select from auth.users where id = p_invitee_user_id and email_confirmed_at is not null) then 'invitee_unavailable'
    when exists (select from project_memberships where project_id = p_project_id and member_user_id = p_invitee_user_id and status = 'active')
      then 'member'
  end;
  if v_status is null then
    perform internal.require_expiry(p_expires_at, 'project_invite_expiry_invalid');
    update project_invites set status = 'revoked', updated_at = now()
    where project_id = p_project_id and invitee_user_id = p_invitee_user_id and status = 'pending';
    insert into project_invites (id, project_id, invitee_user_id, role, expires_at)
    values (p_request_id, p_project_id, p_invitee_user_id, p_role, p_expires_at) returning * into v_invite;
    v_status := 'pending';
  end if;
  if v_status in ('project_not_found', 'invitee_unavailable', 'member') then
    v_invite := null;
  end if;
  return query select v_status, p_project_id, case when v_status = 'member' then p_invitee_user_id else v_invite.invitee_user_id end,
    v_invite.role, v_invite.expires_at, v_invite.id;
end $$;

create function respond_project_invite(p_invite_id uuid, p_accept boolean)
returns table (status text, invite_id uuid, project_id text, owner_user_id uuid, member_user_id uuid, role text, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
  v_invite project_invites;
  v_member project_memberships;
  v_status text;
begin
  if p_accept is null then
    raise exception 'project_invite_response_invalid' using errcode = '22023';
  end if;
  perform from projects where id = (select project_id from project_invites where id = p_invite_id and invitee_user_id = v_account) for update;
  select * into v_invite from project_invites where id = p_invite_id and invitee_user_id = v_account for update;
  if not found then
    return query select 'invite_not_found', p_invite_id, null::text, null::uuid, v_account, null::text, null::integer;
    return;
  end if;
  v_status := internal.invite_state(v_invite.status, v_invite.expires_at);
  if v_status = 'pending' then
    v_status := case when p_accept then 'accepted' else 'declined' end;
    update project_invites set status = v_status, updated_at = now() where id = p_invite_id;
    if p_accept then
      insert into project_memberships as m (project_id, member_user_id, source_invite_id)
      values (v_invite.project_id, v_account, p_invite_id)
      on conflict (project_id, member_user_id) do update set status = 'active', source_invite_id = p_invite_id,
        state_version = m.state_version + 1, accepted_at = now(), updated_at = now();
    end if;
  end if;
  if v_status = 'accepted' then
    select * into v_member from project_memberships
    where project_id = v_invite.project_id and member_user_id = v_account and status = 'active';
    v_status := case when not found then 'access_revoked'
      when v_member.source_invite_id <> p_invite_id then 'already_member' else 'accepted' end;
  end if;
  return query select v_status, p_invite_id, v_invite.project_id, (select user_id from projects where id = v_invite.project_id), v_account,
    case when v_status <> 'access_revoked' then v_invite.role end, v_member.state_version;
end $$;

create function revoke_project_access(p_project_id text, p_target_user_id uuid, p_expected_membership_source_invite_id uuid,
  p_expected_membership_version integer, p_expected_pending_invite_id uuid)
returns table (status text, project_id text, member_user_id uuid, revoked_invite_count integer, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_project projects := internal.own_project(p_project_id);
  v_member project_memberships;
  v_status text;
begin
  select * into v_member from project_memberships
  where project_id = v_project.id and member_user_id = p_target_user_id and status = 'active' for update;
  if v_project.id is null then
    v_status := 'project_not_found';
  elsif p_expected_pending_invite_id is not null then
    update project_invites set status = 'revoked', updated_at = now()
    where id = p_expected_pending_invite_id and project_id = p_project_id and invitee_user_id = p_target_user_id and status = 'pending';
    v_status := case when found then 'invite_revoked'
      when v_member.source_invite_id = p_expected_pending_invite_id then 'conflict' else 'invite_not_found' end;
    v_member.state_version := null;
  elsif v_member.project_id is null then
    v_status := 'membership_not_found';
  elsif (v_member.state_version, v_member.source_invite_id) <> (p_expected_membership_version, p_expected_membership_source_invite_id) then
    v_status := 'conflict';
  else
    update project_memberships set status = 'revoked', state_version = state_version + 1, updated_at = now()
    where project_id = p_project_id and member_user_id = p_target_user_id returning * into v_member;
    v_status := 'revoked';
  end if;
  return query select v_status, p_project_id, p_target_user_id, (v_status = 'invite_revoked')::integer, v_member.state_version;
end $$;

create function leave_project_access(p_project_id text, p_expected_source_invite_id uuid, p_expected_state_version integer)
returns table (status text, project_id text, member_user_id uuid, owner_user_id uuid, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
  v_owner uuid;
  v_member project_memberships;
  v_status text;
begin
  select user_id into v_owner from projects where id = p_project_id for update;
  select * into v_member from project_memberships
  where project_id = p_project_id and member_user_id = v_account and status = 'active' for update;
  v_status := case
    when v_owner is null then 'project_not_found'
    when v_owner = v_account then 'owner_cannot_leave'
    when v_member.project_id is null then 'membership_not_found'
    when (v_member.state_version, v_member.source_invite_id) <> (p_expected_state_version, p_expected_source_invite_id) then 'conflict'
    else 'left'
  end;
  if v_status = 'left' then
    update project_memberships set status = 'revoked', state_version = state_version + 1, updated_at = now()
    where project_id = p_project_id and member_user_id = v_account returning * into v_member;
  end if;
  return query select v_status, p_project_id, v_account,
    case when v_status in ('left', 'conflict', 'owner_cannot_leave') then v_owner end, v_member.state_version;
end $$;

-- There is only one role, see `update_board_member_role`.
create function update_project_member_role(p_project_id text, p_target_user_id uuid, p_role text, p_expected_source_invite_id uuid,
  p_expected_state_version integer)
returns table (status text, project_id text, member_user_id uuid, role text, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_project projects := internal.own_project(p_project_id);
  v_member project_memberships;
  v_status text;
begin
  if p_role is distinct from 'editor' then
    raise exception 'project_member_role_input_invalid' using errcode = '22023';
  end if;
  select * into v_member from project_memberships
  where project_id = v_project.id and member_user_id = p_target_user_id and status = 'active';
  v_status := case
    when v_project.id is null then 'project_not_found'
    when v_member.project_id is null then 'membership_not_found'
    when (v_member.state_version, v_member.source_invite_id) <> (p_expected_state_version, p_expected_source_invite_id) then 'conflict'
    else 'unchanged'
  end;
  return query select v_status, p_project_id, p_target_user_id, case when v_status = 'unchanged' then v_member.role end, v_member.state_version;
end $$;
