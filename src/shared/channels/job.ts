import type { JobMaterializationReceipt, ReceiptRefusal } from '../ai/jobMaterializationReceipt.ts';
import type { ServerJobStatus } from '../ai/serverJobStatus.ts';
import type { ProjectId, WorkspaceId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

export type JobStatusWord = 'pending' | 'running' | 'downloading' | 'success' | 'failed' | 'cancelled';

/** The fields that finished and listed jobs have in common: the result and the original request. */
export interface JobResultFields {
  /** Only set for jobs of a team board. */
  ownerScope?: 'organization';
  organizationId?: string | null;
  projectId?: WorkspaceId | null;
  tempTaskId: string | null;
  taskId: string | null;
  boardId: ProjectId | null;
  assetId: string | null;
  resultAssetId?: string | null;
  /** Null for results on the server, because they are in the asset store. */
  finalPath: string | null;
  historyId: string | null;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  label: string;
  modelLabel?: string;
  resultMime?: string;
  mimeType?: string;
  mode?: 'render' | 'video';
  assetType?: 'image' | 'video' | 'model_3d';
  feature?: string;
  historyType?: string;
  prompt?: string | null;
  modelId?: string | null;
  quality?: string | null;
  background?: string | null;
  output?: LooseRecord | null;
  optionId?: string | null;
  options?: LooseRecord | null;
  requestPolicy?: LooseRecord | null;
  img2imgEdit?: LooseRecord | null;
  /** The complete recipe is stored in the history entry and not on the board. */
  recipeStore?: 'history';
  img2styleRecipe?: LooseRecord;
  conceptToImageRecipe?: LooseRecord;
  videoRecipe?: LooseRecord;
  threedRecipe?: LooseRecord;
  maskAssetId?: string | null;
  originalSourceAssetId?: string | null;
  preparedSourceAssetId?: string | null;
  sizeMode?: string;
  fgAssetId?: string | null;
  bgAssetId?: string | null;
  sourceDimensions?: LooseRecord | null;
  textureFeatureVariant?: string | null;
  texturePipeline?: string | null;
  materialAnalysis?: unknown;
  thumbnailAssetId?: string | null;
  thumbnailUrl?: string | null;
  modelUrl?: string | null;
  glbUrl?: string | null;
  fbxUrl?: string | null;
  objUrl?: string | null;
  modelFormat?: string | null;
  format?: string | null;
}

/** Why a job ended without a result. `error` combines both values, and may contain a text of the main process. */
export interface JobFailureFields {
  /** "reconcile_required" if there is a result that the server still has to verify. */
  failureCode?: string | null;
  /** The server's text for the user, in Korean or English. */
  failureMessageForUser?: string | null;
}

/** A job in the list, with everything that is needed to show its placeholder again or to place its result. */
export interface RendererJob extends JobResultFields, JobFailureFields {
  id: string;
  ownerUserId: string | null;
  type: string;
  /** A known status, or a new value of the server in lower case. */
  status: JobStatusWord | (string & {}) | null | undefined;
  progress: number;
  error: string | null;
  createdAt: string;
  updatedAt: string | null;
  meta: LooseRecord & { taskId: string | null; cancellable?: false };
}

/**
 * A job whose result a board still waits for. The server's list lacks jobs of team boards and acknowledged ones. If the
 * answer doesn't contain an awaited job either, the server has never received it.
 */
export interface AwaitedJob {
  jobId: string;
  boardId: ProjectId | null;
}

/** The status of a listed job that the server could not be asked about. Ask again later. */
export const UNREADABLE_JOB = 'unreadable';

export interface OwnedJobEvent {
  id: string;
  ownerUserId: string;
}

export interface JobCreatedEvent extends OwnedJobEvent {
  type?: string;
  status?: JobStatusWord;
  progress?: number;
  label?: string;
  meta?: LooseRecord;
}

export interface JobUpdatedEvent extends OwnedJobEvent {
  ownerScope?: 'organization';
  organizationId?: string | null;
  projectId?: WorkspaceId | null;
  status: JobStatusWord;
  progress: number;
  /** The job is waiting in the server's queue. */
  queueWaiting?: boolean;
  /** The key of the text that describes the current step. */
  activityMessageKey?: string;
  providerStatus?: string | null;
  providerJobId?: string | null;
  meta: JobUpdateMeta;
}

export interface JobUpdateMeta extends LooseRecord {
  boardId: ProjectId | null;
  serverBacked: true;
  providerStatus?: string | null;
  resumedAfterRestart?: true;
}

export interface JobCompletedEvent extends OwnedJobEvent, JobResultFields {
  type: string;
}

export interface JobFailedEvent extends OwnedJobEvent, JobFailureFields {
  error: string;
}

export interface JobCancelledEvent extends OwnedJobEvent, JobFailureFields {
  error?: string;
  message?: string;
  meta?: LooseRecord;
}

export interface JobRefusal {
  success: false;
  /** Set if the account has changed or the job belongs to another user. `error` also contains the reason. */
  cancelled?: false;
  skipped?: boolean;
  error?: string | null;
  reason?: string | null;
}

export type CancelAnswer =
  /** The response of the server. The job has only ended if its status is "cancelled". */
  | (Partial<ServerJobStatus> & { cancelled: boolean; source: string })
  | (JobRefusal & {
      source?: string;
      code?: string | null;
      status?: number | 'timeout' | null;
      message?: string;
      details?: unknown;
    });

export interface ProofRequest extends OfKnownAccount {
  jobId: string;
  materializationReceipt: JobMaterializationReceipt;
}

export type ProofAnswer =
  | { success: true; materializationProofToken: string }
  | (JobRefusal & {
      reason?:
        | ReceiptRefusal
        | 'account_changed'
        | 'materialization_canonical_job_invalid'
        /** The board with the result hasn't been saved yet. Save it and try again. */
        | 'materialization_main_durable_authority_missing';
    });

export interface LifecycleUpdate extends OfKnownAccount {
  jobId: string;
  /** True confirms that the job is complete, so that it is no longer reported. */
  ack?: boolean;
  /** Required to acknowledge a successful job. */
  materializationProofToken?: string;
  /** Replaces the proof if the user has removed the image or the board was deleted. The image stays in the history. */
  discarded?: boolean;
  status?: JobStatusWord;
  error?: string | null;
  taskId?: string;
  tempTaskId?: string;
  finalPath?: string;
  boardId?: ProjectId;
  assetId?: string;
  type?: string;
  updatedAt?: string;
  ackedAt?: string;
}

export interface LifecycleStep {
  success: boolean;
  skipped: boolean;
  reason: string | null;
  error: string | null;
}

export type LifecycleAnswer =
  | (LifecycleStep & {
      source: string;
      remote?: LifecycleStep;
      cache?: { success?: true; source?: string; ack?: false };
    })
  | JobRefusal;

export interface JobCalls {
  'job:cancel': Call<OfKnownAccount & { jobId: string }, CancelAnswer>;
  'job:issue-materialization-proof': Call<ProofRequest, ProofAnswer>;
  'job:update-lifecycle': Call<LifecycleUpdate, LifecycleAnswer>;
  /**
   * Returns the account's running jobs, the finished ones that haven't been acknowledged, and the `awaited` ones. If the
   * server can't be reached, returns the jobs that it has surely received, or rejects with `requireServer`.
   */
  'job:list': Call<OfKnownAccount & { requireServer?: boolean; awaited?: readonly AwaitedJob[] }, RendererJob[]>;
}

export interface JobEvents {
  'job:created': JobCreatedEvent;
  'job:updated': JobUpdatedEvent;
  'job:completed': JobCompletedEvent;
  'job:failed': JobFailedEvent;
  'job:cancelled': JobCancelledEvent;
  /** The server doesn't have a job that was being watched. */
  'job:missing': OwnedJobEvent;
}
