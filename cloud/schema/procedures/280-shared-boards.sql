-- Returns the projects that others share with the account. Clients reject the whole list if a row is invalid.
create function list_active_shared_board_catalog()
returns table (board_id text, owner_user_id uuid, member_user_id uuid, status text, access_origin text, project_id text,
  source_invite_id uuid, role text, state_version integer, accepted_at timestamptz, updated_at timestamptz)
language sql stable security definer set search_path = public as $$
  select m.board_id, b.user_id, m.member_user_id, m.status, 'board', null, m.source_invite_id, m.role, m.state_version,
    m.accepted_at, m.updated_at
  from board_memberships m join boards b on b.id = m.board_id and b.deleted_at is null
  where m.member_user_id = auth.uid() and m.status = 'active' and b.user_id <> m.member_user_id
$$;

create function list_owned_board_share_states(p_board_ids text[])
returns table (board_id text, status text, sharing_mode text, sharing_state_version bigint)
language plpgsql stable security definer set search_path = public as $$
#variable_conflict use_column
declare
  v_account uuid := internal.signed_in_account();
begin
  if cardinality(p_board_ids) > 150 then
    raise exception 'board_share_states_input_invalid' using errcode = '22023';
  end if;
  return query
    select asked.id, case when b.id is null then 'not_found' else 'ready' end,
      case when b.id is not null then coalesce(s.sharing_mode, 'private') end,
      case when b.id is not null then coalesce(s.state_version, 0) end
    from unnest(p_board_ids) with ordinality as asked(id, place)
    left join boards b on b.id = asked.id and b.user_id = v_account
    left join board_share_settings s on s.board_id = b.id
    order by asked.place;
end $$;
