-- Links that show one board to people without an account. Only fingerprints of their tokens are stored. What has expired or
-- was revoked stays, so that its page can say so.
create table api.board_links (
  id uuid primary key,
  token_sha256 text not null unique,
  board_id text not null references boards on delete cascade,
  canvas_id text not null references board_canvases on delete cascade,
  kind text not null check (kind in ('view', 'edit')),
  -- The view link of a board that is switched on and off. It has no settings and never expires.
  is_switch boolean not null default false,
  label text not null default '',
  password_hash text,
  max_guests integer check (max_guests between 1 and 20),
  expires_at timestamptz,
  revoked_at timestamptz,
  created_at timestamptz not null default now(),
  check (is_switch = (expires_at is null))
);
create index on api.board_links (board_id);
create unique index on api.board_links (canvas_id) where is_switch and revoked_at is null;

-- Whoever has opened a link: a ticket is all that a guest's page needs from then on.
create table api.board_link_guests (
  ticket_sha256 text primary key,
  link_id uuid not null references api.board_links on delete cascade,
  guest_id text not null,
  -- Null for those who only look.
  name text,
  -- The password that was checked. When the link gets another one, the ticket is void.
  password_hash text,
  created_at timestamptz not null default now()
);
create index on api.board_link_guests (link_id);
