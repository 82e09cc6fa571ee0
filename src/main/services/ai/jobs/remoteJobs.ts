/**
 * Reads the account's jobs from the server and marks results as acknowledged. This module never changes anything else
 * in a job, because the server owns it.
 */
import { z } from 'zod';
import { ALL_AI_JOBS } from '../../../../shared/ai/aiJobTable.ts';
import { ACTIVE_SERVER_STATUSES } from '../../../../shared/ai/serverJobStatus.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { readExact, readReceipt } from '../../../../shared/records/exactRecord.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../../supabase/userDataClient.ts';
import { COUNTED, IDS_PER_QUERY, rowsOf } from '../../project/remote/remoteRows.ts';
import { type AccountRequestOptions, createAccountRequest } from '../server/accountRequest.ts';
import { localHistoryIdOf } from './localHistoryId.ts';

const JOB_ACK_ROUTE = '/api/jobs/ack';
const JOB_RESULT_MIME_ROUTE = '/api/jobs/result-mimes';

const TERMINAL = ['failed', 'cancelled', 'reconcile_required', 'success', 'completed'];
export const RECOVERABLE_STATUSES = { active: ACTIVE_SERVER_STATUSES, terminal: TERMINAL } as const;
/** These jobs place nothing on a board. */
const SETTINGS_TYPE = 'adjust_ai_presets';
export const MOST_RECOVERED = { active: 50, terminal: 200 } as const;

/** Of the request summary, only the placeholder node is read, by which a window finds the place for the result. */
const COLUMNS = [
  'id, user_id, type, status, temp_path, final_path, asset_id, task_id, board_id, temp_task_id, ack, error',
  'created_at, updated_at, acked_at, provider, model, request_payload_version, source_asset_id, source_node_id',
  'result_asset_id, history_id, provider_job_id, provider_status, next_poll_at, failure_code',
  'failure_message_for_user, submitted_at, provider_submitted_at, provider_completed_at, ingestion_started_at',
  'completed_at, cancelled_at, terminal_at',
  'client_temp_task_id:request_summary->client->>tempTaskId',
  'generation_temp_task_id:request_summary->generation->>tempTaskId',
].join(', ');
const RESULT_COLUMNS = 'id, type, board_id, source_asset_id, source_node_id, result_asset_id, result_mime, created_at';
/** Without any of these values, a window could not tell where an active job belongs. */
const ANCHORS = ['temp_task_id', 'task_id', 'board_id', 'final_path', 'asset_id', 'result_asset_id', 'history_id'];

const ackShape = z.strictObject({
  success: z.literal(true),
  jobId: z.string(),
  status: z.string(),
  ackedAt: z.string().refine((time) => !Number.isNaN(Date.parse(time))),
});
const assetIdShape = z.string().regex(/^[A-Za-z0-9][\w.:-]{0,255}$/);
const mimeType = z.string().regex(/^[a-z0-9][a-z0-9.+-]*\/[a-z0-9][a-z0-9.+-]*$/i);
const mimesShape = z.strictObject({ items: z.array(z.strictObject({ assetId: z.string(), mimeType })) });

export interface RemoteJobsOptions extends AccountRequestOptions {
  openClient?: typeof accountClient;
}

export type RemoteJobs = ReturnType<typeof createRemoteJobs>;

