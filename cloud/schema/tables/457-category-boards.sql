-- The project on which a category was created. Guests of a project see only its categories, not all of the owner's.
alter table api.file_library_categories add column board_id text references boards on delete set null;
create index on api.file_library_categories (board_id);
