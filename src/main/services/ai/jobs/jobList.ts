/**
 * Lists the account's jobs after a restart: running ones, finished ones that are not acknowledged, and those that a board
 * still waits for. The server's list takes precedence. Local rows replace it if the server can't be reached, and add the
 * jobs of team boards and those that ran on this computer.
 */

import { AI_JOBS, aiJobOfType } from '../../../../shared/ai/aiJobTable.ts';
import { createPermits } from '../../../../shared/async/permits.ts';
import { type AwaitedJob, type JobCalls, type RendererJob, UNREADABLE_JOB } from '../../../../shared/channels/job.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { SqlValue } from '../../../db/index.ts';
import { serverNow } from '../../../utils/serverClock.ts';
import { isMissingJob } from '../submits/jobSubmit.ts';
import { isSameTeamJob, type JobHost, jobHost } from './jobHost.ts';
import { resumeWatchers } from './jobWatchers.ts';
import {
  createPaidAiAccountChangedError as accountChanged,
  capturePaidAiRequestAccountScope,
  type PaidAiRequestScope,
} from './paidAiRequestAccountScope.ts';
import { MOST_RECOVERED, RECOVERABLE_STATUSES } from './remoteJobs.ts';
import { type JobRow, jobRowToCachePatch, jobRowToRendererJob } from './rendererJob.ts';

const LIST_UNAVAILABLE = 'job_list_unavailable';
const ACTIVE_SINCE_MS = 48 * 60 * 60 * 1000;
const { teamType: TEAM_TILES } = AI_JOBS.tiles;
/** These codes mean that the user has left the team or may no longer open the board. */
const NO_ACCESS_CODES: readonly unknown[] = ['team_ai_job_unavailable', 'team_history_read_forbidden'];
/** Limits how many jobs the server is asked about at the same time. */
const MOST_STATUS_REQUESTS = 16;

/** What the list needs to know about a request. */
interface Question {
  userId: string;
  account: PaidAiRequestScope;
  isStrict: boolean;
  awaited: readonly AwaitedJob[];
}

