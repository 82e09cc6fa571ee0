-- Counts the crashes of the server during a job. Without this, a job that causes them would be started again forever.
alter table api.job_requests add column resumes integer not null default 0;
