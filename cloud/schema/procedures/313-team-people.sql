-- Members of teams. The API server calls these functions for the account whose token it has verified.

-- Only accounts with a confirmed address receive invitations.
create function internal.confirmed_email(p_account uuid) returns text
language sql stable security definer set search_path = public as $$
  select email from auth.users where id = p_account and email_confirmed_at is not null
$$;

create function internal.team_invites_of(p_account uuid) returns setof organization_invites
language sql stable security definer set search_path = public as $$
  select i.* from organization_invites i
  where i.email = internal.confirmed_email(p_account) and internal.invite_state(i.status, i.expires_at) = 'pending'
$$;

create function internal.team_members(p_organization_id text) returns jsonb
language sql stable security definer set search_path = public as $$
  select jsonb_agg(jsonb_build_object('userId', m.user_id, 'displayName', internal.label(p.display_name, 120),
    'email', u.email, 'role', m.role, 'joinedAt', m.joined_at) order by m.role = 'owner' desc, lower(p.display_name), m.joined_at)
  from organization_members m join auth.users u on u.id = m.user_id left join profiles p on p.id = m.user_id
  where m.organization_id = p_organization_id
$$;

-- Leaves out people who were invited by link, because they are in the list of links.
create function internal.sent_team_invites(p_organization_id text) returns jsonb
language sql stable security definer set search_path = public as $$
  select coalesce(jsonb_agg(jsonb_build_object('inviteId', id, 'email', email, 'role', role, 'createdAt', created_at,
    'expiresAt', expires_at) order by created_at, id), '[]')
  from organization_invites i where organization_id = p_organization_id and internal.invite_state(status, expires_at) = 'pending'
    and not exists (select from api.link_invites l where l.organization_id = p_organization_id and l.email = i.email
      and internal.invite_state(l.status, l.expires_at) = 'pending')
$$;

-- Returns the 50 entries before the given one, newest first.
create function internal.team_usage(p_organization_id text, p_before uuid default null) returns jsonb
language sql stable security definer set search_path = public as $$
  with found as (
    select * from organization_usage
    where organization_id = p_organization_id and (p_before is null or (created_at, id) < (
      select created_at, id from organization_usage where id = p_before and organization_id = p_organization_id))
    order by created_at desc, id desc limit 51
  ), page as (select * from found order by created_at desc, id desc limit 50)
  select jsonb_build_object('hasMore', (select count(*) > 50 from found), 'entries', coalesce(jsonb_agg(jsonb_build_object(
    'id', e.id, 'userId', e.user_id, 'displayName', internal.label(p.display_name, 120), 'boardId', e.board_id,
    'boardName', b.name, 'jobType', e.job_type, 'createdAt', e.created_at) order by e.created_at desc, e.id desc), '[]'))
  from page e left join profiles p on p.id = e.user_id left join boards b on b.id = e.board_id
$$;

-- Returns everything that the account may know about the people in its teams. Only the owner and admins see invitations
-- and usage. Only the two people involved see an ownership transfer.
create function internal.team_membership(p_account uuid, p_usage_organization_id text default null, p_usage_before uuid default null)
returns jsonb language sql stable security definer set search_path = public as $$
  select jsonb_build_object('organizations', coalesce((
    select jsonb_agg(jsonb_build_object('organizationId', o.id, 'name', o.name, 'role', m.role, 'createdAt', o.created_at,
      'projectId', (select id from projects_v2 where org_id = o.id order by created_at, id limit 1),
      'members', internal.team_members(o.id),
      'sentInvitations', case when m.role = 'editor' then '[]' else internal.sent_team_invites(o.id) end,
      'ownerTransfer', (select jsonb_build_object('requestId', t.id, 'targetUserId', t.target_user_id, 'createdAt', t.created_at)
        from organization_owner_transfers t
        where t.organization_id = o.id and t.status = 'pending' and (m.role = 'owner' or t.target_user_id = p_account)),
      'usage', case when m.role = 'editor' then '{"entries": [], "hasMore": false}'
        else internal.team_usage(o.id, case when o.id = p_usage_organization_id then p_usage_before end) end
    ) order by o.created_at, o.id)
    from organization_members m join organizations o on o.id = m.organization_id where m.user_id = p_account), '[]'),
  'invitations', coalesce((
    select jsonb_agg(jsonb_build_object('inviteId', i.id, 'organizationId', o.id, 'organizationName', o.name, 'role', i.role,
      'invitedByName', internal.public_name(p.display_name), 'createdAt', i.created_at, 'expiresAt', i.expires_at)
      order by i.created_at, i.id)
    from internal.team_invites_of(p_account) as i join organizations o on o.id = i.organization_id
    left join profiles p on p.id = i.invited_by), '[]'))
