-- Jobs and history are read by their owner alone; the API server writes them.
grant select on jobs, history to authenticated;
create policy own_jobs on jobs for select to authenticated using (user_id = (select auth.uid()));
create policy own_history on history for select to authenticated using (account = (select auth.uid()));