export function createJobList(
  { session, database, lifecycle, remote, server, readTeamTile }: JobHost = jobHost,
  resume = resumeWatchers,
) {
  return async function handleJobList(request: JobCalls['job:list']['argument']): Promise<RendererJob[]> {
    const account = capturePaidAiRequestAccountScope(request, session);
    const userId = account.expectedUserId;
    const isStrict = request.requireServer === true;
    try {
      if (!account.ok || !userId) throw accountChanged();
      const rows = await recoverableRows({ userId, account, isStrict, awaited: request.awaited ?? [] });
      if (!account.isCurrent()) throw accountChanged();
      const own = rows.filter(({ id }) => lifecycle.registerJobOwner(String(id), userId));
      resume(own);
      return own.flatMap(shown);
    } catch (error) {
      console.warn('[job:list] DB 조회 실패:', messageOf(error));
      // An empty list would mean that the server has never received the awaited jobs.
      if (isStrict) throw codedError(LIST_UNAVAILABLE, { cause: error });
      return [];
    }
  };

  async function recoverableRows(question: Question): Promise<JobRow[]> {
    const { userId, account, isStrict } = question;
    const activeSince = new Date(serverNow() - ACTIVE_SINCE_MS).toISOString();
    const rows = new Map<unknown, JobRow>();
    try {
      const stored = await remote.listRecoverableJobs(account.expectedAccountScope, activeSince);
      if (!account.isCurrent()) return [];
      keep(stored);
      for (const row of localRows(userId, activeSince)) rows.set(row.id, row);
      for (const row of stored) rows.set(row.id, row);
      await addUnlisted(rows, new Set(stored.map(({ id }) => id)), question);
    } catch (error) {
      if (isStrict) throw error;
      console.warn('[job:list] Supabase fetch failed; using local recovery cache:', messageOf(error));
      for (const row of localRows(userId, activeSince)) {
        // The row is written before the request is sent, so only the server knows whether there is such a job.
        if (row.status !== 'pending') rows.set(row.id, row);
      }
    }
    const permits = createPermits(MOST_STATUS_REQUESTS);
    const told = await Promise.all([...rows.values()].map((row) => permits.run(() => withServerStatus(row, account))));
    return told.filter((row) => row !== null);
  }

  /**
   * Asks the server for the personal jobs that its list lacks although a board or this computer expects them. Jobs that it
   * doesn't know were never sent, for example because the program was killed before.
   */
  async function addUnlisted(
    rows: Map<unknown, JobRow>,
    listed: ReadonlySet<unknown>,
    { userId, account, awaited }: Question,
  ): Promise<void> {
    const sent = [...rows.values()].filter((row) => !listed.has(row.id) && isPersonalServerJob(row) && isActive(row));
    const missing = awaited.filter(({ jobId }) => !rows.has(jobId));
    const ofTeam = missing.filter(({ boardId }) => namesTeamBoard(boardId));
    const personal = missing.filter((job) => !ofTeam.includes(job));
    const ids = [...sent.map(({ id }) => String(id)), ...personal.map(({ jobId }) => jobId)];
    const found = ids.length ? await remote.readJobs(account.expectedAccountScope, ids) : [];
    const unsent = personal.flatMap(({ jobId }) => (found.some(({ id }) => id === jobId) ? [] : [jobId]));
    if (unsent.length) found.push(...(await remote.readLocalResults(account.expectedAccountScope, unsent)));
    if (!account.isCurrent()) return;
    for (const { id } of sent) rows.delete(id);
    keep(found);
    const isAwaited = new Set(personal.map(({ jobId }) => jobId as unknown));
    for (const row of found) {
      // Another computer has already placed the result of this job.
      if (row.ack === true && !isAwaited.has(row.id)) forget(row);
      else rows.set(row.id, row);
    }
    const createdAt = new Date(serverNow()).toISOString();
    for (const { jobId: id, boardId } of ofTeam) {
      rows.set(id, { id, type: '', board_id: boardId, user_id: userId, created_at: createdAt });
    }
  }

  /** Stores the rows locally, because acknowledging a job needs its row. */
  function keep(rows: readonly LooseRecord[]): void {
    for (const row of rows) {
      lifecycle.upsertLocalJobCache(jobRowToCachePatch(row), 'job:list remote canonical cache', { deferSave: true });
    }
    if (rows.length > 0) lifecycle.saveLater('job:list remote canonical cache');
  }

  function forget({ id }: LooseRecord): void {
    lifecycle.upsertLocalJobCache({ id: String(id), ack: true }, 'job:list acknowledged elsewhere');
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
   * final status of a team job is saved in its row, because only this row can be acknowledged. Returns null if the server
   * doesn't have the job, or if it belongs to another board.
   */
  async function withServerStatus(row: JobRow, account: PaidAiRequestScope): Promise<JobRow | null> {
    if (row.type === TEAM_TILES) return withTeamTile(row, account);
    const isTeam = !row.type || String(row.type).startsWith('team_');
    const isModel = row.type === AI_JOBS.model.rowType && row.status === 'completed';
    if ((!isTeam && !isModel) || !server.isConfigured()) return row;
    const jobId = String(row.id);
    let status: LooseRecord | null;
    try {
      const read = isTeam ? server.getTeamTextToImageJobStatus : server.getJobStatus;
      status = await read(jobId, account);
    } catch (error) {
      // Only the team's history knows the tile patterns that this account has made.
      if (isTeam && isMissingJob(error)) return row.type ? null : withTeamTile({ ...row, type: TEAM_TILES }, account);
      if (isTeam && hasNoAccess(error)) return null;
      console.warn('[job:list] the status of a job could not be read:', jobId, codeOf(error) ?? messageOf(error));
      // Leaving out the job would make it look as if it had never been sent.
      return isTeam ? { ...row, status: UNREADABLE_JOB } : row;
    }
    if (!isTeam) return { ...row, ...status, type: row.type };
    if (!account.isCurrent() || !isSameTeamJob(row, status)) return null;
    try {
      const { failureCode: failure_code, failureMessageForUser: failure_message_for_user } = status;
      const told = { ...row, ...status, type: teamTypeOf(row, status), failure_code, failure_message_for_user };
      lifecycle.upsertLocalJobCache(jobRowToCachePatch(told), 'team job recovery');
      return told;
    } catch (error) {
      console.warn('[job:list] left out a team job:', jobId, messageOf(error));
      return null;
    }
  }

  /** The window may have closed after the team's history had stored the pattern, but before the row was written. */
  async function withTeamTile(row: JobRow, account: PaidAiRequestScope): Promise<JobRow | null> {
    try {
      const item = await readTeamTile(row, account);
      // Without a local row, nothing but the history proves that there was such a job.
      if (!item?.result) return row.status ? row : null;
      const { assetId } = item.result;
      if (row.asset_id && row.asset_id !== assetId) return null;
      const { organizationId, projectId, historyId, recipe } = item;
      const { sourceAssetId, sourceNodeId } = recordOf(recipe);
      const told = {
        ...row,
        status: 'success',
        asset_id: assetId,
        task_id: assetId,
        error: null,
        history_id: historyId,
      };
      if (!lifecycle.upsertLocalJobCache(jobRowToCachePatch(told), 'team tile recovery').ok) return null;
      return {
        ...told,
        ownerScope: 'organization',
        organizationId,
        projectId,
        source_asset_id: sourceAssetId,
        source_node_id: sourceNodeId,
      };
    } catch (error) {
      console.warn('[job:list] a team tile could not be read:', row.id, codeOf(error) ?? messageOf(error));
      return hasNoAccess(error) ? null : { ...row, status: UNREADABLE_JOB };
    }
  }
}

function isPersonalServerJob({ type }: JobRow): boolean {
  const job = aiJobOfType(type);
  return job?.runsOn === 'server' && job.teamType !== type;
}

function isActive({ status }: JobRow): boolean {
  return (RECOVERABLE_STATUSES.active as readonly unknown[]).includes(status);
}

function hasNoAccess(error: unknown): boolean {
  return NO_ACCESS_CODES.includes(codeOf(error));
}

/** Uses the server's type, but only for jobs that run on the server. */
function teamTypeOf(row: JobRow, { type }: LooseRecord): unknown {
  const job = aiJobOfType(type);
  return job?.runsOn === 'server' && job.teamType === type ? type : row.type;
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
