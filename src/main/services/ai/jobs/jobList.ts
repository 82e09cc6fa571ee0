/**
 * Lists the account's jobs after a restart: running ones, and finished ones that are not acknowledged. The server's
 * list takes precedence. Local rows replace it if the server can't be reached, and add the jobs that ran on this
 * computer.
 */

import type { JobCalls, RendererJob } from '../../../../shared/channels/job.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { SqlValue } from '../../../db/index.ts';
import { serverNow } from '../../../utils/serverClock.ts';
import { SERVER_SIDE_TEAM_JOB_TYPES } from '../../assetLifecycle/maintenanceService.ts';
import { isSameTeamJob, type JobHost, jobHost } from './jobHost.ts';
import { resumeWatchers } from './jobWatchers.ts';
import { capturePaidAiRequestAccountScope, type PaidAiRequestScope } from './paidAiRequestAccountScope.ts';
import { MOST_RECOVERED, RECOVERABLE_STATUSES } from './remoteJobs.ts';
import { type JobRow, jobRowToCachePatch, jobRowToRendererJob } from './rendererJob.ts';
import { TEAM_TILE_TYPE } from './teamTiles.ts';

const LIST_UNAVAILABLE = 'job_list_unavailable';
const ACTIVE_SINCE_MS = 48 * 60 * 60 * 1000;

