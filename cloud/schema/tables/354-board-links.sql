-- Links that show a board to people without an account. Only fingerprints of their tokens are stored. Expired and
-- revoked links are kept, so that their page can explain why it is closed.
create table api.board_links (
  id uuid primary key,
  token_sha256 text not null unique,
  board_id text not null references boards on delete cascade,
  canvas_id text not null references board_canvases on delete cascade,
  kind text not null check (kind in ('view', 'edit')),
  -- The board's simple view link, which can only be switched on and off. It has no settings and never expires.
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

-- People who have opened a link. Their page needs only this ticket for all further requests.
create table api.board_link_guests (
  ticket_sha256 text primary key,
  link_id uuid not null references api.board_links on delete cascade,
  guest_id text not null,
  -- Null for guests with a view link.
  name text,
  -- The password that the guest has entered. The ticket becomes invalid when the link's password changes.
  password_hash text,
  created_at timestamptz not null default now()
);
create index on api.board_link_guests (link_id);
