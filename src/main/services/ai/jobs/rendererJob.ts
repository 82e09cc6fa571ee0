/**
 * Converts a stored job to the form that windows show: as a placeholder node, or with its result. The result has the
 * same fields as in the event that first reported it.
 */
import { AI_JOBS, aiJobOfType } from '../../../../shared/ai/aiJobTable.ts';
import { getFeatureBaseName } from '../../../../shared/ai/featureNameRegistry.ts';
import type { JobFailureFields, RendererJob } from '../../../../shared/channels/job.ts';
import { firstText, type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import type { JobPatch } from './jobLifecycle.ts';
import {
  completedJob,
  type JobKind,
  readWatchedJob,
  readWatchSource,
  rowTypeOf,
  takesType,
  teamFields,
  type WatchedJob,
} from './watching/jobKind.ts';
import { JOB_KINDS } from './watching/jobKinds.ts';

/** A row of this computer or of the server. Team and 3D jobs also include the latest status from the server. */
export type JobRow = LooseRecord;

/**
 * The keys are in lower case because normalizeRendererJobStatus lowers the status before the
 * lookup. A status without an entry, such as "failed" or "cancelled", keeps its own name.
 */
const WINDOW_STATUSES: ReadonlyMap<string, string> = new Map([
  ['completed', 'success'],
  ['queued', 'pending'],
  ['result_ingesting', 'downloading'],
  ['result_prepared', 'downloading'],
  ['charged', 'running'],
  ['provider_waiting', 'running'],
  ['provider_submitting', 'running'],
  ['reconcile_required', 'failed'],
]);

/**
 * Used by readRow only if no job kind takes the type and neither the feature names nor the job
 * table has a name for it. If this table has none either, the type itself becomes the label.
 */
const TYPE_LABELS: Readonly<Record<string, string>> = {
  image: 'Render',
  seamless_pro: 'Seamless Pro',
  pbr: 'PBR Generator',
};

/**
 * Progress is 0 here even for a completed row, so read the state from the status.
 */
export function jobRowToRendererJob(row: JobRow): RendererJob {
  const { job, completed } = readRow(row);
  const { tempTaskId, taskId, boardId, sourceAssetId, sourceNodeId, historyId } = completed;
  // The job's own source ids come first, because a kind may clear them in its result, as the
  // image-edit kind does for text-to-image. Empty values are filtered out below, so a key in meta
  // means that there is a value.
  const known = {
    boardId,
    sourceAssetId: job.sourceAssetId ?? sourceAssetId,
    sourceNodeId: job.sourceNodeId ?? sourceNodeId,
    historyId,
    provider: row.provider,
    providerStatus: row.provider_status,
    providerJobId: row.provider_job_id,
  };
  // The result fields are spread first so that the id, status, error and dates of the row win over
  // fields of the same name.
  return {
    ...completed,
    id: job.jobId,
    ownerUserId: job.ownerUserId,
    status: normalizeRendererJobStatus(row.status),
    progress: 0,
    error: firstText(row.error, row.failure_message_for_user, row.failure_code),
    ...failureOf(row),
    createdAt: textOf(row.created_at),
    updatedAt: firstText(row.updated_at),
    meta: {
      taskId: tempTaskId ?? taskId,
      ...(job.team && { ...teamFields(job), cancellable: false }),
      ...Object.fromEntries(Object.entries(known).filter(([, value]) => value)),
    },
  };
}

/**
 * The window status of "reconcile_required" is plain "failed", so the code keeps the difference:
 * it replaces even a failure_code that the row has. Empty fields are left out instead of being set
 * to null.
 */
function failureOf({ status, failure_code, failure_message_for_user }: JobRow): JobFailureFields {
  const failureCode = textOf(status).toLowerCase() === 'reconcile_required' ? 'reconcile_required' : failure_code;
  return {
    ...(textOf(failureCode) && { failureCode: textOf(failureCode) }),
    ...(textOf(failure_message_for_user) && { failureMessageForUser: textOf(failure_message_for_user) }),
  };
}

/** Converts a server job to the row that this computer stores. */
export function jobRowToCachePatch(row: JobRow): JobPatch {
  // A known kind chooses the stored type, so a team job is stored under its team type although
  // windows get the feature name. A type that no kind takes is stored as it is.
  const { kind, job, completed } = readRow(row);
  return {
    id: job.jobId,
    type: kind ? rowTypeOf(kind, job) : textOf(row.type),
    status: normalizeRendererJobStatus(row.status),
    userId: job.ownerUserId,
    boardId: job.boardId,
    tempTaskId: job.tempTaskId,
    taskId: completed.taskId,
    assetId: completed.assetId,
    error: firstText(row.error, row.failure_message_for_user, row.failure_code),
    ack: false,
    createdAt: firstText(row.created_at),
    updatedAt: firstText(row.updated_at),
  };
}

/** Converts a server status to one that windows know. Unknown values are returned in lower case. */
export function normalizeRendererJobStatus(status: unknown): string {
  // For example, "CHARGED" gives "running", and "Cancelled", which has no entry, gives
  // "cancelled".
  const word = textOf(status).toLowerCase();
  return WINDOW_STATUSES.get(word) ?? word;
}

/**
 * Shared first step of both converters, so that the stored row and the windows agree on the
 * result. The row needs an id, since readWatchedJob returns null without one.
 */
function readRow(row: JobRow) {
  const type = textOf(row.type);
  const kind = JOB_KINDS.find((candidate) => takesType(candidate, type));
  // There is no answer to a submit here, so all request data comes from the row itself.
  const from = readWatchSource(row, {});
  const job = { ...(readWatchedJob(from) as WatchedJob), ...kind?.readFacts(from) };
  // Rows come with snake_case or camelCase names. The code that builds the result reads only the
  // names set here, so a column under another name has to be added to these lists.
  const status = {
    ...row,
    resultAssetId: firstText(row.resultAssetId, row.result_asset_id, row.asset_id),
    historyId: firstText(row.historyId, row.history_id),
    resultMime: firstText(row.result_mime, row.resultMime, row.mime_type, row.mimeType),
    providerJobId: firstText(row.providerJobId, row.provider_job_id),
  };
  const known = aiJobOfType(type);
  // Types without a kind get the common result fields. The tile entry is spread last to replace
  // the stored type: "team_tile_manager" is reported as "tile_manager".
  const completed = kind
    ? kind.completed(job, status)
    : completedJob(job, status, {
        type,
        label: getFeatureBaseName(type) ?? known?.product ?? TYPE_LABELS[type] ?? type,
        ...(known === AI_JOBS.tiles && { type: 'tile_manager', feature: 'tile_manager', historyType: 'TILE_MANAGER' }),
      });
  // completedJob sets finalPath to null, so the path from the row is added after the kind has
  // built its result.
  return { kind: kind as JobKind | undefined, job, completed: { ...completed, finalPath: firstText(row.final_path) } };
}
