-- The board (canvas) with the position of a thread. Null means the original board of the project, as for threads that
-- were created before projects had several boards.
alter table board_review_threads add column anchor_canvas_id text references board_canvases on delete cascade;
