/**
 * What other services may ask of the team asset client. It stores and reads images and files that belong to a team, always
 * through one of the team's boards.
 *
 * The client never retries. Call again with the same `operationId` and `finalizeRequestId`: the server continues the same
 * upload instead of starting a second one.
 */
import type { TeamAssetUploadReceipt, TeamAssetUploadStatus } from '../../../shared/channels/teamAssets.ts';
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
  /** Uploads an image or video before the AI request or drawing that will use it exists. Ends "finalized" or fails. */
  startPrepared(input: TeamAssetPreparedInput): Promise<PreparedTeamAssetReceipt>;
  status(input: TeamAssetStatusInput): Promise<TeamAssetUploadStatus>;
  /** Returns the verified bytes, or with `authorizeOnly` just proves that the account may read the asset now. */
  read(input: TeamAssetReadInput & { authorizeOnly: true }): Promise<TeamAssetAuthorization>;
  read(input: TeamAssetReadInput & { authorizeOnly?: false }): Promise<TeamAssetBytes>;
  read(input: TeamAssetReadInput & { authorizeOnly?: boolean }): Promise<TeamAssetBytes | TeamAssetAuthorization>;

  /** The steps of the second protocol: begin, put (unless the action is "skip_put"), verify. */
  beginV2(input: TeamAssetUploadV2Input): Promise<TeamAssetBeginAnswer>;
  statusV2(input: TeamAssetUploadV2Input & { uploadId: string }): Promise<TeamAssetStatusAnswer>;
  verifyV2(input: TeamAssetUploadV2Input & { uploadId: string }): Promise<TeamAssetVerifyAnswer>;
  putV2(input: TeamAssetPutV2Input): Promise<{ readonly ok: true; readonly preconditionObserved: boolean }>;
  /** Not cached; `read` is. */
  readV2(input: TeamAssetReadInput & { expectedAuthorityKind: TeamAssetAuthorityKind }): Promise<TeamAssetBytes>;
}

interface UploadInput {
  boardId: string;
  /** UUIDs that the caller makes once for each upload and repeats when it tries again. */
  operationId: string;
  finalizeRequestId: string;
  /** Images up to 20 MiB, documents up to 50 MiB. */
  bytes: Uint8Array;
  mimeType: string;
  fileExt: string;
  expectedAccountScope: AccountScope;
}

export interface TeamAssetStartInput extends UploadInput {
  nodeId: string;
}

export interface TeamAssetPreparedInput extends UploadInput {
  /** Together they name the draft that will use the file, for example "markup_media" and "markup:<document id>". */
  feature: string;
  marker: string;
}

export type PreparedTeamAssetReceipt = Extract<TeamAssetUploadReceipt, { state: 'finalized' }>;

export interface TeamAssetStatusInput {
  boardId: string;
  uploadId: string;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
  expectedAccountScope: AccountScope;
}

export interface TeamAssetReadInput {
  boardId: string;
  assetId: string;
  expectedAccountScope: AccountScope;
}

export type TeamAssetBytes = Readonly<{ assetId: string; buffer: Uint8Array; mimeType: string }>;
export type TeamAssetAuthorization = Readonly<{ assetId: string; authorized: true }>;

export interface TeamAssetUploadV2Input {
  boardId: string;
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
 * Codes that the client raises itself. Refusals of the server reach the caller unchanged, with the server's code:
 * "team_asset_access_denied", "team_asset_upload_in_progress", "team_storage_quota_exceeded",
 * "team_prepared_upload_disabled", "team_external_editor_disabled" and others beginning with "team_".
 */
export type TeamAssetClientErrorCode =
  | 'team_asset_desktop_transport_unavailable'
  | 'team_asset_desktop_input_invalid'
  /** The bytes are not what their media type says. */
  | 'team_asset_desktop_media_invalid'
  /** The user signed out or changed; nothing further was sent. */
  | 'team_asset_desktop_account_changed'
  | 'team_asset_desktop_signed_host_unavailable'
  | 'team_asset_desktop_begin_response_invalid'
  /** The bytes may or may not be stored; carries `mutationUncertain: true`. */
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
