-- Procedures, triggers and policies contain no data. After any change of a schema file, all of them are deleted and
-- created again. Clients can only access what these files grant.

drop schema if exists internal cascade;
create schema internal;
grant usage on schema internal to authenticated;

do $$
declare
  v_statement text;
begin
  for v_statement in
    select format('drop policy %I on %I.%I', policyname, schemaname, tablename) from pg_policies
    where schemaname in ('public', 'api') or (schemaname = 'realtime' and tablename = 'messages')
    union all
    select format('drop routine %s cascade', p.oid::regprocedure) from pg_proc p
    where pronamespace in ('public'::regnamespace, 'api'::regnamespace)
      and proowner = current_user::regrole and not exists (select from pg_depend where objid = p.oid and deptype = 'e')
    union all
    select format('alter table %I.%I enable row level security', schemaname, tablename) from pg_tables
    where schemaname in ('public', 'api')
  loop
    execute v_statement;
  end loop;
end $$;
revoke all on all tables in schema public from anon, authenticated;
