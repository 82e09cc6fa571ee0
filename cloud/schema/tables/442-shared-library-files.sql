-- Copies of a file share its bytes, which are stored under the id of the first file.
alter table api.file_library_files add column object_id uuid;
update api.file_library_files set object_id = id;
alter table api.file_library_files alter column object_id set not null;
create index on api.file_library_files (object_id);
