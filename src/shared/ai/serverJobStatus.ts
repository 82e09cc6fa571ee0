/** The status of an AI job, as the API server returns it after a submit and for status requests. */
import type { ProjectId, WorkspaceId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';

export const ACTIVE_SERVER_STATUSES = [
  'queued',
  'pending',
  'running',
  'charged',
  'provider_waiting',
  'provider_submitting',
  'result_prepared',
  'result_ingesting',
  'downloading',
] as const;

/** "reconcile_required" means that there is a result, but the server has to verify it first. */
export const TERMINAL_SERVER_STATUSES = ['completed', 'failed', 'cancelled', 'reconcile_required'] as const;

export type ServerJobStatusWord = (typeof ACTIVE_SERVER_STATUSES)[number] | (typeof TERMINAL_SERVER_STATUSES)[number];

export interface ServerJobStatus extends TeamJobStatusFields, ThreeDJobStatusFields {
  success: boolean;
  jobId: string;
  /** Newer servers may return other values. They count as running. */
  status: ServerJobStatusWord | (string & {});
  resultAssetId?: string | null;
  resultMime?: string | null;
  historyId?: string | null;
  failureCode?: string | null;
  failureMessageForUser?: string | null;
  provider?: string | null;
  providerStatus?: string | null;
  providerJobId?: string | null;
  /** The options that the server chose. Only present after a submit. */
  option?: ServerJobOption | null;
  preparedSourceAssetId?: string | null;
  preparedSourceMime?: string | null;
}

export interface ServerJobOption {
  optionId?: string;
  modelId?: string;
  model?: string;
  size?: string;
  requestedSize?: string;
  imageSize?: PixelSize | null;
  quality?: string | null;
  background?: string | null;
  resultLabel?: string;
  modelLabel?: string;
  output?: LooseRecord | null;
}

export interface PixelSize {
  width: number;
  height: number;
}

interface TeamJobStatusFields {
  ownerScope?: 'organization';
  organizationId?: string;
  projectId?: WorkspaceId;
  boardId?: ProjectId;
  type?: string;
  feature?: string;
  tempTaskId?: string | null;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  endAssetId?: string | null;
  prompt?: string | null;
  modelId?: string | null;
  size?: string | null;
  imageSize?: PixelSize | null;
  quality?: string | null;
  background?: string | null;
  requestPolicy?: LooseRecord | null;
  img2imgEdit?: LooseRecord | null;
  optionId?: string | null;
  output?: LooseRecord | null;
  label?: string | null;
  dimensions?: PixelSize | null;
  magicErase?: LooseRecord | null;
  texture?: LooseRecord | null;
  video?: LooseRecord | null;
  options?: LooseRecord | null;
  resultFileExt?: string | null;
}

interface ThreeDJobStatusFields {
  modelUrl?: string | null;
  glbUrl?: string | null;
  fbxUrl?: string | null;
  objUrl?: string | null;
  resultAssetUrl?: string | null;
  modelFormat?: string | null;
  thumbnailUrl?: string | null;
  thumbnailAssetId?: string | null;
}
