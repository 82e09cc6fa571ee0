-- The layered documents of the image editor. They belong to an account or to a team project. Clients choose the ids, so
-- they are only unique per owner.
create table api.image_documents (
  owner text generated always as (coalesce(board_id, user_id::text)) stored,
  id text not null check (id ~ '^[A-Za-z0-9_-]{1,64}$'),
  user_id uuid references auth.users on delete cascade,
  board_id text references boards on delete cascade,
  revision integer not null default 1,
  -- Id of the latest save. The next save must contain it.
  save_id text not null,
  doc json not null,
  preview json not null,
  updated_at timestamptz not null default now(),
  check ((user_id is null) <> (board_id is null)),
  primary key (owner, id)
);
create index on api.image_documents (user_id);
create index on api.image_documents (board_id);
