-- Only one window at a time can edit a page, slides or a sheet. It holds a lease and renews it while it is open; an
-- abandoned lease expires.

create function internal.refusal(p_code text) returns jsonb language sql immutable as $$
  select jsonb_build_object('success', false, 'error', p_code)
$$;

-- A lease also ends when its holder may no longer edit the project. Otherwise, an item would stay locked for a while by
-- somebody who was removed.
create function internal.live_edit_lease(p_item_id text) returns api.edit_leases language sql stable as $$
  select * from api.edit_leases l where item_id = p_item_id and expires_at > clock_timestamp() and not exists (
    select from (
      select board_id from public.pages where id = p_item_id
      union all select board_id from api.sheets where id = p_item_id
      union all select board_id from api.drawing_documents where id = p_item_id
      union all select board_id from api.office_files where id = p_item_id
    ) as item where not internal.may_edit_board(item.board_id, l.user_id))
$$;

-- Returns the state of a lease. Only its holder gets the token.
create function internal.edit_lease_answer(p_lease api.edit_leases, p_holder uuid) returns jsonb language sql stable as $$
  select jsonb_build_object('success', true, 'granted', mine, 'locked', p_lease.item_id is not null and not mine,
    'heldByCurrentUser', coalesce(p_lease.user_id = auth.uid(), false), 'generation', p_lease.generation,
    'expiresAt', p_lease.expires_at)
  from (select coalesce(p_lease.holder_session_id = p_holder and p_lease.user_id = auth.uid(), false) as mine) as holder
$$;

-- Returns who holds the lease, for people who wait for it.
create function internal.edit_lease_holder(p_lease api.edit_leases) returns jsonb language sql stable set search_path = public as $$
  select coalesce((
    select jsonb_build_object('holderDisplayName', internal.public_name(p.display_name),
      'holderEmail', case when internal.may_see_address(auth.uid(), u.id) then u.email end,
      'holderAvatarSourceUrl', p.avatar_source_url)
    from auth.users u left join profiles p on p.id = u.id where u.id = p_lease.user_id), '{}')
$$;

-- Gives the lease to a window. A window that already holds it keeps its token, so that its pending saves stay valid.
create function internal.take_edit_lease(p_item_id text, p_holder uuid, p_lifetime interval default '60 seconds') returns jsonb
language plpgsql as $$
declare
  v_lease api.edit_leases := internal.live_edit_lease(p_item_id);
begin
  if v_lease.item_id is not null and (v_lease.holder_session_id <> p_holder or v_lease.user_id <> auth.uid()) then
    return internal.edit_lease_answer(v_lease, p_holder);
  end if;
  insert into api.edit_leases as l (item_id, user_id, holder_session_id, lease_token, generation, expires_at)
  values (p_item_id, auth.uid(), p_holder, replace(gen_random_uuid() || '' || gen_random_uuid(), '-', ''), 1,
    clock_timestamp() + p_lifetime)
  on conflict (item_id) do update set user_id = excluded.user_id, holder_session_id = excluded.holder_session_id,
    lease_token = coalesce(v_lease.lease_token, excluded.lease_token),
    generation = l.generation + (v_lease.item_id is null)::integer, expires_at = excluded.expires_at
  returning * into v_lease;
  return internal.edit_lease_answer(v_lease, p_holder) || jsonb_build_object('leaseToken', v_lease.lease_token);
end $$;

create function internal.holds_edit_lease(p_item_id text, p_holder uuid, p_token text) returns boolean language sql stable as $$
  select coalesce(user_id = auth.uid() and holder_session_id = p_holder and lease_token = p_token, false)
  from internal.live_edit_lease(p_item_id)
$$;

-- Used by the procedures of each kind of item. `p_refusal` is the reason why this account may not edit the item, or
-- null.
create function internal.acquire_edit_lease(p_refusal text, p_item_id text, p_holder uuid, p_locked_code text) returns jsonb
language plpgsql as $$
declare
  v_answer jsonb;
begin
  if p_refusal is not null then
    return internal.refusal(p_refusal);
  end if;
  v_answer := internal.take_edit_lease(p_item_id, p_holder);
  return v_answer || case when v_answer -> 'locked' = 'true' then jsonb_build_object('error', p_locked_code) else '{}' end;
end $$;

create function internal.renew_edit_lease(p_refusal text, p_item_id text, p_holder uuid, p_token text, p_lost_code text) returns jsonb
language plpgsql as $$
begin
  if p_refusal is not null then
    return internal.refusal(p_refusal);
  elsif not internal.holds_edit_lease(p_item_id, p_holder, p_token) then
    return internal.refusal(p_lost_code);
  end if;
  return internal.take_edit_lease(p_item_id, p_holder) - 'leaseToken';
end $$;

-- Also works for a holder who has lost access, so that others don't have to wait until the lease expires.
create function internal.release_edit_lease(p_item_id text, p_holder uuid, p_token text) returns jsonb language plpgsql as $$
begin
  delete from api.edit_leases
  where item_id = p_item_id and user_id = auth.uid() and holder_session_id = p_holder and lease_token = p_token;
  return jsonb_build_object('success', true, 'released', found);
end $$;

-- Use it in the tables of such items: `after delete … execute function internal.forget_edit_lease()`.
create function internal.forget_edit_lease() returns trigger language plpgsql security definer as $$
begin
  delete from api.edit_leases where item_id = old.id;
  return null;
end $$;
