-- Defines which projects share the categories of their files and documents, and who can see them.

-- Returns "personal" for the account's own projects, the team's id for team projects, and "shared" for projects of
-- others.
create function internal.file_space(p_board_id text, p_account uuid) returns text
language sql stable set search_path = public as $$
  select case when b.user_id = p_account then 'personal'
    else coalesce((select m.organization_id from organization_members m
      where b.user_id is null and m.organization_id = internal.owning_organization(b.id) and m.user_id = p_account), 'shared') end
  from boards b where b.id = p_board_id
$$;

create function internal.file_categories_in(p_owner uuid, p_organization_id text, p_purpose text) returns jsonb
language sql stable set search_path = public as $$
  select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name, 'revision', revision) order by lower(name), id), '[]')
  from api.file_library_categories
  where purpose = p_purpose and (owner_user_id = p_owner or organization_id = p_organization_id)
$$;

-- Returns the categories that the account sees on a project. Guests see those that were created or are used there.
-- `may_change` is false if a guest would also change other projects.
create function internal.categories_on_board(p_board_id text, p_account uuid)
returns table (id uuid, name text, revision integer, may_change boolean) language sql stable set search_path = public as $$
  select c.id, c.name, c.revision, not place.is_guest or not use.elsewhere
  from boards b
  join api.file_library_categories c on c.purpose = 'files'
    and (c.owner_user_id = b.user_id or (b.user_id is null and c.organization_id = internal.owning_organization(b.id)))
  cross join lateral (select internal.file_space(b.id, p_account) = 'shared' as is_guest) as place
  cross join lateral (select
    c.board_id is not distinct from b.id or coalesce(bool_or(f.board_id = b.id), false) as here,
    c.board_id is distinct from b.id or coalesce(bool_or(f.board_id <> b.id), false) as elsewhere
    from api.file_library_files f where f.category_id = c.id) as use
  where b.id = p_board_id and (not place.is_guest or use.here)
$$;

create function internal.file_categories_of_board(p_board_id text, p_account uuid) returns jsonb
language sql stable set search_path = public as $$
  select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name, 'revision', revision)
    || case when may_change then '{}' else '{"isFixed": true}'::jsonb end order by lower(name), id), '[]')
  from internal.categories_on_board(p_board_id, p_account)
$$;

create function internal.file_categories(p_space text, p_account uuid, p_purpose text) returns jsonb
language sql stable set search_path = public as $$
  select internal.file_categories_in(case when p_space = 'personal' then p_account end,
    (select organization_id from organization_members where organization_id = p_space and user_id = p_account), p_purpose)
$$;

-- Returns the hidden project for documents that belong to no other project. Also creates the default folder of a new
-- account.
create function internal.home_project(p_account uuid) returns text language plpgsql set search_path = public as $$
declare
  v_id text;
  v_folder text;
begin
  insert into projects_v2 (id, user_id, scope_type, name, created_by)
  values ('personal_' || p_account, p_account, 'personal', 'Personal Workspace', p_account) on conflict (id) do nothing;
  -- Lock the workspace, so that two computers can't both create the project.
  perform from projects_v2 where id = 'personal_' || p_account for update;
  select id into v_id from boards where user_id = p_account and home_library and deleted_at is null limit 1;
  if v_id is null then
    select p.id into v_folder from projects p join board_folders f on f.id = p.id and f.user_id = p_account
    where p.user_id = p_account order by p.is_default desc, p.created_at limit 1;
    if v_folder is null then
      v_folder := 'proj_' || gen_random_uuid();
      insert into projects (id, user_id, name, is_default) values (v_folder, p_account, '__default__', true);
      insert into board_folders (id, project_id, user_id, name, is_default)
      values (v_folder, 'personal_' || p_account, p_account, '__default__', true);
    end if;
    insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name, home_library)
    values ('board_' || gen_random_uuid(), p_account, v_folder, v_folder, 'personal_' || p_account, 'Home', true)
    returning id into v_id;
    insert into board_canvases (id, board_id, name, position) values ('cv1_' || v_id, v_id, 'Home', 0);
  end if;
  return v_id;
end $$;

-- Returns the category if files of the project can be in it, and null otherwise: categories belong to a person or team.
create function internal.category_for_board(p_category_id uuid, p_board_id text) returns uuid
language sql stable set search_path = public as $$
  select c.id from api.file_library_categories c join boards b on b.id = p_board_id
  where c.id = p_category_id
    and (c.owner_user_id = b.user_id or c.organization_id = internal.owning_organization(b.id))
$$;

create function internal.insert_library_copy(p_new_id uuid, p_file_id uuid, p_target boards) returns void
language sql set search_path = public as $$
  insert into api.file_library_files (id, object_id, board_id, category_id, name, size_bytes, checksum_sha256, has_preview, preview_id, created_by, created_at)
  select p_new_id, f.object_id, p_target.id, internal.category_for_board(f.category_id, p_target.id),
    f.name, f.size_bytes, f.checksum_sha256, f.has_preview, f.preview_id, f.created_by, f.created_at
  from api.file_library_files f where f.id = p_file_id
$$;
