-- Edits that the collaboration server has acknowledged and that the stored state of their document does not hold yet.
create table api.collaboration_updates (
  id bigint generated always as identity primary key,
  name text not null references public.board_collaboration_documents on delete cascade,
  bytes bytea not null
);
create index on api.collaboration_updates (name);
