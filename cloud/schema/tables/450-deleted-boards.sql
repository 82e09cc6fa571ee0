-- The account that deleted a board (canvas), because it may restore it.
alter table board_canvases add column deleted_by uuid references auth.users on delete set null;
