-- The API server's own tables stand in a schema that table queries and procedures of clients never reach.
create schema if not exists api;

-- What each key of the object store names. The bytes lie in files named by their SHA-256.
create table api.objects (
  bucket text not null,
  key text not null,
  sha256 text not null,
  size bigint not null,
  content_type text not null,
  cache_control text,
  stored_at timestamptz not null default now(),
  primary key (bucket, key)
);
create index objects_by_content on api.objects (sha256);
