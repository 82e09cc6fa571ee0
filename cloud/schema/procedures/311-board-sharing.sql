-- Procedures for owners who share a project. Each change contains the version that the program has loaded, and fails
-- with a conflict if it is outdated. Programs check which fields belong to each status, so all others must be null.

-- Locks and returns the project if the caller owns it. Otherwise all its fields are null.
create function internal.own_board(p_board_id text) returns boards language sql security definer set search_path = public as $$
  select * from boards where id = p_board_id and user_id = internal.signed_in_account() and deleted_at is null for update
$$;

-- Returns the pending invitations. People who have joined in another way are omitted, because they are listed as
-- members.
create function internal.open_invites(p_board_id text) returns setof board_invites
language sql stable security definer set search_path = public as $$
  select i.* from board_invites i
  where i.board_id = p_board_id and internal.invite_state(i.status, i.expires_at) = 'pending' and not exists (
    select from board_memberships m where m.board_id = i.board_id and m.member_user_id = i.invitee_user_id and m.status = 'active')
$$;

create function get_owned_board_share_state(p_board_id text)
returns table (status text, board_id text, sharing_mode text, sharing_state_version bigint, document_ready boolean,
  asset_references_ready boolean, pending_invite_count integer, active_member_count integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
begin
  if (internal.own_board(p_board_id)).id is null then
    return query select 'board_not_found', p_board_id, null::text, null::bigint, false, false, 0, 0;
    return;
  end if;
  perform internal.settle_board_references(p_board_id);
  return query select 'ready', p_board_id, internal.sharing_mode(p_board_id),
    coalesce((select state_version from board_share_settings where board_id = p_board_id), 0),
    exists (select from board_collaboration_documents where board_id = p_board_id), true,
    (select count(*)::integer from internal.open_invites(p_board_id)),
    (select count(*)::integer from board_memberships where board_id = p_board_id and status = 'active');
end $$;

create function list_board_collaboration_members(p_board_id text)
returns table (member_kind text, source_invite_id uuid, user_id uuid, email_label text, role text, status text,
  state_version integer, expires_at timestamptz, created_at timestamptz, updated_at timestamptz)
language sql stable security definer set search_path = public as $$
  with own as (select id from boards where id = p_board_id and user_id = internal.signed_in_account() and deleted_at is null),
  people as (
    select 'invite' as kind, i.id, i.invitee_user_id as account, i.role, 'pending' as status, null::integer as version,
      i.expires_at, i.created_at, i.updated_at
    from own, internal.open_invites(own.id) as i
    union all
    select 'membership', m.source_invite_id, m.member_user_id, m.role, m.status, m.state_version, null, m.accepted_at, m.updated_at
    from board_memberships m join own on own.id = m.board_id where m.status = 'active'
  )
  select p.kind, p.id, p.account, u.email, p.role, p.status, p.version, p.expires_at, p.created_at, p.updated_at
  from people p join auth.users u on u.id = p.account and u.email is not null order by p.created_at, u.email limit 200
$$;

-- When a project becomes private, clients save to its row again; the collaboration server has written all edits there
-- before this runs. From "preparing" on, normal saves are rejected, and the content arrives with the preparation.
create function set_board_sharing_mode(p_board_id text, p_mode text, p_expected_state_version bigint)
returns table (status text, board_id text, sharing_mode text, sharing_state_version bigint, document_ready boolean,
  asset_references_ready boolean, revoked_invite_count integer, revoked_member_count integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_board boards := internal.own_board(p_board_id);
  v_mode text := internal.sharing_mode(p_board_id);
  v_version bigint := coalesce((select state_version from board_share_settings where board_id = p_board_id), 0);
  v_wanted text;
  v_status text;
  v_invites integer := 0;
  v_members integer := 0;
begin
  if p_mode is null or p_mode not in ('private', 'shared') or p_expected_state_version is null or p_expected_state_version < 0 then
    raise exception 'board_share_mode_input_invalid' using errcode = '22023';
  end if;
  if v_board.id is null then
    return query select 'board_not_found', p_board_id, null::text, null::bigint, false, false, 0, 0;
    return;
  end if;
  v_wanted := case when p_mode = 'shared' and v_mode in ('private', 'preparing') then 'preparing' else p_mode end;
  v_status := case
    -- Also accept the previous version: the program may have missed the response to its first request.
    when v_mode = v_wanted and v_version - p_expected_state_version in (0, 1) then
      case when v_wanted = 'preparing' then 'preparing' else 'unchanged' end
    when v_version <> p_expected_state_version then 'conflict'
    when v_mode = 'solo' and p_mode = 'private' then 'solo_private_refused'
    else v_wanted
  end;
  if v_status = v_wanted and v_mode <> v_wanted then
    if v_wanted = 'private' then
      update board_invites set status = 'revoked', updated_at = now() where board_id = p_board_id and status = 'pending';
      get diagnostics v_invites = row_count;
      update api.link_invites set status = 'revoked' where board_id = p_board_id and status = 'pending';
      update board_memberships set status = 'revoked', state_version = state_version + 1, updated_at = now()
      where board_id = p_board_id and status = 'active';
      get diagnostics v_members = row_count;
      delete from board_collaboration_documents where board_id = p_board_id;
    end if;
    v_version := internal.write_sharing_mode(p_board_id, v_wanted);
    v_mode := v_wanted;
  end if;
  return query select v_status, p_board_id, v_mode, v_version, state.document_ready, state.asset_references_ready, v_invites, v_members
    from get_owned_board_share_state(p_board_id) as state;
end $$;

create function internal.write_sharing_mode(p_board_id text, p_mode text) returns bigint language sql as $$
  insert into public.board_share_settings as s (board_id, sharing_mode, state_version) values (p_board_id, p_mode, 1)
  on conflict (board_id) do update set sharing_mode = p_mode, updated_at = now(),
    state_version = s.state_version + (s.sharing_mode <> p_mode)::integer
  returning state_version
$$;

create function revoke_board_access(p_board_id text, p_target_user_id uuid, p_expected_state_version integer, p_expected_source_invite_id uuid)
returns table (status text, board_id text, member_user_id uuid, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_board boards := internal.own_board(p_board_id);
  v_member board_memberships;
  v_status text;
begin
  select * into v_member from board_memberships
  where board_id = v_board.id and member_user_id = p_target_user_id and status = 'active' for update;
  if v_board.id is null then
    v_status := 'board_not_found';
  elsif p_expected_state_version is null then
    update board_invites set status = 'revoked', updated_at = now()
    where id = p_expected_source_invite_id and board_id = p_board_id and invitee_user_id = p_target_user_id and status = 'pending';
    -- People who have accepted meanwhile are members and must be removed as members.
    v_status := case when found then 'invite_revoked'
      when v_member.source_invite_id = p_expected_source_invite_id then 'conflict' else 'invite_not_found' end;
  elsif v_member.board_id is null then
    v_status := 'membership_not_found';
  elsif (v_member.state_version, v_member.source_invite_id) <> (p_expected_state_version, p_expected_source_invite_id) then
    v_status := 'conflict';
  else
    update board_memberships set status = 'revoked', state_version = state_version + 1, left_at = now(), updated_at = now()
    where board_id = p_board_id and member_user_id = p_target_user_id returning * into v_member;
    v_status := 'revoked';
  end if;
  return query select v_status, p_board_id, p_target_user_id,
    case when v_status in ('revoked', 'conflict') then v_member.state_version end;
end $$;

-- There is only one role, so this changes nothing. The result shows whether the member has changed since the program
-- loaded the list.
create function update_board_member_role(p_board_id text, p_target_user_id uuid, p_role text, p_expected_state_version integer,
  p_expected_source_invite_id uuid)
returns table (status text, board_id text, member_user_id uuid, role text, state_version integer)
language plpgsql security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_board boards := internal.own_board(p_board_id);
  v_member board_memberships;
begin
  if p_role is distinct from 'reviewer' then
    raise exception 'board_member_role_input_invalid' using errcode = '22023';
  end if;
  select * into v_member from board_memberships
  where board_id = v_board.id and member_user_id = p_target_user_id and status = 'active';
  return query select case
      when v_board.id is null then 'board_not_found'
      when v_member.board_id is null then 'membership_not_found'
      when (v_member.state_version, v_member.source_invite_id) <> (p_expected_state_version, p_expected_source_invite_id) then 'conflict'
      else 'unchanged' end,
    p_board_id, p_target_user_id, v_member.role, v_member.state_version;
end $$;
