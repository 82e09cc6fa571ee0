-- Each member of a team can star its projects separately.
create table team_board_stars (
  user_id uuid not null references auth.users on delete cascade,
  board_id text not null references boards on delete cascade,
  primary key (user_id, board_id)
);
