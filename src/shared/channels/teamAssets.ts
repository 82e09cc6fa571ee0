/**
 * Images of team boards. Every call is rejected with a code as (the beginning of) its message.
 *
 * Two upload protocols exist; `TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED` selects the second. In the first one the page keeps
 * each image in a journal: checkpoint, upload, checkpoint with the upload's ids, ask for the status until "finalized",
 * remove. In the second one the main process keeps it: start, ask for the status until there is an outcome, acknowledge.
 * After a restart the lists ("pending-list", "recovery-list") answer what is unfinished on a board.
 *
 * The pending channels and all of the second protocol answer the main window alone.
 */
import type { TeamAssetUploadV2Channels } from '../teamAssets/uploadV2ChannelMessages.ts';
import type { TeamImageGeometry } from '../teamAssets/uploadV2Values.ts';
import type { Call } from './form.ts';
import type { OfAccount, OfKnownAccount } from './projectAnswers.ts';

/** An image of a board node is final only after the board itself was saved with it. */
export type TeamAssetUploadOutcome =
  | { readonly state: 'verified_pending_snapshot'; readonly assetObjectId: null; readonly referenceId: null }
  | { readonly state: 'finalized'; readonly assetObjectId: string; readonly referenceId: string };

export type TeamAssetUploadReceipt = TeamAssetUploadOutcome & {
  readonly uploadId: string;
  readonly operationId: string;
  readonly finalizeRequestId: string;
  /** The SHA-256 of the bytes. */
  readonly assetId: string;
  readonly mimeType: string;
  /** False when the server had the bytes already. */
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

/** Identifies one upload wherever it is asked for again. */
export interface TeamUploadReplay {
  /** UUIDs that the page makes once for each image. */
  operationId: string;
  finalizeRequestId: string;
  /** Null until the upload was verified. */
  uploadId: string | null;
  assetId: string | null;
}

interface PendingCard extends OfKnownAccount {
  boardId: string;
  nodeId: string;
  /** "image_transfer_" and the operation id. */
  transferId: string;
}

export interface TeamPendingCheckpoint extends PendingCard, TeamUploadReplay {
  bytes: Uint8Array;
  mimeType: string;
  fileExt?: string | null;
  geometry: TeamImageGeometry;
  /** The node that the card becomes, where it is more than a plain image. */
  copyTemplate?: object | null;
}

export interface TeamPendingImage {
  readonly state: 'prepared' | 'verified';
  readonly boardId: string;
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
  /** The server wants the asset to be read through the second protocol. */
  | { assetId: string; mimeType: null; bytes: null; failureCode: 'team_asset_protocol_version_mismatch' };

export interface TeamAssetCalls extends TeamAssetUploadV2Channels {
  /** "team_asset_upload_in_progress" at the front of the message: the same image is being uploaded already. */
  'asset:team-upload-start': Call<
    OfKnownAccount & {
      boardId: string;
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
      boardId: string;
      uploadId: string;
      operationId: string;
      finalizeRequestId: string;
      assetId: string;
    },
    TeamAssetUploadStatus
  >;
  /** Answers what is stored now; a repeated call answers the same. */
  'asset:team-pending-checkpoint': Call<
    TeamPendingCheckpoint,
    { ok: true; state: 'prepared' | 'verified'; sourceAssetId: string } & TeamUploadReplay
  >;
  /** Oldest first. */
  'asset:team-pending-list': Call<OfKnownAccount & { boardId: string }, { records: readonly TeamPendingImage[] }>;
  'asset:team-pending-remove': Call<
    PendingCard & TeamUploadReplay & { terminal: 'finalized' | 'abandoned' },
    { ok: true; duplicate: boolean; terminal?: 'finalized' | 'abandoned' }
  >;
  'asset:team-read': Call<
    OfAccount & { boardId: string; assetId: string; authorizeOnly?: boolean },
    TeamAssetReadResult
  >;
}
