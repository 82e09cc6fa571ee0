-- Invitations to a project: finding people, inviting them, joining and leaving.

create function search_board_invite_candidates(p_board_id text, p_query text, p_limit integer)
returns table (candidate_user_id uuid, display_name text, email text, avatar_source_url text, match_kind text, availability text)
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
begin
  if char_length(trim(coalesce(p_query, ''))) not between 2 and 120 then
    raise exception 'board_member_search_query_invalid' using errcode = '22023';
  end if;
  if p_limit is null or p_limit not between 1 and 20 then
    raise exception 'board_member_search_limit_invalid' using errcode = '22023';
  end if;
  if not exists (select from boards where id = p_board_id and user_id = v_account and deleted_at is null) then
    raise exception 'board_member_search_board_unavailable';
  end if;
  return query select p.user_id, p.display_name, p.email, p.avatar_source_url, p.match_kind, case
      when exists (select from board_memberships m where m.board_id = p_board_id and m.member_user_id = p.user_id and m.status = 'active')
        then 'member'
      when exists (select from internal.open_invites(p_board_id) i where i.invitee_user_id = p.user_id) then 'pending'
      else 'available' end
    from internal.find_people(trim(p_query), v_account, p_limit) as p;
end $$;

create function create_board_invite(p_board_id text, p_invitee_email text, p_role text, p_expires_at timestamptz, p_request_id uuid)
returns table (status text, invite_id uuid, board_id text, invitee_user_id uuid, role text, expires_at timestamptz)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_board boards := internal.own_board(p_board_id);
  v_person uuid := internal.account_of_email(p_invitee_email);
  v_invite board_invites;
  v_refusal text;
begin
  if not internal.is_client_id(p_request_id) then
    raise exception 'board_invite_request_id_required' using errcode = '22023';
  end if;
  if p_role is distinct from 'reviewer' then
    raise exception 'board_invite_role_invalid' using errcode = '22023';
  end if;
  v_refusal := case when v_board.id is null then 'board_not_found' when v_person is null or v_person = v_board.user_id then 'invitee_unavailable' end;
  if v_refusal is not null then
    return query select v_refusal, null::uuid, p_board_id, null::uuid, null::text, null::timestamptz;
    return;
  end if;
  select * into v_invite from board_invites where id = p_request_id;
  if found and (v_invite.board_id, v_invite.invitee_user_id, v_invite.expires_at) <> (p_board_id, v_person, p_expires_at) then
    raise exception 'board_invite_request_reused';
  end if;
  if not found then
    perform internal.require_expiry(p_expires_at, 'board_invite_expiry_invalid');
    if internal.sharing_mode(p_board_id) <> 'shared' then
      return query select 'sharing_disabled', null::uuid, p_board_id, null::uuid, null::text, null::timestamptz;
      return;
    end if;
    if exists (select from board_memberships where board_id = p_board_id and member_user_id = v_person and status = 'active') then
      return query select 'already_member', null::uuid, p_board_id, v_person, 'reviewer', null::timestamptz;
      return;
    end if;
    -- A new invitation replaces the previous one to the same person.
    update board_invites set status = 'revoked', updated_at = now()
    where board_id = p_board_id and invitee_user_id = v_person and status = 'pending';
    insert into board_invites (id, board_id, invitee_user_id, role, expires_at)
    values (p_request_id, p_board_id, v_person, p_role, p_expires_at) returning * into v_invite;
  end if;
  return query select internal.invite_state(v_invite.status, v_invite.expires_at), v_invite.id, p_board_id, v_person, v_invite.role,
    v_invite.expires_at;
end $$;

create function list_board_share_inbox()
returns table (invite_id uuid, board_id text, board_name text, owner_user_id uuid, owner_email text, owner_display_name text,
  owner_avatar_source_url text, role text, expires_at timestamptz, created_at timestamptz)
language sql stable security definer set search_path = public as $$
  select i.id, b.id, coalesce(internal.label(b.name, 200), 'Untitled'), b.user_id, u.email, internal.label(p.display_name, 120),
    p.avatar_source_url, i.role, i.expires_at, i.created_at
  from board_invites i
  join boards b on b.id = i.board_id and b.deleted_at is null
  join auth.users u on u.id = b.user_id and u.email is not null
  left join profiles p on p.id = b.user_id
  where i.invitee_user_id = auth.uid() and internal.invite_state(i.status, i.expires_at) = 'pending'
    and b.id = internal.label(b.id, 200)
  order by i.created_at desc limit 100
