import type { JobMaterializationReceipt, ReceiptRefusal } from '../ai/jobMaterializationReceipt.ts';
import type { ServerJobStatus } from '../ai/serverJobStatus.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

export type JobStatusWord = 'pending' | 'running' | 'downloading' | 'success' | 'failed' | 'cancelled';

/** What both a finished job and a listed one tell about the result and the request that it came from. */
export interface JobResultFields {
  /** Jobs of a team board only. */
  ownerScope?: 'organization';
  organizationId?: string | null;
  projectId?: string | null;
  tempTaskId: string | null;
  taskId: string | null;
  boardId: string | null;
  assetId: string | null;
  resultAssetId?: string | null;
  /** Null for results of the server: the asset store has them. */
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
  /** The full recipe stands in the history entry, not on the board. */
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

/** A job as the list gives it: enough to show its waiting node again, or to place its result. */
export interface RendererJob extends JobResultFields {
  id: string;
  ownerUserId: string | null;
  type: string;
  /** One of the known words, or a word of a later server in lower case. */
  status: JobStatusWord | (string & {}) | null | undefined;
  progress: number;
  error: string | null;
  createdAt: string;
  updatedAt: string | null;
  meta: LooseRecord & { taskId: string | null; cancellable?: false };
}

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
  projectId?: string | null;
  status: JobStatusWord;
  progress: number;
  /** The server holds the job back for now. */
  queueWaiting?: boolean;
  /** Key of the text that tells the user what goes on. */
  activityMessageKey?: string;
  providerStatus?: string | null;
  providerJobId?: string | null;
  meta: JobUpdateMeta;
}

export interface JobUpdateMeta extends LooseRecord {
  boardId: string | null;
  serverBacked: true;
  providerStatus?: string | null;
  resumedAfterRestart?: true;
}

export interface JobCompletedEvent extends OwnedJobEvent, JobResultFields {
  type: string;
}

export interface JobFailedEvent extends OwnedJobEvent {
  error: string;
}

export interface JobCancelledEvent extends OwnedJobEvent {
  error?: string;
  message?: string;
  failureCode?: string | null;
  meta?: LooseRecord;
}

export interface JobRefusal {
  success: false;
  /** The account changed, or the job is another user's: then `error` tells so too. */
  cancelled?: false;
  skipped?: boolean;
  error?: string | null;
  reason?: string | null;
}

export type CancelAnswer =
  /** The server's own answer; only its status "cancelled" ends the job. */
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
        /** No durable board that shows the result was seen yet: save the board, then ask again. */
        | 'materialization_main_durable_authority_missing';
    });

export interface LifecycleUpdate extends OfKnownAccount {
  jobId: string;
  /** True ends the job for good: nobody needs to be told of it again. */
  ack?: boolean;
  /** A successful job is acknowledged only with it. */
  materializationProofToken?: string;
  /** Instead of a proof: the picture was taken off its board, or the board is gone. It stays in the history. */
  discarded?: boolean;
  status?: JobStatusWord;
  error?: string | null;
  taskId?: string;
  tempTaskId?: string;
  finalPath?: string;
  boardId?: string;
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
   * The account's running jobs, and the finished ones that are not acknowledged. While the server cannot be reached, these
   * are the jobs that this computer knows; with `requireServer`, the call is rejected instead.
   */
  'job:list': Call<OfKnownAccount & { requireServer?: boolean }, RendererJob[]>;
}

export interface JobEvents {
  'job:created': JobCreatedEvent;
  'job:updated': JobUpdatedEvent;
  'job:completed': JobCompletedEvent;
  'job:failed': JobFailedEvent;
  'job:cancelled': JobCancelledEvent;
}
