-- Documents have separate categories. Only notes can be in one.
alter table api.file_library_categories
  add column purpose text not null default 'files' check (purpose in ('files', 'documents'));

create table api.page_categories (
  page_id text primary key references pages on delete cascade,
  category_id uuid not null references api.file_library_categories on delete cascade
);
create index on api.page_categories (category_id);