$$;

create function internal.record_team_usage() returns trigger language plpgsql security definer set search_path = public as $$
begin
  insert into organization_usage (organization_id, user_id, board_id, job_id, job_type)
  -- The board may have been deleted since the job started.
  values (new.organization_id, new.user_id, (select id from boards where id = new.board_id), new.id, new.type)
  on conflict (job_id) do nothing;
  return null;
end $$;
create trigger record_team_usage after insert or update of status on jobs
for each row when (new.status = 'completed' and new.organization_id is not null) execute function internal.record_team_usage();

-- Prevents teams without an owner when an account is deleted. A team without other members is deleted too, with its
-- stored files. Otherwise the longest-serving admin becomes the owner, or the longest-serving member if there is no
-- admin.
create function internal.release_owned_teams(p_account uuid) returns void language sql security definer set search_path = public as $$
  with deleted as (
    delete from organizations o where exists (
      select from organization_members where organization_id = o.id and user_id = p_account and role = 'owner')
      and not exists (select from organization_members where organization_id = o.id and user_id <> p_account)
    returning o.id
  )
  delete from api.objects using deleted where starts_with(key, 'organizations/' || deleted.id || '/');
  update organization_members heir set role = 'owner'
  from organization_members leaving
  where leaving.user_id = p_account and leaving.role = 'owner' and heir.organization_id = leaving.organization_id
    and heir.user_id = (select user_id from organization_members
      where organization_id = leaving.organization_id and user_id <> p_account order by role = 'admin' desc, joined_at, user_id limit 1)
$$;

-- Cancels the pending invitations of people who leave the team or are removed. Otherwise, a former admin could return with a
-- second account that they had invited before.
create function internal.cancel_invites_of_former_member() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  update organization_invites set status = 'revoked', updated_at = now()
  where organization_id = old.organization_id and invited_by = old.user_id and status = 'pending';
  update board_external_invites i set status = 'revoked', updated_at = now()
  from boards b join projects_v2 w on w.id = b.real_project_id
  where b.id = i.board_id and w.org_id = old.organization_id and i.invited_by = old.user_id and i.status = 'pending';
  return null;
end $$;
create trigger cancel_invites_of_former_member after delete on organization_members
for each row execute function internal.cancel_invites_of_former_member();

-- The people whom an admin has invited can still join after the admin has become an editor, but only as editors. Otherwise, the
-- former admin could get the role back with a second account.
create function internal.limit_invites_of_demoted_admin() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  update organization_invites set role = 'editor', updated_at = now()
  where organization_id = old.organization_id and invited_by = old.user_id and status = 'pending' and role = 'admin';
  return null;
end $$;
create trigger limit_invites_of_demoted_admin after update of role on organization_members for each row
  when (old.role <> 'editor' and new.role = 'editor') execute function internal.limit_invites_of_demoted_admin();

-- Guest links for editing work without an account, so a former member could continue to use their own ones. Other people
-- may know these links too and need new ones.
create function internal.revoke_links_of_former_member() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  update api.board_links l set revoked_at = now() from boards b join projects_v2 w on w.id = b.real_project_id
  where b.id = l.board_id and w.org_id = old.organization_id and l.created_by = old.user_id and l.kind = 'edit'
    and l.revoked_at is null;
  return null;
end $$;
create trigger revoke_links_of_former_member after delete on organization_members
  for each row execute function internal.revoke_links_of_former_member();

-- A former member can't release the lease of a tour any more, so colleagues would have to wait until it expires.
create function internal.release_tours_of_former_member() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  update api.vr_sources set session_id = null, editor_id = null, lease_expires_at = null
  where organization_id = old.organization_id and editor_id = old.user_id;
  return null;
end $$;
create trigger release_tours_of_former_member after delete on organization_members
  for each row execute function internal.release_tours_of_former_member();

-- Deleting an account also clears its id in its invitations and links. The triggers above must find them before that.
create function internal.leave_teams_of_deleted_account() returns trigger
language plpgsql security definer set search_path = public as $$
begin
  delete from organization_members where user_id = old.id;
  return old;
end $$;
create trigger leave_teams before delete on auth.users for each row execute function internal.leave_teams_of_deleted_account();
