/**
 * Images of team boards. If a call fails, its message starts with an error code.
 *
 * There are two upload protocols. `TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED` selects the second one. In the first, the page
 * records each image in a journal: it saves a checkpoint, uploads, saves a checkpoint with the ids of the upload, polls
 * the status until it is "finalized", and removes the record. In the second, the main process keeps the journal: the
 * page starts the upload, polls the status until there is a result, and acknowledges it. After a restart,
 * "pending-list" and "recovery-list" return the unfinished uploads of a board.
 *
 * The pending channels and the whole second protocol can only be used by the main window.
 */
import type { ProjectId } from '../ids.ts';
import type { TeamAssetUploadV2Channels } from '../teamAssets/uploadV2ChannelMessages.ts';
import type { TeamImageGeometry } from '../teamAssets/uploadV2Values.ts';
import type { Call } from './form.ts';
import type { OfAccount, OfKnownAccount } from './projectAnswers.ts';

/** The image of a board node is final only after the board has been saved with it. */
export type TeamAssetUploadOutcome =
  | { readonly state: 'verified_pending_snapshot'; readonly assetObjectId: null; readonly referenceId: null }
  | { readonly state: 'finalized'; readonly assetObjectId: string; readonly referenceId: string };

export type TeamAssetUploadReceipt = TeamAssetUploadOutcome & {
  readonly uploadId: string;
  readonly operationId: string;
  readonly finalizeRequestId: string;
  /** The SHA-256 hash of the content. */
  readonly assetId: string;
  readonly mimeType: string;
  /** False if the server already had the file. */
  readonly uploaded: boolean;
};

export type TeamAssetUploadStatus = {
  readonly success: true;
  readonly uploadId: string;
  readonly assetId: string;
  readonly finalizeRequestId: string;
} & (
  | { readonly state: 'verified_pending_snapshot'; readonly assetObjectId: null; readonly referenceId: null }
  | { readonly state: 'finalized'; readonly assetObjectId: string; readonly referenceId: string | null }
);

/** Identifies an upload in all further requests. */
export interface TeamUploadReplay {
  /** UUIDs that the page generates once for each image. */
  operationId: string;
  finalizeRequestId: string;
  /** Null until the upload has been verified. */
  uploadId: string | null;
  assetId: string | null;
}

interface PendingCard extends OfKnownAccount {
  boardId: ProjectId;
  nodeId: string;
  /** "image_transfer_" followed by the operation id. */
  transferId: string;
}

export interface TeamPendingCheckpoint extends PendingCard, TeamUploadReplay {
  bytes: Uint8Array;
  mimeType: string;
  fileExt?: string | null;
  geometry: TeamImageGeometry;
  /** Data for the node that is created, if it isn't a plain image. */
  copyTemplate?: object | null;
}

export interface TeamPendingImage {
  readonly state: 'prepared' | 'verified';
  readonly boardId: ProjectId;
  readonly nodeId: string;
  readonly transferId: string;
  readonly replay: Readonly<TeamUploadReplay>;
  readonly mimeType: string;
  readonly geometry: TeamImageGeometry;
  readonly copyTemplate?: object;
  readonly sizeBytes: number;
  readonly bytes: Uint8Array;
}

export type TeamAssetReadResult =
  | { assetId: string; mimeType: string; bytes: Uint8Array }
  | { assetId: string; authorized: true }
  /** The asset has to be loaded with the second protocol. */
  | { assetId: string; mimeType: null; bytes: null; failureCode: 'team_asset_protocol_version_mismatch' };

export interface TeamAssetCalls extends TeamAssetUploadV2Channels {
  /** Fails with "team_asset_upload_in_progress" if the same image is already being uploaded. */
  'asset:team-upload-start': Call<
    OfKnownAccount & {
      boardId: ProjectId;
      nodeId: string;
      operationId: string;
      finalizeRequestId: string;
      bytes: Uint8Array;
      mimeType: string;
      fileExt: string;
    },
    TeamAssetUploadReceipt
  >;
  'asset:team-upload-status': Call<
    OfKnownAccount & {
      boardId: ProjectId;
      uploadId: string;
      operationId: string;
      finalizeRequestId: string;
      assetId: string;
    },
    TeamAssetUploadStatus
  >;
  /** Returns the stored state. Repeating the call returns the same. */
  'asset:team-pending-checkpoint': Call<
    TeamPendingCheckpoint,
    { ok: true; state: 'prepared' | 'verified'; sourceAssetId: string } & TeamUploadReplay
  >;
  /** Oldest first. */
  'asset:team-pending-list': Call<OfKnownAccount & { boardId: ProjectId }, { records: readonly TeamPendingImage[] }>;
  'asset:team-pending-remove': Call<
    PendingCard & TeamUploadReplay & { terminal: 'finalized' | 'abandoned' },
    { ok: true; duplicate: boolean; terminal?: 'finalized' | 'abandoned' }
  >;
  'asset:team-read': Call<
    OfAccount & { boardId: ProjectId; assetId: string; authorizeOnly?: boolean },
    TeamAssetReadResult
  >;
}
