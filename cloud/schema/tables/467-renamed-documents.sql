-- Whether the title or icon was changed after the document was created or copied.
alter table pages add column is_renamed boolean not null default false;
alter table api.sheets add column is_renamed boolean not null default false;
alter table api.office_files add column is_renamed boolean not null default false;
