-- Projects with copied cards whose documents were not copied, because somebody else may have added the cards to the first
-- project. Copies of such a project must not copy these documents either.
create table api.boards_with_closed_cards (
  board_id text primary key references boards on delete cascade
);
