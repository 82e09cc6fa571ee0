-- Set when the card of the file was cut and pasted in another project, which then has a copy. Undo restores the file.
alter table api.office_files add column deleted_at timestamptz;
