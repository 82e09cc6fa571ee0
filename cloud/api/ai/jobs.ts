/** Reads and writes the rows of AI jobs. All features share one table, which clients can also read directly. */

import { ACTIVE_SERVER_STATUSES, type ServerJobStatusWord } from '../../../src/shared/ai/serverJobStatus.ts';
import type { LooseRecord } from '../../../src/shared/records/looseValues.ts';
import type { CloudUser, Database } from '../../contract.ts';
import { Refusal } from '../refusal.ts';

export interface JobRow {
  id: string;
  user_id: string;
  type: string;
  status: ServerJobStatusWord;
  board_id: string | null;
  provider: string | null;
  model: string | null;
  request_summary: LooseRecord;
  source_asset_id: string | null;
  source_node_id: string | null;
  result_asset_id: string | null;
  history_id: string | null;
  provider_job_id: string | null;
  provider_status: string | null;
  failure_code: string | null;
  failure_message_for_user: string | null;
  created_at: Date;
  acked_at: Date | null;
  /** Set if the job was started on a team board. */
  organization_id: string | null;
  project_id: string | null;
}

export interface NewJob {
  id: string;
  type: string;
  /** Key in `FEATURES`, which defines how the job is drawn. */
  feature: string;
  boardId: string | null;
  team: { organizationId: string; projectId: string } | null;
  provider: string;
  model: string | null;
  summary: LooseRecord;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  body: LooseRecord;
  /** Object keys of the pictures that the job reads, by input name. */
  inputs: Readonly<Record<string, string>>;
}

type Sql = Pick<Database, 'sql'>;

const JOB_ACTIVE = `status in (${ACTIVE_SERVER_STATUSES.map((status) => `'${status}'`).join(', ')})`;

/** Returns null if the job already exists. */
export async function insertJob(database: Database, user: CloudUser, job: NewJob, now: Date): Promise<JobRow | null> {
  return database.transaction(async (transaction) => {
    const [row] = await transaction.sql<JobRow>(
      `insert into public.jobs (id, user_id, type, status, board_id, provider, model, request_summary, source_asset_id,
           source_node_id, organization_id, project_id, created_at, updated_at, submitted_at)
         values ($1, $2, $3, 'queued', $4, $5, $6, $7, $8, $9, $10, $11, $12, $12, $12) on conflict do nothing returning *`,
      [
        ...[job.id, user.id, job.type, job.boardId, job.provider, job.model, JSON.stringify(job.summary)],
        ...[job.sourceAssetId, job.sourceNodeId, job.team?.organizationId ?? null, job.team?.projectId ?? null, now],
      ],
    );
    if (!row) return null;
    await transaction.sql('insert into api.job_requests (job_id, feature, body, inputs) values ($1, $2, $3, $4)', [
      job.id,
      job.feature,
      JSON.stringify(job.body),
      JSON.stringify(job.inputs),
    ]);
    return row;
  });
}

/** Returns a personal job. Jobs of team boards have their own access rules. */
export async function readJob(database: Sql, user: CloudUser, id: string): Promise<JobRow> {
  const [row] = await database.sql<JobRow>(
    'select * from public.jobs where id = $1 and user_id = $2 and organization_id is null',
    [id, user.id],
  );
  if (!row) throw new Refusal(404, 'job_not_found');
  return row;
}

/** The columns that can change while a job runs. */
export type JobChange = Readonly<Partial<Record<keyof JobRow | StepTime, unknown>>>;
type StepTime =
  | 'provider_submitted_at'
  | 'provider_completed_at'
  | 'ingestion_started_at'
  | 'completed_at'
  | 'cancelled_at'
  | 'terminal_at'
  | 'error';

/** Updates a running job. Returns false if it has ended meanwhile, for example because it was cancelled. */
export async function advanceJob(database: Sql, id: string, now: Date, change: JobChange): Promise<boolean> {
  const columns = Object.keys(change);
  const changed = await database.sql(
    `update public.jobs set updated_at = $2, ${columns.map((column, index) => `${column} = $${index + 3}`).join(', ')}
       where id = $1 and ${JOB_ACTIVE} returning 1`,
    [id, now, ...Object.values(change)],
  );
  return changed.length > 0;
}

export interface JobRequest {
  id: string;
  user_id: string;
  organization_id: string | null;
  board_id: string | null;
  feature: string;
  body: LooseRecord;
  inputs: Readonly<Record<string, string>>;
}

export async function readJobRequest(database: Sql, id: string): Promise<JobRequest | undefined> {
  const [request] = await database.sql<JobRequest>(
    `select id, user_id, organization_id, board_id, feature, body, inputs from public.jobs join api.job_requests on job_id = id
       where id = $1 and ${JOB_ACTIVE}`,
    [id],
  );
  return request;
}

/** Returns the jobs that were running when the server stopped, oldest first. */
export async function listActiveJobs(database: Sql): Promise<string[]> {
  const rows = await database.sql<{ id: string }>(`select id from public.jobs where ${JOB_ACTIVE} order by created_at`);
  return rows.map(({ id }) => id);
}

/** Returns how often the drawing of the job has begun, including this time. */
export async function countDrawingAttempt(database: Sql, id: string): Promise<number> {
  const [request] = await database.sql<{ drawing_attempts: number }>(
    'update api.job_requests set drawing_attempts = drawing_attempts + 1 where job_id = $1 returning drawing_attempts',
    [id],
  );
  return request?.drawing_attempts ?? 0;
}

/** Call this when the server stops normally, because the jobs that it interrupts have not caused a crash. */
export async function resetDrawingAttempts(database: Sql, ids: readonly string[]): Promise<void> {
  await database.sql('update api.job_requests set drawing_attempts = 0 where job_id = any ($1)', [ids]);
}
