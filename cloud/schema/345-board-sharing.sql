-- People with whom the owner of a row shares it. They see the row as their own program lists it, and edit its canvases.

create table board_memberships (
  board_id text not null references boards on delete cascade,
  member_user_id uuid not null references auth.users on delete cascade,
  role text not null default 'reviewer' check (role = 'reviewer'),
  status text not null default 'active' check (status in ('active', 'revoked')),
  source_invite_id uuid not null,
  -- Rises with every change, so that a second command from before is told apart.
  state_version integer not null default 1 check (state_version >= 1),
  accepted_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  primary key (board_id, member_user_id)
);
create index on board_memberships (member_user_id);
alter table board_memberships enable row level security;
revoke all on board_memberships from anon, authenticated;

-- What is shared with the account. Clients refuse the whole list for a row that they did not expect.
create function list_active_shared_board_catalog()
returns table (board_id text, owner_user_id uuid, member_user_id uuid, status text, access_origin text, project_id text,
  source_invite_id uuid, role text, state_version integer, accepted_at timestamptz, updated_at timestamptz)
language sql stable security definer set search_path = public as $$
  select m.board_id, b.user_id, m.member_user_id, m.status, 'board', null, m.source_invite_id, m.role, m.state_version,
    m.accepted_at, m.updated_at
  from board_memberships m join boards b on b.id = m.board_id and b.deleted_at is null
  where m.member_user_id = auth.uid() and m.status = 'active' and b.user_id <> m.member_user_id
$$;
revoke execute on function list_active_shared_board_catalog from public, anon;
