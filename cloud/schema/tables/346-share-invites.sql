-- Invitations to a board row or to a folder. The program that invites chooses the id, so that a request which is sent
-- again never invites twice. What has run out is still "pending" here; readers compare the time.

create table board_invites (
  id uuid primary key,
  board_id text not null references boards on delete cascade,
  invitee_user_id uuid not null references auth.users on delete cascade,
  role text not null check (role = 'reviewer'),
  status text not null default 'pending' check (status in ('pending', 'accepted', 'declined', 'revoked')),
  expires_at timestamptz not null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index on board_invites (board_id, invitee_user_id) where status = 'pending';
create index on board_invites (invitee_user_id);

create table project_invites (
  id uuid primary key,
  project_id text not null references projects on delete cascade,
  invitee_user_id uuid not null references auth.users on delete cascade,
  role text not null check (role = 'editor'),
  status text not null default 'pending' check (status in ('pending', 'accepted', 'declined', 'revoked')),
  expires_at timestamptz not null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index on project_invites (project_id, invitee_user_id) where status = 'pending';
create index on project_invites (invitee_user_id);

-- People who share a whole folder: members of each of its boards that is open to others.
create table project_memberships (
  project_id text not null references projects on delete cascade,
  member_user_id uuid not null references auth.users on delete cascade,
  role text not null default 'editor' check (role = 'editor'),
  status text not null default 'active' check (status in ('active', 'revoked')),
  source_invite_id uuid not null,
  state_version integer not null default 1 check (state_version >= 1),
  accepted_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  primary key (project_id, member_user_id)
);
create index on project_memberships (member_user_id);
