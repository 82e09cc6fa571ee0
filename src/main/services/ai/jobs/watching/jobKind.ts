/**
 * Describes one kind of job for the watcher. All kinds are watched in the same way; they differ in the request data
 * that they keep, in the result fields, and in the texts and progress values that users see.
 */

import { type AiJob, aiJobOfType } from '../../../../../shared/ai/aiJobTable.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId, WorkspaceId } from '../../../../../shared/ids.ts';
import {
  firstPresent,
  firstText,
  isRecord,
  type LooseRecord,
  recordOf,
  textOf,
} from '../../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import type { JobEventDetails } from '../jobLifecycle.ts';

export interface WatchedJob {
  jobId: string;
  ownerUserId: string | null;
  expectedAccountScope: AccountScope | null;
  /** The placeholder node. */
  tempTaskId: string | null;
  boardId: ProjectId | null;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  /** The organization and project of a job on a team board. */
  team: { organizationId: string | null; projectId: WorkspaceId | null } | null;
}

export type CompletedJob = JobEventDetails<'job:completed'>;

export interface JobKind<Facts extends object = object> {
  /** Used in log lines and when a row is written. */
  name: string;
  jobs: readonly [AiJob, ...AiJob[]];
  typeRefusal: string;
  /** Returns the type for the row on this computer, if it depends on the request. */
  rowType?(job: WatchedJob & Facts): string;
  /** Collects the request data that the result will need. */
  readFacts(from: WatchSource): Facts;
  /** Throws if the status belongs to another job, board or organization. */
  bindTeamStatus(job: WatchedJob & Facts, status: LooseRecord): void;
  completed(job: WatchedJob & Facts, status: LooseRecord): CompletedJob;
  /** Returns whether the result is complete. By default, a result is complete if it has an asset. */
  isWhole?(job: WatchedJob & Facts, completed: CompletedJob): boolean;
  texts(job: WatchedJob & Facts, status: LooseRecord): FailureTexts;
  /** Replaces the server's text with our own one for results that the server still has to verify. */
  hidesServerText?: boolean;

  /** Decides what happens if the answer to a submit already contains the final status. */
  onFinalAnswer(job: WatchedJob, answer: LooseRecord): 'settle' | 'read' | 'follow';
  /** Check the answer to a submit against the board even if the job is still running. */
  bindsAnswer?: boolean;
  /** Send no event about a team job before its status has been read. */
  isTeamQuietAtFirst?: boolean;
  /**
   * A team job ends if reading its status fails with one of these codes. After any other error, the read is repeated.
   */
  teamFailures?: Readonly<Record<string, TeamFailure>>;

  progress: { charged: number; provider_waiting: number; result_ingesting: number; other?: number };
  delaysMs?: readonly number[];
  /** Which server statuses must match exactly, including upper and lower case: "all", or only the final ones. */
  exactWords?: 'all' | 'final';
  /** Report only queued jobs as waiting, and only results in transfer as downloads. */
  hasFewSteps?: boolean;
  /** Show users that the server has accepted the job. */
  isAnnounced?: boolean;
  /** Include the provider's job id while the job is running. */
  keepsProviderJobId?: boolean;
  /** Returns additional fields for every update, besides the board and the source. */
  meta?(job: WatchedJob & Facts): LooseRecord;
}

export interface FailureTexts {
  noResult: string;
  reconcile: string;
  failed: string;
}

/** 'end' stops watching without changing the row or sending an event. */
export type TeamFailure = 'end' | { message: string; isAcknowledged?: boolean };

/** The submitted request, or the row of a job after a restart, with all objects in which they store their data. */
export interface WatchSource {
  source: LooseRecord;
  meta: LooseRecord;
  summary: LooseRecord;
  /** The options that the server used. */
  option: LooseRecord;
  answer: LooseRecord;
}

export function readWatchSource(given: object, answer: LooseRecord): WatchSource {
  const source = recordOf(given);
  return {
    source,
    meta: recordOf(source.meta),
    summary: recordOf(source.request_summary),
    option: recordOf(answer.option),
    answer,
  };
}

