-- AI jobs. Their owners can read them again after a restart of the program.
create table jobs (
  id text primary key check (char_length(id) between 1 and 200),
  user_id uuid not null references auth.users on delete cascade,
  type text not null,
  status text not null,
  -- Paths and ids for clients. The server leaves them empty.
  temp_path text,
  final_path text,
  asset_id text,
  task_id text,
  board_id text,
  temp_task_id text,
  ack boolean not null default false,
  error text,
  created_at timestamptz(3) not null,
  updated_at timestamptz(3) not null,
  acked_at timestamptz(3),
  provider text,
  model text,
  request_payload_version integer not null default 1,
  -- The parts of the request that windows need later. "client" contains the id of the waiting node.
  request_summary json not null,
  source_asset_id text,
  source_node_id text,
  result_asset_id text,
  history_id text,
  provider_job_id text,
  provider_status text,
  next_poll_at timestamptz(3),
  failure_code text,
  failure_message_for_user text,
  submitted_at timestamptz(3),
  provider_submitted_at timestamptz(3),
  provider_completed_at timestamptz(3),
  ingestion_started_at timestamptz(3),
  completed_at timestamptz(3),
  cancelled_at timestamptz(3),
  terminal_at timestamptz(3)
);
create index on jobs (user_id, created_at);

-- Everything that the server needs to run a job, even after a restart: the request and the keys of its pictures.
create table api.job_requests (
  job_id text primary key references jobs on delete cascade,
  feature text not null,
  body json not null,
  inputs json not null
);

-- References with this time expire automatically, because the client may never release them.
alter table api.asset_references add column expires_at timestamptz;
