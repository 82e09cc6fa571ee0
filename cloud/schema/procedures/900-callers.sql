-- Procedures are for signed-in accounts. Policies and the API server call those of "internal".
revoke execute on all functions in schema public from public, anon;
grant execute on all functions in schema public to authenticated, service_role;
