-- Leases for an account's writes to the server. The release capability is derived from the row and never stored.
create table api.write_leases (
  user_id uuid not null references auth.users on delete cascade,
  write_id uuid not null,
  operation text not null,
  expires_at timestamptz not null,
  released_reason text,
  primary key (user_id, write_id)
);