/** Returns null if there is no job id, because the server could not be asked about such a job. */
export function readWatchedJob({ source, meta, summary, answer }: WatchSource): WatchedJob | null {
  const jobId = firstText(source.jobId, source.id, source.job_id, answer.jobId);
  if (!jobId) return null;
  const scopes = [source, recordOf(source.teamScope), recordOf(meta.teamScope)];
  const inScopes = (key: string) => firstPresent(...scopes.map((scope) => scope[key]));
  const isTeam = inScopes('ownerScope') === 'organization' || textOf(source.type).startsWith('team_');
  return {
    jobId,
    ownerUserId: firstText(source.ownerUserId, source.user_id, source.userId),
    expectedAccountScope: (source.expectedAccountScope as AccountScope | undefined) ?? null,
    tempTaskId: firstText(
      source.tempTaskId,
      source.temp_task_id,
      source.client_temp_task_id,
      source.generation_temp_task_id,
      meta.taskId,
      recordOf(summary.client).tempTaskId,
      recordOf(summary.generation).tempTaskId,
    ),
    boardId: firstText(source.boardId, source.board_id, meta.boardId, recordOf(summary.board).boardId),
    sourceAssetId: firstText(
      source.sourceAssetId,
      source.source_asset_id,
      meta.sourceAssetId,
      recordOf(summary.source).assetId,
    ),
    sourceNodeId: firstText(
      source.sourceNodeId,
      source.source_node_id,
      meta.sourceNodeId,
      recordOf(summary.source).sourceNodeId,
    ),
    team: isTeam
      ? { organizationId: firstText(inScopes('organizationId')), projectId: firstText(inScopes('projectId')) }
      : null,
  };
}

/** Returns whether a row with this type belongs to this kind of job. */
export function takesType({ jobs }: Pick<JobKind, 'jobs'>, type: unknown): boolean {
  const job = aiJobOfType(type);
  return job !== null && jobs.includes(job);
}

export function rowTypeOf<Facts extends object>(kind: JobKind<Facts>, job: WatchedJob & Facts): string {
  const [{ rowType, teamType }] = kind.jobs;
  return kind.rowType?.(job) ?? (job.team && teamType ? teamType : rowType);
}

export function firstRecord(...values: readonly unknown[]): LooseRecord | null {
  return values.find(isRecord) ?? null;
}

export function teamFields({ team }: Pick<WatchedJob, 'team'>) {
  return team ? { ownerScope: 'organization' as const, ...team } : {};
}

/** Throws unless all ids match: an answer for another board may be visible to that board's members only. */
export function requireSameTeamJob(
  job: Pick<WatchedJob, 'jobId' | 'boardId' | 'team'>,
  status: LooseRecord,
  { message = 'Team generation status scope mismatch.', code = 'team_ai_status_scope_mismatch' } = {},
): void {
  if (!job.team) return;
  const isSame =
    status.ownerScope === 'organization' &&
    status.jobId === job.jobId &&
    status.boardId === job.boardId &&
    status.organizationId === job.team.organizationId &&
    status.projectId === job.team.projectId;
  if (!isSame || !job.boardId || !job.team.organizationId || !job.team.projectId) throw codedError(code, { message });
}

/** A team's result is complete only with its history entry, which the answer to the submit may not contain yet. */
export function settleIfComplete(job: WatchedJob, answer: LooseRecord): 'settle' | 'read' {
  const isWhole = answer.status !== 'completed' || (answer.resultAssetId && answer.historyId);
  return job.team && !isWhole ? 'read' : 'settle';
}

/** Returns the fields that every finished job reports. */
export function completedJob(
  job: WatchedJob,
  status: LooseRecord,
  { label, ...own }: Partial<CompletedJob> & Pick<CompletedJob, 'type' | 'label'>,
): CompletedJob {
  const assetId = firstText(status.resultAssetId);
  const mime = firstText(status.resultMime) ?? 'image/png';
  return {
    ...teamFields(job),
    tempTaskId: job.tempTaskId,
    taskId: assetId,
    boardId: job.boardId,
    assetId,
    resultAssetId: assetId,
    finalPath: null,
    historyId: firstText(status.historyId),
    sourceAssetId: job.sourceAssetId,
    sourceNodeId: job.sourceNodeId,
    resultMime: mime,
    mimeType: mime,
    mode: 'render',
    assetType: 'image',
    label,
    modelLabel: label,
    ...own,
  };
}
