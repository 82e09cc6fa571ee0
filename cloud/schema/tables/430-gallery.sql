-- Generations that users have published. Their pictures are copies, so that they exist as long as the submission.
create table api.gallery_submissions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  idempotency_key uuid not null,
  history_id text not null,
  status text not null default 'pending',
  version integer not null default 1,
  title text,
  description text,
  author_display text not null,
  author_name text,
  show_engine_size boolean not null,
  category text not null,
  tool_key text,
  tool_name text not null,
  has_source boolean not null,
  engine_label text,
  size_label text,
  public_options jsonb,
  rejection jsonb,
  ended_by text,
  -- The operation that has withdrawn the submission. Used to recognize repeated requests.
  ended_by_operation uuid,
  created_at timestamptz(3) not null,
  approved_at timestamptz(3),
  ended_at timestamptz(3),
  unique (user_id, idempotency_key)
);
create unique index on api.gallery_submissions (history_id) where status in ('pending', 'approved');
create index on api.gallery_submissions (approved_at) where status = 'approved';

create table api.gallery_likes (
  submission_id uuid not null references api.gallery_submissions on delete cascade,
  user_id uuid not null references auth.users on delete cascade,
  primary key (submission_id, user_id)
);
