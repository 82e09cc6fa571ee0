-- Spreadsheets of a row of boards. Clients reach them through procedures alone.

create table api.sheets (
  id text primary key check (id ~ '^[A-Za-z0-9_-]{8,80}$'),
  board_id text not null references boards on delete cascade,
  title text not null check (char_length(title) between 1 and 200),
  -- The whole workbook. Text, not jsonb: a program recognizes its own save by it.
  snapshot json not null check (json_typeof(snapshot) = 'object'),
  snapshot_bytes integer not null,
  -- Rises by one with every save of the snapshot.
  revision integer not null default 0,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  deleted_at timestamptz
);
create index on api.sheets (board_id, updated_at desc, id desc);

-- Sheets that were made outside of the program and have no card on a board yet. On a row of a team, only the programs of the
-- account they were made for place them. A program that lists them claims them for a while.
create table api.waiting_sheets (
  sheet_id text primary key references api.sheets on delete cascade,
  made_for uuid not null references auth.users on delete cascade,
  claimed_by uuid,
  claimed_until timestamptz
);
create index on api.waiting_sheets (made_for);
