-- Log of edits that the collaboration server has acknowledged, but that are not in the stored document yet.
create table api.collaboration_updates (
  id bigint generated always as identity primary key,
  name text not null references public.board_collaboration_documents on delete cascade,
  bytes bytea not null
);
create index on api.collaboration_updates (name);
