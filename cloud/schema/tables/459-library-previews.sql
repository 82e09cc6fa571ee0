-- Previews that were added after the upload belong to one file only. Otherwise, somebody with a copy could choose what the
-- owner of the original sees. Null: the preview is stored with the id of the bytes, which copies share.
alter table api.file_library_files add column preview_id uuid;
