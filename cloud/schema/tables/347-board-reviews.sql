-- Reviews of boards: threads of comments that belong to a position or a node. Programs choose the ids, so that a
-- repeated request never creates a second comment.

create table board_review_threads (
  id uuid primary key,
  board_id text not null references boards on delete cascade,
  anchor_kind text not null check (anchor_kind in ('board', 'node')),
  anchor_x double precision check (abs(anchor_x) <= 10000000),
  anchor_y double precision check (abs(anchor_y) <= 10000000),
  anchor_node_id text check (char_length(anchor_node_id) between 1 and 200),
  status text not null default 'open' check (status in ('open', 'resolved')),
  -- Increases with every change. Writers send the version that they have loaded.
  state_version integer not null default 1 check (state_version >= 1),
  created_by uuid references auth.users on delete set null,
  resolved_by uuid references auth.users on delete set null,
  resolved_at timestamptz check ((resolved_at is null) = (status = 'open')),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  check (case anchor_kind
    when 'board' then num_nonnulls(anchor_x, anchor_y) = 2 and anchor_node_id is null
    else num_nonnulls(anchor_x, anchor_y) = 0 and anchor_node_id is not null end)
);
create index on board_review_threads (board_id);

create table board_review_comments (
  id uuid primary key,
  thread_id uuid not null references board_review_threads on delete cascade,
  board_id text not null references boards on delete cascade,
  parent_comment_id uuid references board_review_comments on delete cascade,
  author_user_id uuid references auth.users on delete set null,
  -- Null if the comment was deleted.
  body text check (char_length(body) between 1 and 4000),
  media_asset_ids text[] not null default '{}' check (cardinality(media_asset_ids) <= 4),
  created_at timestamptz not null default clock_timestamp(),
  updated_at timestamptz not null default now()
);
create index on board_review_comments (thread_id);
create index on board_review_comments (board_id);

alter publication supabase_realtime add table board_review_threads, board_review_comments;
