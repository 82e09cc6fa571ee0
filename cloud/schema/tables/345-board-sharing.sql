-- People with whom a project is shared. They see it in their own list and can edit its boards.

create table board_memberships (
  board_id text not null references boards on delete cascade,
  member_user_id uuid not null references auth.users on delete cascade,
  role text not null default 'reviewer' check (role = 'reviewer'),
  status text not null default 'active' check (status in ('active', 'revoked')),
  source_invite_id uuid not null,
  -- Increases with every change, so that outdated commands are recognized.
  state_version integer not null default 1 check (state_version >= 1),
  accepted_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  primary key (board_id, member_user_id)
);
create index on board_memberships (member_user_id);
