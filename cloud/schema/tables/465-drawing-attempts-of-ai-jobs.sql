-- Only a job that is being drawn can cause a crash. Jobs that waited meanwhile must not fail because of it.
alter table api.job_requests rename column resumes to drawing_attempts;