$$;

-- Adds the account to the project, and ends all other invitations that it has for it.
create function internal.join_board(p_board_id text, p_account uuid, p_role text, p_invite_id uuid) returns void
language sql security definer set search_path = public as $$
  update board_invites set status = 'accepted', updated_at = now()
  where board_id = p_board_id and invitee_user_id = p_account and status = 'pending';
  insert into board_memberships as m (board_id, member_user_id, role, source_invite_id)
  values (p_board_id, p_account, p_role, p_invite_id)
  on conflict (board_id, member_user_id) do update set status = 'active', role = excluded.role,
    source_invite_id = excluded.source_invite_id, state_version = m.state_version + 1, accepted_at = now(), left_at = null,
    updated_at = now()
$$;

-- Ends the other invitations of people who leave or are removed. Otherwise, an old link or an invitation that they had not
-- answered would bring them back.
create function internal.end_invites_of_former_member() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  update board_invites set status = 'revoked', updated_at = now()
  where board_id = new.board_id and invitee_user_id = new.member_user_id and status = 'pending';
  update api.link_invites set status = 'revoked'
  where board_id = new.board_id and email = (select email from auth.users where id = new.member_user_id) and status = 'pending';
  -- The folder of the project includes it. Without "left_at", only the sharing has ended.
  update project_invites set status = 'revoked', updated_at = now()
  where new.left_at is not null and project_id = (select project_id from boards where id = new.board_id)
    and invitee_user_id = new.member_user_id and status = 'pending';
  return null;
end $$;
create trigger end_invites after update of status on board_memberships
  for each row when (old.status = 'active' and new.status = 'revoked') execute function internal.end_invites_of_former_member();

-- Links belong to an address, which an account loses as soon as its deletion is requested. The trigger above would no longer
-- find them, and a new account with the same address could use them to come back.
create function internal.end_links_of_lost_address() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  update api.link_invites set status = 'revoked'
  where email = old.email and status = 'pending'
    and board_id in (select board_id from board_memberships where member_user_id = old.id and status = 'active');
  return new;
end $$;
create trigger end_links_of_changed_address before update of email on auth.users
  for each row when (old.email is distinct from new.email) execute function internal.end_links_of_lost_address();

