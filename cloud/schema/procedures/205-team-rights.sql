-- Returns what an account may do with a team project, or with one of its boards (canvases). Returns no row without
-- access: if the account is a stranger, the project belongs to no team or is in the trash, or the board was deleted.
create function internal.team_rights(p_board_id text, p_account uuid, p_canvas_id text default null)
returns table (organization_id text, authority_kind text, role text, may_edit boolean)
language sql stable security definer set search_path = public as $$
  select w.org_id, case when people.role in ('owner', 'admin', 'editor') then 'team_member' else 'external_editor' end,
    people.role, people.role <> 'viewer'
  from boards b
  join projects_v2 w on w.id = b.real_project_id and w.org_id is not null
  cross join lateral (select internal.board_role(b.id, p_account) as role) as people
  where b.id = p_board_id and b.deleted_at is null and people.role is not null
    and (p_canvas_id is null
      or exists (select from board_canvases c where c.id = p_canvas_id and c.board_id = b.id and c.deleted_at is null))
$$;
