-- Each upload checks whether its id belongs to an existing preview. Without an index, this reads all files.
create index on api.file_library_files (preview_id);
