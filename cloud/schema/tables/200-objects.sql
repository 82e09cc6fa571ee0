-- Tables of the API server. Clients can't access this schema with table queries or procedures.
create schema if not exists api;

-- Keys of the object store. The content is in files that are named by their SHA-256.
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
