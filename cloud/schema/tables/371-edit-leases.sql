-- Who may change an item of a board at the moment: one program's window. Ids of pages, slides and sheets never meet, so one
-- table serves them all. Clients cannot read it.
create table api.edit_leases (
  item_id text primary key,
  user_id uuid not null references auth.users on delete cascade,
  holder_session_id uuid not null,
  lease_token text not null,
  -- Rises whenever somebody else takes over.
  generation bigint not null,
  expires_at timestamptz not null
);
insert into api.edit_leases select * from api.page_edit_leases;
-- With the procedures that name its rows; all of them are made anew after the tables.
drop table api.page_edit_leases cascade;
