/** The messages of the second team upload protocol between the server, the main process and the pages. */

import type { ProjectId } from '../ids.ts';

/** Whether the account may edit the board as a member of the team or as an external editor. */
export type TeamAssetAuthorityKind = 'team_member' | 'external_editor';

export type TeamImageMimeType = 'image/png' | 'image/jpeg' | 'image/webp';
export type TeamImageExtension = 'png' | 'jpg' | 'webp';

export type TeamAssetAbandonReason =
  'cancelled' | 'expired' | 'access_revoked' | 'account_deletion' | 'operation_tombstoned';

/** What uses the uploaded image: a node of a team board, or a page of the team. */
export type TeamAssetUploadV2Reference =
  { refType: 'board_node'; refId: string; nodeId: string } | { refType: 'page_image'; refId: string; pageId: string };

/** The final result of an upload. Store it unchanged, because it is compared as JSON, including the order of keys. */
export type TeamAssetUploadV2Terminal =
  | {
      outcome: 'finalized';
      reasonCode: null;
      /** The stored document that contains the image. Null for an image on a page. */
      storeId: string | null;
      stateRevision: number;
      reference: TeamAssetUploadV2Reference & { assetId: string };
    }
  | {
      outcome: 'abandoned';
      reasonCode: TeamAssetAbandonReason;
      storeId: null;
      stateRevision: null;
      reference: null;
    };

export interface TeamAssetUploadV2SignedTarget {
  url: string;
  headers: Record<string, string>;
  expiresInSeconds: number;
}

/** How to upload the file. "skip_put" means that it is already stored. */
export type TeamAssetUploadV2TransferAction =
  { kind: 'skip_put' } | { kind: 'put_canonical' | 'put_proof'; target: TeamAssetUploadV2SignedTarget };

interface UploadAnswer {
  success: true;
  protocolVersion: 2;
  uploadId: string;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
}

export interface TeamAssetPreparedAnswer extends UploadAnswer {
  state: 'prepared';
  authorityKind: TeamAssetAuthorityKind;
  organizationId: string;
  action: TeamAssetUploadV2TransferAction;
}

export interface TeamAssetVerifiedAnswer extends UploadAnswer {
  state: 'verified_pending_snapshot';
  authorityKind: TeamAssetAuthorityKind;
  organizationId: string;
  terminal: null;
  replayed: boolean;
}

export interface TeamAssetTerminalAnswer extends UploadAnswer {
  state: 'finalized' | 'abandoned';
  terminal: TeamAssetUploadV2Terminal;
  replayed: boolean;
}

export interface TeamAssetErrorAnswer {
  success: false;
  protocolVersion: 2;
  error: { code: string; requestId: string; stage: 'route' | 'auth' | 'contract' | 'storage' | 'database' };
}

export type TeamAssetBeginAnswer =
  TeamAssetPreparedAnswer | TeamAssetVerifiedAnswer | TeamAssetTerminalAnswer | TeamAssetErrorAnswer;
export type TeamAssetVerifyAnswer = TeamAssetVerifiedAnswer | TeamAssetTerminalAnswer | TeamAssetErrorAnswer;
export type TeamAssetStatusAnswer = TeamAssetBeginAnswer;

export interface TeamAssetReadAnswer {
  success: true;
  protocolVersion: 2;
  assetId: string;
  mimeType: TeamImageMimeType;
  sizeBytes: number;
  authorityKind: TeamAssetAuthorityKind;
  organizationId: string;
  target: TeamAssetUploadV2SignedTarget;
}

interface OperationRequest {
  protocolVersion: 2;
  boardId: ProjectId;
  operationId: string;
  finalizeRequestId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

export interface TeamAssetBeginRequest extends OperationRequest {
  /** This is also the id of the asset. */
  checksumSha256: string;
  sizeBytes: number;
  mimeType: TeamImageMimeType;
  fileExt: TeamImageExtension;
  reference: TeamAssetUploadV2Reference;
}

export interface TeamAssetVerifyRequest extends OperationRequest {
  uploadId: string;
}

export interface TeamAssetStatusRequest extends TeamAssetVerifyRequest {
  assetId: string;
}

export interface TeamAssetReadRequest {
  protocolVersion: 2;
  boardId: ProjectId;
  assetId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

/** The requests and responses of each route. */
export interface TeamAssetUploadV2Exchanges {
  begin: { request: TeamAssetBeginRequest; answer: TeamAssetBeginAnswer };
  verify: { request: TeamAssetVerifyRequest; answer: TeamAssetVerifyAnswer };
  status: { request: TeamAssetStatusRequest; answer: TeamAssetStatusAnswer };
  read: { request: TeamAssetReadRequest; answer: TeamAssetReadAnswer | TeamAssetErrorAnswer };
}
export type TeamAssetUploadV2Route = keyof TeamAssetUploadV2Exchanges;
