-- Only the owner can read jobs and history. The API server writes them.
grant select on jobs, history to authenticated;
-- Jobs of teams are read through the API server, which checks that the account is still a member.
create policy own_jobs on jobs for select to authenticated
  using (user_id = (select auth.uid()) and organization_id is null);
create policy own_history on history for select to authenticated using (account = (select auth.uid()));
