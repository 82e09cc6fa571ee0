create function list_team_board_stars() returns table (board_id text)
language sql stable security definer set search_path = public as $$
  select s.board_id from team_board_stars s where s.user_id = auth.uid() and internal.board_role(s.board_id, s.user_id) is not null
$$;

create function set_team_board_star(p_board_id text, p_starred boolean) returns boolean
language plpgsql security definer set search_path = public as $$
declare
  v_account uuid := internal.signed_in_account();
begin
  if not exists (select from internal.team_rights(p_board_id, v_account)) then
    raise exception 'team_board_not_found' using errcode = 'P0002';
  end if;
  if p_starred then
    insert into team_board_stars values (v_account, p_board_id) on conflict do nothing;
  else
    delete from team_board_stars where user_id = v_account and board_id = p_board_id;
  end if;
  return p_starred;
end $$;