export function createJobList(
  { session, database, lifecycle, remote, server, readTeamTile }: JobHost = jobHost,
  resume = resumeWatchers,
) {
  return async function handleJobList(request: JobCalls['job:list']['argument']): Promise<RendererJob[]> {
    const account = capturePaidAiRequestAccountScope(request, session);
    const userId = account.expectedUserId;
    if (!account.ok || !userId) return [];
    const isStrict = request.requireServer === true;
    try {
      const rows = await recoverableRows(userId, account, isStrict);
      if (!account.isCurrent()) return [];
      const own = rows.filter(({ id }) => lifecycle.registerJobOwner(String(id), userId));
      resume(own);
      return own.flatMap(shown);
    } catch (error) {
      console.warn('[job:list] DB 조회 실패:', messageOf(error));
      if (isStrict && account.isCurrent()) throw codedError(LIST_UNAVAILABLE, { cause: error });
      return [];
    }
  };

  async function recoverableRows(userId: string, account: PaidAiRequestScope, isStrict: boolean): Promise<JobRow[]> {
    const activeSince = new Date(serverNow() - ACTIVE_SINCE_MS).toISOString();
    let stored: LooseRecord[] = [];
    try {
      stored = await remote.listRecoverableJobs(account.expectedAccountScope, activeSince);
      if (!account.isCurrent()) return [];
      keep(stored);
    } catch (error) {
      if (isStrict) throw error;
      console.warn('[job:list] Supabase fetch failed; using local recovery cache:', messageOf(error));
    }
    const rows = new Map<unknown, JobRow>(localRows(userId, activeSince).map((row) => [row.id, row]));
    for (const row of stored) rows.set(row.id, row);
    const told = await Promise.all([...rows.values()].map((row) => withServerStatus(row, account, isStrict)));
    return told.filter((row) => row !== null);
  }

  /** Stores the rows locally, because acknowledging a job needs its row. */
  function keep(rows: readonly LooseRecord[]): void {
    for (const row of rows) {
      lifecycle.upsertLocalJobCache(jobRowToCachePatch(row), 'job:list remote canonical cache', { deferSave: true });
    }
    if (rows.length > 0) lifecycle.saveLater('job:list remote canonical cache');
  }

  function localRows(userId: string, activeSince: string): JobRow[] {
    const select = (statuses: readonly string[], rest: string, values: readonly SqlValue[]) =>
      database().query(`SELECT * FROM jobs WHERE user_id = ? AND status IN (${statuses.map(() => '?')}) AND ${rest}`, [
        userId,
        ...statuses,
        ...values,
      ]);
    const { active, terminal } = RECOVERABLE_STATUSES;
    return [
      ...select(terminal, 'ack = 0 ORDER BY updated_at, id LIMIT ?', [MOST_RECOVERED.terminal]),
      ...select(active, 'created_at > ? ORDER BY created_at DESC, id LIMIT ?', [activeSince, MOST_RECOVERED.active]),
    ];
  }

  /**
   * Adds the server's status, because rows contain neither the location of a team job nor the address of a model. The
   * final status of a team job is saved in its row, because only this row can be acknowledged. Returns null if the job
   * belongs to another board.
   */
  async function withServerStatus(row: JobRow, account: PaidAiRequestScope, isStrict: boolean): Promise<JobRow | null> {
    if (row.type === TEAM_TILE_TYPE) return withTeamTile(row, account, isStrict);
    const isTeam = SERVER_SIDE_TEAM_JOB_TYPES.includes(String(row.type));
    const isModel = row.type === 'threed' && row.status === 'completed';
    if ((!isTeam && !isModel) || !server.isConfigured()) return row;
    const jobId = String(row.id);
    let hasAnswered = false;
    try {
      const read = isTeam ? server.getTeamTextToImageJobStatus : server.getJobStatus;
      const status = await read(jobId, account);
      hasAnswered = true;
      if (!isTeam) return { ...row, ...status, type: row.type };
      if (!account.isCurrent() || !isSameTeamJob(row, status)) return null;
      const { failureCode: failure_code, failureMessageForUser: failure_message_for_user } = status;
      const told = { ...row, ...status, type: teamTypeOf(row, status), failure_code, failure_message_for_user };
      lifecycle.upsertLocalJobCache(jobRowToCachePatch(told), 'team job recovery');
      return told;
    } catch (error) {
      console.warn('[job:list] the status of a job could not be read:', jobId, codeOf(error) ?? messageOf(error));
      if (!isTeam) return row;
      // The server did not answer. Leaving out the job would make it look deleted.
      if (isStrict && !hasAnswered && !isAnswered(error)) throw error;
      return null;
    }
  }

  /** The window may have closed after the team's history had stored the pattern, but before the row was written. */
  async function withTeamTile(row: JobRow, account: PaidAiRequestScope, isStrict: boolean): Promise<JobRow | null> {
    try {
      const item = await readTeamTile(row, account);
      if (!item?.result) return row;
      const { assetId } = item.result;
      if (row.asset_id && row.asset_id !== assetId) return null;
      const { organizationId, projectId, historyId, recipe } = item;
      const { sourceAssetId, sourceNodeId } = recordOf(recipe);
      const cached = { id: String(row.id), status: 'success', assetId, taskId: assetId, error: null };
      if (!lifecycle.upsertLocalJobCache(cached, 'team tile recovery').ok) return null;
      return {
        ...{ ...row, status: 'success', asset_id: assetId, task_id: assetId, error: null, history_id: historyId },
        ...{ ownerScope: 'organization', organizationId, projectId },
        ...{ source_asset_id: sourceAssetId, source_node_id: sourceNodeId },
      };
    } catch (error) {
      console.warn('[job:list] a team tile could not be read:', row.id, codeOf(error) ?? messageOf(error));
      if (isStrict && !isAnswered(error)) throw error;
      return null;
    }
  }
}

function isAnswered(error: unknown): boolean {
  const { status } = recordOf(error);
  return typeof status === 'number' && status >= 400 && status < 500;
}

/** Uses the server's type, but only for jobs that run on the server. */
function teamTypeOf(row: JobRow, { type }: LooseRecord): unknown {
  return SERVER_SIDE_TEAM_JOB_TYPES.includes(String(type)) ? type : row.type;
}

/** Skips a row that cannot be read, so that the others are still listed. */
function shown(row: JobRow): RendererJob[] {
  try {
    return [jobRowToRendererJob(row)];
  } catch (error) {
    console.warn('[job:list] left out a job:', row.id, messageOf(error));
    return [];
  }
}
