alter table pages drop column if exists is_renamed;
alter table api.sheets drop column if exists is_renamed;
alter table api.office_files drop column if exists is_renamed;
