-- Invitations to a team and transfers of its ownership. Invitations are sent to an address, so that they also reach
-- people without an account. Expired ones keep the status "pending", so queries must check the time.

create table organization_invites (
  id uuid primary key default gen_random_uuid(),
  organization_id text not null references organizations on delete cascade,
  email text not null check (email = lower(email)),
  role text not null check (role in ('admin', 'editor')),
  status text not null default 'pending' check (status in ('pending', 'accepted', 'declined', 'revoked')),
  invited_by uuid references auth.users on delete set null,
  expires_at timestamptz not null default now() + interval '30 days',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index on organization_invites (organization_id, email) where status = 'pending';
create index on organization_invites (email);

-- The program that requests the transfer chooses the id.
create table organization_owner_transfers (
  id uuid primary key,
  organization_id text not null references organizations on delete cascade,
  target_user_id uuid not null references auth.users on delete cascade,
  requested_by uuid not null references auth.users on delete cascade,
  status text not null default 'pending' check (status in ('pending', 'accepted', 'cancelled')),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index on organization_owner_transfers (organization_id) where status = 'pending';

-- When an invitation is accepted, a row with the same id is added to `board_external_editors`.
create table board_external_invites (
  id uuid primary key default gen_random_uuid(),
  board_id text not null references boards on delete cascade,
  email text not null check (email = lower(email)),
  status text not null default 'pending' check (status in ('pending', 'accepted', 'declined', 'revoked')),
  invited_by uuid references auth.users on delete set null,
  expires_at timestamptz not null default now() + interval '30 days',
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create unique index on board_external_invites (board_id, email) where status = 'pending';
create index on board_external_invites (email);

-- Responses to commands, by the id that the program chose. A repeated command gets the same response and changes
-- nothing.
create table api.team_requests (
  user_id uuid not null references auth.users on delete cascade,
  request_id uuid not null,
  command jsonb not null,
  answer jsonb not null,
  created_at timestamptz not null default now(),
  primary key (user_id, request_id)
);
create index on api.team_requests (created_at);
