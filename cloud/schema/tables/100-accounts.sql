create table profiles (
  id uuid primary key references auth.users on delete cascade,
  display_name text check (char_length(display_name) between 1 and 120),
  avatar_source_url text check (char_length(avatar_source_url) <= 2048),
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

-- One survey response per account. Clients define the ids of the options, so only their format is checked.
create domain option_id as text check (value ~ '^[a-z0-9_]{1,40}$');
create table account_signup_surveys (
  user_id uuid primary key references auth.users on delete cascade,
  survey_version integer not null,
  status text not null check (status in ('in_progress', 'completed', 'skipped', 'cleared')),
  last_step integer not null default 0 check (last_step between 0 and 4),
  role option_id,
  team_size option_id,
  goals option_id[] not null default '{}' check (cardinality(goals) <= 3),
  source option_id,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
