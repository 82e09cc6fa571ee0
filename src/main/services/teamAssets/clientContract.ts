/**
 * The interface of the team asset client for other services. It stores and reads images and files that belong to a
 * team, always through one of the team's boards.
 *
 * The client never retries. To retry, call it with the same `operationId` and `finalizeRequestId`: the server then
 * continues the same upload instead of starting a second one.
 */

import type { TeamAssetUploadReceipt, TeamAssetUploadStatus } from '../../../shared/channels/teamAssets.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type {
  TeamAssetAuthorityKind,
  TeamAssetBeginAnswer,
  TeamAssetStatusAnswer,
  TeamAssetUploadV2TransferAction,
  TeamAssetVerifyAnswer,
} from '../../../shared/teamAssets/uploadV2Messages.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';

export interface TeamAssetDesktopClient {
  /** Uploads an image or document that a node of a team board shows. */
  start(input: TeamAssetStartInput): Promise<TeamAssetUploadReceipt>;
  /**
   * Uploads an image or video before the AI request or drawing exists that will use it. Returns only when the upload is
   * "finalized", otherwise it throws.
   */
  startPrepared(input: TeamAssetPreparedInput): Promise<PreparedTeamAssetReceipt>;
  status(input: TeamAssetStatusInput): Promise<TeamAssetUploadStatus>;
  /** Returns the verified bytes. With `authorizeOnly`, it only checks that the account may read the asset now. */
  read(input: TeamAssetReadInput & { authorizeOnly: true }): Promise<TeamAssetAuthorization>;
  read(input: TeamAssetReadInput & { authorizeOnly?: false }): Promise<TeamAssetBytes>;
  read(input: TeamAssetReadInput & { authorizeOnly?: boolean }): Promise<TeamAssetBytes | TeamAssetAuthorization>;

  /** The steps of the second protocol: begin, put (unless the action is "skip_put"), verify. */
  beginV2(input: TeamAssetUploadV2Input): Promise<TeamAssetBeginAnswer>;
  statusV2(input: TeamAssetUploadV2Input & { uploadId: string }): Promise<TeamAssetStatusAnswer>;
  verifyV2(input: TeamAssetUploadV2Input & { uploadId: string }): Promise<TeamAssetVerifyAnswer>;
  putV2(input: TeamAssetPutV2Input): Promise<{ readonly ok: true; readonly preconditionObserved: boolean }>;
  /** Not cached, unlike `read`. */
  readV2(input: TeamAssetReadInput & { expectedAuthorityKind: TeamAssetAuthorityKind }): Promise<TeamAssetBytes>;
}

interface UploadInput {
  boardId: ProjectId;
  /** UUIDs that the caller creates once for each upload and sends again with every retry. */
  operationId: string;
  finalizeRequestId: string;
  /** Images up to `MAX_ASSET_BYTES`, documents up to `MAX_BOARD_DOCUMENT_BYTES`. */
  bytes: Uint8Array;
  mimeType: string;
  fileExt: string;
  expectedAccountScope: AccountScope;
}

export interface TeamAssetStartInput extends UploadInput {
  nodeId: string;
}

export interface TeamAssetPreparedInput extends UploadInput {
  /**
   * Together, they identify the draft that will use the file, for example "markup_media" and "markup:<document id>".
   */
  feature: string;
  marker: string;
}

export type PreparedTeamAssetReceipt = Extract<TeamAssetUploadReceipt, { state: 'finalized' }>;

export interface TeamAssetStatusInput {
  boardId: ProjectId;
  uploadId: string;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
  expectedAccountScope: AccountScope;
}

export interface TeamAssetReadInput {
  boardId: ProjectId;
  assetId: string;
  expectedAccountScope: AccountScope;
}

export type TeamAssetBytes = Readonly<{ assetId: string; buffer: Uint8Array; mimeType: string }>;
export type TeamAssetAuthorization = Readonly<{ assetId: string; authorized: true }>;

export interface TeamAssetUploadV2Input {
  boardId: ProjectId;
  /** An upload belongs to a node of the board or to a page of the team. */
  nodeId?: string;
  pageId?: string;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
  sizeBytes: number;
  mimeType: string;
  fileExt: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
  expectedAccountScope: AccountScope;
}

export interface TeamAssetPutV2Input {
  uploadId: string;
  organizationId: string;
  assetId: string;
  sizeBytes: number;
  mimeType: string;
  fileExt: string;
  action: Exclude<TeamAssetUploadV2TransferAction, { kind: 'skip_put' }>;
  bytes: Uint8Array;
  expectedAuthorityKind: TeamAssetAuthorityKind;
  expectedAccountScope: AccountScope;
}

/**
 * The codes of the client's own errors. Refusals by the server are passed on with the server's code:
 * "team_asset_access_denied", "team_asset_upload_in_progress", "team_storage_quota_exceeded",
 * "team_prepared_upload_disabled", "team_external_editor_disabled" and others that start with "team_".
 */
export type TeamAssetClientErrorCode =
  | 'team_asset_desktop_transport_unavailable'
  | 'team_asset_desktop_input_invalid'
  /** The bytes don't match their media type. */
  | 'team_asset_desktop_media_invalid'
  /** The user has signed out or changed; nothing more was sent. */
  | 'team_asset_desktop_account_changed'
  | 'team_asset_desktop_signed_host_unavailable'
  | 'team_asset_desktop_begin_response_invalid'
  /** It is unknown whether the bytes are stored. The error has `mutationUncertain: true`. */
  | 'team_asset_desktop_put_uncertain'
  | 'team_asset_desktop_put_failed'
  | 'team_asset_desktop_verify_response_invalid'
  | 'team_asset_desktop_status_response_invalid'
  | 'team_asset_desktop_read_response_invalid'
  | 'team_asset_desktop_read_failed'
  | 'team_asset_desktop_read_mismatch'
  | 'team_asset_upload_v2_disabled'
  | 'team_asset_upload_v2_remote_rejected'
  | 'team_asset_upload_v2_operation_failed'
  | 'team_asset_protocol_v2_configuration_invalid';
