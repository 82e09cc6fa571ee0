-- Spreadsheets of projects. Clients can access them only through procedures.

create table api.sheets (
  id text primary key check (id ~ '^[A-Za-z0-9_-]{8,80}$'),
  board_id text not null references boards on delete cascade,
  title text not null check (char_length(title) between 1 and 200),
  -- The whole workbook. Stored as text instead of jsonb, because programs recognize their own save by its exact text.
  snapshot json not null check (json_typeof(snapshot) = 'object'),
  snapshot_bytes integer not null,
  -- Increases by one with every save of the snapshot.
  revision integer not null default 0,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  deleted_at timestamptz
);
create index on api.sheets (board_id, updated_at desc, id desc);

-- Sheets from outside of the program that have no card on a board yet. In team projects, only programs of the account
-- for which they were made can place them. A program that lists them claims them for a while.
create table api.waiting_sheets (
  sheet_id text primary key references api.sheets on delete cascade,
  made_for uuid not null references auth.users on delete cascade,
  claimed_by uuid,
  claimed_until timestamptz
);
create index on api.waiting_sheets (made_for);