export function createRemoteJobs({ openClient = accountClient, ...options }: RemoteJobsOptions = {}) {
  const request = createAccountRequest(options);

  /** Returns finished jobs that are not acknowledged, oldest first, then running jobs, newest first. */
  async function listRecoverableJobs(scope: AccountScope, activeSince: string): Promise<LooseRecord[]> {
    const userId = scope.userId ?? '';
    const jobs = () =>
      openClient(scope).from('jobs').select(COLUMNS, COUNTED).eq('user_id', userId).neq('type', SETTINGS_TYPE);
    const [active, terminal] = await Promise.all([
      rowsOf(
        jobs()
          .in('status', [...ACTIVE_SERVER_STATUSES])
          .gt('created_at', activeSince)
          .order('created_at', { ascending: false })
          .order('id')
          .limit(MOST_RECOVERED.active),
      ),
      rowsOf(
        jobs()
          .in('status', TERMINAL)
          .or('ack.is.null,ack.eq.false')
          .order('updated_at')
          .order('id')
          .limit(MOST_RECOVERED.terminal),
      ),
    ]);
    // A job that ended between the two reads is in both lists; the finished one is newer.
    const ended = new Set(terminal.map(({ id }) => id));
    const anchored = active.filter((row) => !ended.has(row.id) && ANCHORS.some((column) => row[column]));
    return withMimeTypes(userId, [...terminal, ...anchored]);
  }

  /**
   * Returns the personal jobs with these ids, also if they were acknowledged long ago. A missing job has never reached
   * the server.
   */
  async function readJobs(scope: AccountScope, ids: readonly string[]): Promise<LooseRecord[]> {
    const userId = scope.userId ?? '';
    const rows: LooseRecord[] = [];
    for (const some of slicesOf(ids, IDS_PER_QUERY)) {
      const jobs = openClient(scope).from('jobs').select(COLUMNS, COUNTED).eq('user_id', userId).in('id', some);
      rows.push(...(await rowsOf(jobs)));
    }
    return withMimeTypes(userId, rows);
  }

  /** Returns the results of jobs that ran on a computer of the account. Only the history knows them. */
  async function readLocalResults(scope: AccountScope, jobIds: readonly string[]): Promise<LooseRecord[]> {
    const jobsByHistoryId = new Map<unknown, string>(jobIds.map((id) => [localHistoryIdOf(id), id]));
    const entries: LooseRecord[] = [];
    for (const ids of slicesOf([...jobsByHistoryId.keys()], IDS_PER_QUERY)) {
      entries.push(...(await rowsOf(openClient(scope).from('history').select(RESULT_COLUMNS, COUNTED).in('id', ids))));
    }
    return entries.flatMap(({ id, type, ...entry }) => {
      const job = ALL_AI_JOBS.find(({ runsOn, historyType }) => runsOn === 'computer' && historyType === type);
      const jobId = jobsByHistoryId.get(id);
      if (!job || !jobId || !entry.result_asset_id) return [];
      const row = { id: jobId, type: job.rowType, status: 'success', user_id: scope.userId, history_id: id };
      return [{ ...entry, ...row, asset_id: entry.result_asset_id, mime_type: entry.result_mime }];
    });
  }

  async function ackJob(jobId: string, userId: string): Promise<void> {
    const answer = await request(userId, JOB_ACK_ROUTE, { jobId });
    readReceipt(ackShape, answer, { jobId }, () => new Error('job_ack_response_invalid'));
  }

  async function withMimeTypes(userId: string, rows: LooseRecord[]): Promise<LooseRecord[]> {
    const ids = [...new Set(rows.map((row) => row.result_asset_id).filter((id) => assetIdShape.safeParse(id).success))];
    if (ids.length === 0) return rows;
    try {
      const answer = await request(userId, JOB_RESULT_MIME_ROUTE, { assetIds: ids.slice(0, MOST_RECOVERED.terminal) });
      const { items } = readExact(mimesShape, answer, () => new Error('job_result_mime_response_invalid'));
      const mimeOf = new Map<unknown, string>(items.map((item) => [item.assetId, item.mimeType]));
      return rows.map((row) => ({ ...row, mime_type: mimeOf.get(row.result_asset_id) }));
    } catch (error) {
      if (codeOf(error) === 'auth_account_changed') throw error;
      console.warn('[jobService] result MIME enrichment skipped:', messageOf(error));
      return rows;
    }
  }

  return Object.freeze({ listRecoverableJobs, readJobs, readLocalResults, ackJob });
}
