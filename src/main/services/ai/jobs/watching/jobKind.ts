/**
 * What the watcher must know of one kind of job. All kinds are followed alike; they differ in what they remember of the
 * request, in what they tell of the result, and in the words and numbers that users see meanwhile.
 */

import { codedError } from '../../../../../shared/errors/codedError.ts';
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
  /** The waiting node. */
  tempTaskId: string | null;
  boardId: string | null;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  /** Where a job of a team board belongs. */
  team: { organizationId: string | null; projectId: string | null } | null;
}

export type CompletedJob = JobEventDetails<'job:completed'>;

export interface JobKind<Facts extends object = object> {
  /** In the log, and with every write of a row. */
  name: string;
  /** Whether a row of this type, as it is written, is one of these jobs. */
  takesType(type: string): boolean;
  typeRefusal: string;
  /** Of the row on this computer. */
  rowType(job: WatchedJob & Facts): string;
  /** What the result will have to tell of its request. */
  readFacts(from: WatchSource): Facts;
  /** Throws for the status of another job, board or organization. */
  bindTeamStatus(job: WatchedJob & Facts, status: LooseRecord): void;
  completed(job: WatchedJob & Facts, status: LooseRecord): CompletedJob;
  /** Unless it says otherwise, a result is one that has an asset. */
  isWhole?(job: WatchedJob & Facts, completed: CompletedJob): boolean;
  texts(job: WatchedJob & Facts, status: LooseRecord): FailureTexts;
  /** The text for results that the server has yet to verify stands in place of the server's own. */
  hidesServerText?: boolean;

  /** What to do with a submit that was answered with the end of the job. */
  onFinalAnswer(job: WatchedJob, answer: LooseRecord): 'settle' | 'read' | 'follow';
  /** The answer to a submit is held against the board even while the job runs. */
  bindsAnswer?: boolean;
  /** Of a team job nothing is told before its status was read. */
  isTeamQuietAtFirst?: boolean;
  /** A team job whose read fails with one of these codes is over; every other failure is tried again. */
  teamFailures?: Readonly<Record<string, TeamFailure>>;

  progress: { charged: number; provider_waiting: number; result_ingesting: number; other?: number };
  delaysMs?: readonly number[];
  /** Server words in another case are not understood: "all", or only where they would end the job. */
  exactWords?: 'all' | 'final';
  /** Only a queued job waits, and only a result on its way is a download. */
  hasFewSteps?: boolean;
  /** Windows tell the user that the server has the job. */
  isAnnounced?: boolean;
  /** Windows may want the provider's id while the job runs. */
  keepsProviderJobId?: boolean;
  /** In every update, beside the board and the source. */
  meta?(job: WatchedJob & Facts): LooseRecord;
}

export interface FailureTexts {
  noResult: string;
  reconcile: string;
  failed: string;
}

/** 'end' leaves the row as it is and says nothing. */
export type TeamFailure = 'end' | { message: string; isAcknowledged?: boolean };

/** The request as it was submitted, or the row of a job after a restart, with the places where both keep their facts. */
export interface WatchSource {
  source: LooseRecord;
  meta: LooseRecord;
  summary: LooseRecord;
  /** What the server settled on. */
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

/** Null without an id: nothing could be asked about such a job. */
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

export function firstRecord(...values: readonly unknown[]): LooseRecord | null {
  return values.find(isRecord) ?? null;
}

export function teamFields({ team }: Pick<WatchedJob, 'team'>) {
  return team ? { ownerScope: 'organization' as const, ...team } : {};
}

/** Everything must be the job's own: the answer could be that of another board, which its members alone may see. */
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

/** A team's result counts with its history entry only, which the answer to the submit may not have yet. */
export function settleWhenWhole(job: WatchedJob, answer: LooseRecord): 'settle' | 'read' {
  const isWhole = answer.status !== 'completed' || (answer.resultAssetId && answer.historyId);
  return job.team && !isWhole ? 'read' : 'settle';
}

/** What every finished job tells. */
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