create function respond_board_invite(p_invite_id uuid, p_accept boolean)
returns table (status text, invite_id uuid, board_id text, owner_user_id uuid, member_user_id uuid, role text, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
  v_invite board_invites;
  v_owner uuid;
  v_status text;
  v_version integer;
begin
  if p_accept is null then
    raise exception 'board_invite_response_invalid' using errcode = '22023';
  end if;
  -- Lock the project first, in the same order as the owner's changes do, to prevent a deadlock.
  perform from boards where id = (select board_id from board_invites where id = p_invite_id and invitee_user_id = v_account) for update;
  select i.* into v_invite from board_invites i join boards b on b.id = i.board_id and b.deleted_at is null
  where i.id = p_invite_id and i.invitee_user_id = v_account for update of i;
  if not found then
    return query select 'invite_not_found', p_invite_id, null::text, null::uuid, v_account, null::text, null::integer;
    return;
  end if;
  v_owner := (select user_id from boards where id = v_invite.board_id);
  v_status := internal.invite_state(v_invite.status, v_invite.expires_at);
  if v_status = 'pending' and not p_accept then
    update board_invites set status = 'declined', updated_at = now() where id = p_invite_id;
    v_status := 'declined';
  elsif v_status = 'pending' and internal.sharing_mode(v_invite.board_id) <> 'shared' then
    v_status := 'sharing_disabled';
  elsif v_status = 'pending' then
    update board_invites set status = 'accepted', updated_at = now() where id = p_invite_id;
    perform internal.join_board(v_invite.board_id, v_account, v_invite.role, p_invite_id);
    v_status := 'accepted';
  end if;
  if v_status = 'accepted' then
    select state_version into v_version from board_memberships
    where board_id = v_invite.board_id and member_user_id = v_account and status = 'active';
    v_status := case when found then 'accepted' else 'access_revoked' end;
  end if;
  return query select v_status, p_invite_id, v_invite.board_id, v_owner, v_account,
    case when v_status not in ('access_revoked', 'sharing_disabled') then v_invite.role end, v_version;
end $$;

create function leave_board_access(p_board_id text, p_expected_source_invite_id uuid, p_expected_state_version integer)
returns table (status text, board_id text, owner_user_id uuid, member_user_id uuid, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
  v_owner uuid;
  v_member board_memberships;
  v_status text;
begin
  if p_expected_source_invite_id is null or p_expected_state_version is null then
    raise exception 'board_leave_input_invalid' using errcode = '22023';
  end if;
  select user_id into v_owner from boards where id = p_board_id and deleted_at is null for update;
  select * into v_member from board_memberships where board_id = p_board_id and member_user_id = v_account for update;
  v_status := case
    when v_owner is null then 'board_not_found'
    when v_owner = v_account then 'owner_cannot_leave'
    when v_member.board_id is null then 'membership_not_found'
    when v_member.source_invite_id <> p_expected_source_invite_id then 'conflict'
    when v_member.status = 'revoked' and v_member.state_version = p_expected_state_version + 1 then 'already_left'
    when v_member.status = 'revoked' or v_member.state_version <> p_expected_state_version then 'conflict'
    else 'left'
  end;
  if v_status = 'left' then
    update board_memberships set status = 'revoked', state_version = state_version + 1, left_at = now(), updated_at = now()
    where board_id = p_board_id and member_user_id = v_account returning * into v_member;
  end if;
  return query select v_status, p_board_id,
    case when v_status not in ('board_not_found', 'membership_not_found') then v_owner end, v_account,
    case when v_status in ('left', 'already_left', 'conflict') then v_member.state_version end;
end $$;

-- Addresses are visible to everybody who shares the project. Pending invitations are visible only to the owner.
create function list_board_collaboration_identity_projection(p_board_id text)
returns table (relation text, user_id uuid, display_name text, email text, avatar_source_url text)
language sql stable security definer set search_path = public as $$
  with board as (select id, user_id as owner from boards where id = p_board_id and deleted_at is null),
  members as (select m.member_user_id as account from board_memberships m join board on board.id = m.board_id where m.status = 'active'),
  people as (
    select 'owner' as relation, owner as account from board
    union all select 'active_board_member', account from members
    union all select 'outbound_pending_invite', i.invitee_user_id from board, internal.open_invites(board.id) as i
      where board.owner = auth.uid()
  )
  select p.relation, u.id, internal.label(f.display_name, 120), u.email, f.avatar_source_url
  from people p join auth.users u on u.id = p.account and u.email is not null left join profiles f on f.id = u.id
  where auth.uid() in (select owner from board union all select account from members)
  order by p.relation = 'owner' desc, u.id = auth.uid() desc, p.relation, u.email limit 64
$$;

-- Returns the names of people on a team's board, without their addresses.
create function list_team_board_presence_profiles(p_board_id text, p_user_ids uuid[])
returns table (user_id uuid, display_name text)
language sql stable security definer set search_path = public as $$
  select distinct p.id, internal.public_name(p.display_name) from profiles p join internal.board_people(p_board_id) as account on account = p.id
  where p.id = any (p_user_ids[1:64]) and internal.board_role(p_board_id, auth.uid()) is not null
$$;

create function internal.is_awaited_by_others(p_board_id text, p_job_id text, p_account uuid) returns boolean
language sql stable security definer set search_path = public as $$
  select exists (select from jobs
    where id = p_job_id and board_id = p_board_id and user_id is distinct from p_account and terminal_at is null)
$$;

-- Whoever may edit a team's board can delete everything on it, except the placeholders of AI results that others are waiting
-- for: the results would be paid for, but never appear on the board. The collaboration server puts those back that programs
-- delete without asking.
create function team_board_nodes_delete_allowed(p_board_id text, p_node_ids text[]) returns boolean
language sql stable security definer set search_path = public as $$
  select exists (select from boards where id = p_board_id and deleted_at is null)
    and internal.may_edit_board(p_board_id, auth.uid())
    and not exists (
      select from board_canvases c, json_array_elements(c.nodes_json) as node
      where c.board_id = p_board_id and node ->> 'id' = any (p_node_ids) and node -> 'data' ->> 'isGhost' = 'true'
        and internal.is_awaited_by_others(p_board_id, node -> 'data' ->> 'jobId', auth.uid()))
$$;
