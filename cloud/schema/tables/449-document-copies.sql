-- Office files are copied together with their project, without preparation.
drop table api.office_file_copies;
