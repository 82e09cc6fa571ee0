-- History entries that an account has starred.
create table api.history_favorites (
  user_id uuid not null references auth.users on delete cascade,
  history_id text not null references public.history on delete cascade,
  created_at timestamptz not null default clock_timestamp(),
  primary key (user_id, history_id)
);
