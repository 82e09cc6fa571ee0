-- When people had access to projects of others before. Somebody who is admitted again may restore what was deleted then.
create table api.earlier_access (
  board_id text not null references boards on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  joined_at timestamptz not null,
  left_at timestamptz not null default now()
);
create index on api.earlier_access (board_id, user_id);
create index on api.earlier_access (user_id);
