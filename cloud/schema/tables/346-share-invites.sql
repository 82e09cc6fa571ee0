-- Invitations to a project or a folder. The inviting program chooses the id, so that a repeated request never creates a
-- second invitation. Expired invitations keep the status "pending", so queries must check the time.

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

-- People who share a whole folder. They are members of each shared project in it.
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
