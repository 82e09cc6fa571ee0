-- The AI edits of a picture, as layers over it. A stack belongs to an account, or to a board row of a team. The ids come from
-- the clients, so they are unique for each owner only.
create table api.layer_stacks (
  owner text generated always as (coalesce(board_id, user_id::text)) stored,
  id text not null check (id ~ '^[A-Za-z0-9_-]{8,128}$'),
  user_id uuid references auth.users on delete cascade,
  board_id text references boards on delete cascade,
  source_asset_id text not null,
  -- The stack that the picture opens with.
  is_default boolean not null,
  revision integer not null default 1,
  base json not null,
  frame json not null,
  -- From the bottom to the top, with the removed ones, which can come back.
  layers json not null default '[]',
  -- Which layers a picture on a board shows, by the layer that was added last.
  versions json not null default '{}',
  updated_at timestamptz not null default now(),
  check ((user_id is null) <> (board_id is null)),
  primary key (owner, id)
);
create unique index on api.layer_stacks (owner, source_asset_id) where is_default;
create index on api.layer_stacks (user_id);
create index on api.layer_stacks (board_id);
