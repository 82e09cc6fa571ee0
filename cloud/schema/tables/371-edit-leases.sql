-- The window that may currently change an item of a board. One table is enough for pages, slides and sheets, because
-- their ids never collide. Clients can't read it.
create table api.edit_leases (
  item_id text primary key,
  user_id uuid not null references auth.users on delete cascade,
  holder_session_id uuid not null,
  lease_token text not null,
  -- Increases when another window takes over.
  generation bigint not null,
  expires_at timestamptz not null
);
insert into api.edit_leases select * from api.page_edit_leases;
-- Also deletes the procedures that use the table. They are created again after the tables.
drop table api.page_edit_leases cascade;
