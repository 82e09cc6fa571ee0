-- Which projects share the categories of their files, and who sees them.

-- "personal" for the account's own row, the organization's id for a team's row, and "shared" for rows of others.
create function internal.file_space(p_board_id text, p_account uuid) returns text
language sql stable set search_path = public as $$
  select case when b.user_id = p_account then 'personal'
    else coalesce((select m.organization_id from organization_members m
      where b.user_id is null and m.organization_id = internal.owning_organization(b.id) and m.user_id = p_account), 'shared') end
  from boards b where b.id = p_board_id
$$;

create function internal.file_categories_in(p_owner uuid, p_organization_id text) returns jsonb
language sql stable set search_path = public as $$
  select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name, 'revision', revision) order by lower(name), id), '[]')
  from api.file_library_categories where owner_user_id = p_owner or organization_id = p_organization_id
$$;

create function internal.file_categories_of_board(p_board_id text) returns jsonb
language sql stable set search_path = public as $$
  select internal.file_categories_in(b.user_id, case when b.user_id is null then internal.owning_organization(b.id) end)
  from boards b where b.id = p_board_id
$$;

create function internal.file_categories(p_space text, p_account uuid) returns jsonb
language sql stable set search_path = public as $$
  select internal.file_categories_in(case when p_space = 'personal' then p_account end,
    (select organization_id from organization_members where organization_id = p_space and user_id = p_account))
$$;
