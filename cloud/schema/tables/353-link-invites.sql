-- Invitations by link. Only a fingerprint of the link's token is stored. Expired ones keep the status "pending", so
-- queries must check the time.

create table api.link_invites (
  id uuid primary key default gen_random_uuid(),
  token_sha256 text not null unique,
  board_id text references boards on delete cascade,
  organization_id text references organizations on delete cascade,
  email text not null check (email = lower(email)),
  -- Null for invitations to a project.
  role text check (role in ('admin', 'editor')),
  status text not null default 'pending' check (status in ('pending', 'accepted', 'revoked')),
  invited_by uuid not null references auth.users on delete cascade,
  expires_at timestamptz not null default now() + interval '30 days',
  created_at timestamptz not null default now(),
  check (num_nonnulls(board_id, organization_id) = 1)
);
create index on api.link_invites (board_id);
create index on api.link_invites (organization_id);
