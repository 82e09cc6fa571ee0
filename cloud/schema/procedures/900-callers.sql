-- Clients need an account to call procedures. Policies and the API server use those of the schema "internal".
revoke execute on all functions in schema public from public, anon;
grant execute on all functions in schema public to authenticated, service_role;
