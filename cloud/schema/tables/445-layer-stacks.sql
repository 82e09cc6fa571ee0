-- AI edits of a picture, as layers above it. A stack belongs to an account or to a team project. Clients choose the
-- ids, so they are only unique per owner.
create table api.layer_stacks (
  owner text generated always as (coalesce(board_id, user_id::text)) stored,
  id text not null check (id ~ '^[A-Za-z0-9_-]{8,128}$'),
  user_id uuid references auth.users on delete cascade,
  board_id text references boards on delete cascade,
  source_asset_id text not null,
  -- Whether the picture opens with this stack.
  is_default boolean not null,
  revision integer not null default 1,
  base json not null,
  frame json not null,
  -- From bottom to top. Includes removed layers, because they can be restored.
  layers json not null default '[]',
  -- Defines which layers a picture on a board shows, by the layer that was added last.
  versions json not null default '{}',
  updated_at timestamptz not null default now(),
  check ((user_id is null) <> (board_id is null)),
  primary key (owner, id)
);
create unique index on api.layer_stacks (owner, source_asset_id) where is_default;
create index on api.layer_stacks (user_id);
create index on api.layer_stacks (board_id);
